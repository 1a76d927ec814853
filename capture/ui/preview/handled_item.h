#pragma once

#include "capture/ui/preview/corner_grabber.h"

#include <QGraphicsPolygonItem>
#include <QVector>

// An upright rectangle in its own coordinates, from 0,0 to its size, that the operator moves,
// resizes and turns by its handles. What the custom cut rectangle and the text stamp have in
// common.
class CHandledItem : public QObject, public QGraphicsPolygonItem
{
    Q_OBJECT
    Q_INTERFACES(QGraphicsItem)

public:
    explicit CHandledItem(QGraphicsItem *parent);

    double width() const { return m_width; }
    double height() const { return m_height; }

    virtual void CreateCorners() = 0;
    void RemoveCorners();
    void SetCornerPositions();
    void CreatePolygon();                         // the outline of the present size
    void ResizeRectangleItem(QPointF scenePoint); // stretches it from the press point to this one

protected:
    QVariant itemChange(GraphicsItemChange change, const QVariant &value) override;
    void mousePressEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseMoveEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseReleaseEvent(QGraphicsSceneMouseEvent *event) override;
    bool sceneEventFilter(QGraphicsItem *watched, QEvent *event) override;

    void AddCorner(int iCorner, double size);
    void PaintFrame(QPainter *painter, const QColor &color, double penWidth);

    QPointF m_pressPoint; // in the scene
    QVector<CCornerGrabber *> m_corners;
    bool m_bDrawing = true; // a drag still stretches the rectangle from the press point
    double m_width = 0;
    double m_height = 0;

private:
    void DragCorner(const CCornerGrabber *grabber, QPointF from, QPointF to);
    void DragRotationPoint(QPointF from, QPointF to);
};
