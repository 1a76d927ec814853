#include "capture/ui/preview/video_view.h"

#include "capture/base/skin.h"
#include "capture/ui/preview/preview_frame.h"
#include "capture/ui/preview/video_scene.h"

#include <QPainter>
#include <QStyleOption>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

namespace
{

// A picture that just fits at a little more than a half or a quarter of its size is shown at
// exactly that: each pixel that comes out of the decoder is then one of the screen, which is as
// sharp as can be and by far the least work.
double Rounded(double scale)
{
    constexpr double kLittleMore = 1.04;
    for (const double exact : {1.0, 0.5, 0.25})
        if (scale > exact && scale <= exact * kLittleMore)
            return exact;
    return scale;
}

} // namespace

CVideoView::CVideoView(QGraphicsScene *pScene, QWidget *parent) : QGraphicsView(pScene, parent)
{
    setObjectName("CVideoView");
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setTransformationAnchor(AnchorViewCenter);
    setDragMode(ScrollHandDrag);
    setInteractive(true);
    setStyleSheet(FillInSkin("QGraphicsView#CVideoView{@preview;}"));
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent); // see drawBackground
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
    fit = Rounded(fit * devicePixelRatioF()) / devicePixelRatioF();
    m_zoomMinimum = kOneToOne + 50 * std::log2(fit);
    SetupMatrix();
}

void CVideoView::SetInteractiveWithScene(bool bInteractive)
{
    setDragMode(bInteractive ? RubberBandDrag : ScrollHandDrag);
    setInteractive(bInteractive);
}

// Only where it can be seen: Qt would paint the backgrounds of the view and of all that it lies in
// behind the live picture, thirty times a second.
void CVideoView::drawBackground(QPainter *painter, const QRectF &)
{
    QRegion visible = viewport()->rect();
    if (const auto *preview = qobject_cast<CVideoScene *>(scene()))
        visible -= mapFromScene(preview->GetHiddenArea()).boundingRect().adjusted(1, 1, -1, -1);
    painter->save();
    painter->resetTransform();
    painter->setClipRegion(visible);
    QStyleOption option;
    option.initFrom(this);
    style()->drawPrimitive(QStyle::PE_Widget, &option, painter, this);
    painter->restore();
}

// The wheel zooms and never scrolls.
void CVideoView::wheelEvent(QWheelEvent *event)
{
    if (auto *frame = qobject_cast<CVideoFrame *>(parentWidget()))
        frame->Zoom(event->angleDelta().y() > 0 ? 5 : -5);
    event->accept();
}
