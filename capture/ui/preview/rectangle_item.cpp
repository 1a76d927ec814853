#include "capture/ui/preview/rectangle_item.h"

#include <QPainter>
#include <algorithm>

CRectangleItem::CRectangleItem(QGraphicsItem *parent, bool bHasCorners)
    : CHandledItem(parent), m_bHasCorners(bHasCorners)
{
}

void CRectangleItem::SetPosition(QRectF rect)
{
    m_width = rect.width();
    m_height = rect.height();
    if (m_width < 100 || m_height < 100)
        emit SendSmallRectMsg();
    setPos(rect.topLeft());
    CreatePolygon();
    RefreshCorners();
    m_bDrawing = false;
    update();
}

void CRectangleItem::SetCenterRotation(double degrees)
{
    setTransformOriginPoint(m_width / 2, m_height / 2);
    setRotation(degrees);
    m_angle = degrees;
}

void CRectangleItem::SetPenWidth(double width)
{
    m_penWidth = width;
    QPen outline = pen(); // the base class takes the item's extent from it
    outline.setWidthF(width);
    setPen(outline);
}

void CRectangleItem::RefreshCorners()
{
    if (!m_bHasCorners)
        return;
    CreateCorners();
    SetCornerPositions();
}

void CRectangleItem::CreateCorners()
{
    RemoveCorners();
    const int size = std::max(int(std::min(m_width, m_height) / 35), 20);
    for (int corner :
         {CCornerGrabber::TOP_LEFT, CCornerGrabber::TOP_MIDDLE, CCornerGrabber::TOP_RIGHT,
          CCornerGrabber::LEFT_MIDDLE, CCornerGrabber::RIGHT_MIDDLE, CCornerGrabber::BOTTOM_LEFT,
          CCornerGrabber::BOTTOM_MIDDLE, CCornerGrabber::BOTTOM_RIGHT})
        AddCorner(corner, size);
    AddCorner(CCornerGrabber::ROTATION_POINT, 0); // a cut rectangle isn't turned by hand
}

void CRectangleItem::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    PaintFrame(painter, m_color, m_penWidth);
}

void CRectangleItem::mousePressEvent(QGraphicsSceneMouseEvent *event)
{
    if (!isSelected())
        RefreshCorners();
    CHandledItem::mousePressEvent(event);
}
