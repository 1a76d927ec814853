#pragma once

#include <QColor>
#include <QGraphicsItem>
#include <QObject>
#include <QPen>

// A round handle on the edge of a rectangle. It only shows itself and remembers how it is held: the
// rectangle that it belongs to watches its mouse events and does the work.
class CCornerGrabber : public QObject, public QGraphicsItem
{
    Q_OBJECT
    Q_INTERFACES(QGraphicsItem)

public:
    enum Corner
    {
        TOP_LEFT = 0,
        TOP_RIGHT = 1,
        BOTTOM_LEFT = 2,
        BOTTOM_RIGHT = 3,
        TOP_MIDDLE = 4,
        LEFT_MIDDLE = 5,
        RIGHT_MIDDLE = 6,
        BOTTOM_MIDDLE = 7,
        ROTATION_POINT = 8, // above the middle of the top edge
    };
    enum MouseState
    {
        MOUSE_IDLE = 0,
        MOUSE_PRESSED = 1,
        MOUSE_DRAGGING = 2
    };

    CCornerGrabber(QGraphicsItem *parent, int iCorner);

    QRectF boundingRect() const override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

    void SetPosition(QRectF rect); // centres the handle on its corner of the rectangle
    void SetPosition(QPointF center);
    void SetConnerWidth(double width);
    void SetConnerHeight(double height);
    void SetMouseState(int iState) { m_iMouseState = iState; }
    int GetMouseState() const { return m_iMouseState; }
    int GetCorner() const { return m_iCorner; }
    void SetPressPoint(QPointF point) { m_pressPoint = point; }
    QPointF GetPressPoint() const { return m_pressPoint; } // in the handle's coordinates

protected:
    void hoverEnterEvent(QGraphicsSceneHoverEvent *event) override;
    void hoverLeaveEvent(QGraphicsSceneHoverEvent *event) override;

private:
    QColor RestingColor() const;

    QPointF m_pressPoint;
    QColor m_color;
    QPen m_pen;
    double m_width = 31;
    double m_height = 31;
    int m_iCorner;
    int m_iMouseState = MOUSE_IDLE;
};
