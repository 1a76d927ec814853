#include "capture/ui/preview/preview_frame.h"

#include "capture/ui/preview/video_scene.h"

#include <QGraphicsItem>
#include <QPainter>
#include <QTransform>

// The text stamp, and pictures of everything that lies in the preview.

namespace
{

QRectF ExtentOfItems(const QGraphicsScene &scene)
{
    QRectF extent;
    for (const QGraphicsItem *item : scene.items()) {
        const QRectF rect = item->mapRectToScene(item->boundingRect());
        extent = extent.isEmpty() ? rect : extent.united(rect);
    }
    return extent;
}

QImage RenderScene(QGraphicsScene &scene, const QRectF &area)
{
    if (area.isEmpty())
        return {};
    QImage image(area.size().toSize(), QImage::Format_ARGB32);
    image.fill(Qt::white);
    scene.clearSelection(); // neither handles nor dashed frames
    QPainter painter(&image);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    scene.render(&painter, QRectF(), area);
    return image;
}

} // namespace

QImage CVideoFrame::MergeAllItems()
{
    ShowWholeFrame();
    return RenderScene(*m_pScene, ExtentOfItems(*m_pScene));
}

void CVideoFrame::GetCuttedImage(QImage &image)
{
    ShowWholeFrame();
    const QRect cut = m_pScene->GetCutRectBounding();
    const int width = int(m_pScene->GetCutRectWidth()), height = int(m_pScene->GetCutRectHeight());
    image = RenderScene(*m_pScene, ExtentOfItems(*m_pScene).united(cut));
    if (image.isNull() || cut.isEmpty()) // no cut: everything
        return;
    image = image.copy(QRect(QPoint(qMax(cut.left(), 0), qMax(cut.top(), 0)), cut.size()));
    image = image.transformed(QTransform().rotate(-m_pScene->GetCutRotation()));
    image = image.copy((image.width() - width) / 2, (image.height() - height) / 2, width, height);
}

void CVideoFrame::FinishCutRectEdit()
{
    QImage image;
    GetCuttedImage(image);
    emit SendFinishImgMsg(image);
}

void CVideoFrame::EnableTextItem()
{
    m_pScene->EnableTextItem(true);
    emit SendShowTextEditToolBarMsg(true, QPointF(0, 0));
}

void CVideoFrame::DisableTextItem()
{
    m_pScene->EnableTextItem(false);
    emit SendShowTextEditToolBarMsg(false, QPointF(0, 0));
}

void CVideoFrame::FinishTextEdit()
{
    DisableTextItem();
    const QImage image = MergeAllItems();
    m_pScene->DeleteTextItem();
    emit SendFinishImgMsg(image);
}

void CVideoFrame::DeleteTextItem()
{
    DisableTextItem();
    m_pScene->DeleteTextItem();
}

void CVideoFrame::SetTextFont(QFont &font)
{
    m_pScene->SetTextFont(font);
}

void CVideoFrame::SetTextColor(QColor &color)
{
    m_pScene->SetTextColor(color);
}
