#pragma once

#include <QGraphicsView>
#include <limits>

// Shows the preview scene, zoomed on a logarithmic scale and turned in quarters. A zoom value of
// 250 is one to one, and each 50 more doubles the picture.
class CVideoView : public QGraphicsView
{
    Q_OBJECT

public:
    static constexpr double kOneToOne = 250;

    explicit CVideoView(QGraphicsScene *pScene, QWidget *parent = nullptr);

    void Zoom(int iStep); // within the limits; SetupMatrix makes it visible
    void SetupMatrix();
    void SetInteractiveWithScene(bool bInteractive);

    int GetRotateAngle() const { return m_iRotateAngle; } // 0, 90, 180 or 270
    void SetRotateAngle(int iAngle) { m_iRotateAngle = iAngle; }
    double GetZoomValue() const { return m_zoomValue; }
    void SetZoomValue(double value) { m_zoomValue = value; }
    double GetScale() const;                                // of the present zoom value
    double GetZoomMinimum() const { return m_zoomMinimum; } // the whole picture fits
    double GetZoomMaximum() const { return m_zoomMaximum; }

public slots:
    void CalculateScale(); // finds the minimum anew

protected:
    void drawBackground(QPainter *painter, const QRectF &rect) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    double m_zoomValue = 0;
    double m_zoomMaximum = 400;
    double m_zoomMinimum = -std::numeric_limits<double>::infinity();
    int m_iRotateAngle = 0;
};
