#include "capture/ui/preview/corner_grabber.h"

#include <QCursor>
#include <QPainter>

CCornerGrabber::CCornerGrabber(QGraphicsItem *parent, int iCorner)
    : QGraphicsItem(parent), m_color(Qt::blue), m_pen(m_color, 2), m_iCorner(iCorner)
{
    m_color = RestingColor();
    setAcceptHoverEvents(true);
}

QColor CCornerGrabber::RestingColor() const
{
    return m_iCorner == ROTATION_POINT ? Qt::green : Qt::blue;
}

QRectF CCornerGrabber::boundingRect() const
{
    return {0, 0, m_width, m_height};
}

void CCornerGrabber::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    m_pen.setCapStyle(Qt::SquareCap);
    m_pen.setStyle(Qt::SolidLine);
    painter->setPen(m_pen);
    painter->setBrush(m_color);
    painter->drawEllipse(boundingRect());
}

void CCornerGrabber::SetPosition(QRectF rect)
{
    // In halves of the rectangle's sides.
    static const QPointF places[] = {{0, 0}, {2, 0}, {0, 2}, {2, 2}, {1, 0},
                                     {0, 1}, {2, 1}, {1, 2}, {1, 0}};
    const int corner = m_iCorner >= 0 && m_iCorner <= ROTATION_POINT ? m_iCorner : TOP_LEFT;
    QPointF center(rect.x() + places[corner].x() * rect.width() / 2,
                   rect.y() + places[corner].y() * rect.height() / 2);
    if (corner == ROTATION_POINT)
        center.ry() -= rect.height() >= 90 ? 90 : int(rect.height());
    SetPosition(center);
}

void CCornerGrabber::SetPosition(QPointF center)
{
    setPos(center - QPointF(m_width / 2, m_height / 2));
}

void CCornerGrabber::SetConnerWidth(double width)
{
    prepareGeometryChange();
    m_width = width;
}

void CCornerGrabber::SetConnerHeight(double height)
{
    prepareGeometryChange();
    m_height = height;
}

void CCornerGrabber::hoverEnterEvent(QGraphicsSceneHoverEvent *)
{
    m_color = Qt::red;
    setCursor(Qt::SizeAllCursor);
    update();
}

void CCornerGrabber::hoverLeaveEvent(QGraphicsSceneHoverEvent *)
{
    m_color = RestingColor();
    update();
}
