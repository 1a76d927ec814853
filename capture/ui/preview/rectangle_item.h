#pragma once

#include "capture/ui/preview/handled_item.h"

#include <QCursor>

// A rectangle over the live picture: with handles the operator's own cut rectangle, without them
// the outline of a page that was found. The preview scene owns it.
class CRectangleItem : public CHandledItem
{
    Q_OBJECT

public:
    CRectangleItem(QGraphicsItem *parent, bool bHasCorners);

    void SetPosition(QRectF rect);
    void SetCenterRotation(double degrees);
    double angle() const { return m_angle; }
    void SetPenWidth(double width);
    void RefreshCorners();
    void CreateCorners() override;

    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

signals:
    void FromCornerSetCursor(QCursor &cursor);
    void SendSmallRectMsg(); // placed with a side under 100

protected:
    void mousePressEvent(QGraphicsSceneMouseEvent *event) override;

private:
    double m_penWidth = 3;
    QColor m_color = Qt::blue;
    bool m_bHasCorners;
    double m_angle = 0;
};
