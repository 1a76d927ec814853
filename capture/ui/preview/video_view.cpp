#include "capture/ui/preview/video_view.h"

#include "capture/base/skin.h"
#include "capture/ui/preview/preview_frame.h"

#include <QWheelEvent>
#include <algorithm>
#include <cmath>

CVideoView::CVideoView(QGraphicsScene *pScene, QWidget *parent) : QGraphicsView(pScene, parent)
{
    setObjectName("CVideoView");
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setTransformationAnchor(AnchorViewCenter);
    setDragMode(ScrollHandDrag);
    setInteractive(true);
    setStyleSheet(FillInSkin("QGraphicsView#CVideoView{@preview;}"));
}

void CVideoView::Zoom(int iStep)
{
    m_zoomValue = std::max(std::min(m_zoomValue + iStep, m_zoomMaximum), m_zoomMinimum);
}

double CVideoView::GetScale() const
{
    return std::pow(2.0, (m_zoomValue - kOneToOne) / 50);
}

void CVideoView::SetupMatrix()
{
    const double scale = GetScale();
    QTransform transform;
    transform.scale(scale, scale);
    transform.rotate(m_iRotateAngle);
    setTransform(transform);
}

void CVideoView::CalculateScale()
{
    if (!scene())
        return;
    QSizeF picture = scene()->sceneRect().size();
    if (m_iRotateAngle % 180 != 0)
        picture.transpose();
    double fit = 1;
    if (!picture.isEmpty() && !size().isEmpty())
        fit = std::min({width() / picture.width(), height() / picture.height(), 1.0});
    m_zoomMinimum = kOneToOne + 50 * std::log2(fit);
    SetupMatrix();
}

void CVideoView::SetInteractiveWithScene(bool bInteractive)
{
    setDragMode(bInteractive ? RubberBandDrag : ScrollHandDrag);
    setInteractive(bInteractive);
}

// The wheel zooms and never scrolls.
void CVideoView::wheelEvent(QWheelEvent *event)
{
    if (auto *frame = qobject_cast<CVideoFrame *>(parentWidget()))
        frame->Zoom(event->angleDelta().y() > 0 ? 5 : -5);
    event->accept();
}
