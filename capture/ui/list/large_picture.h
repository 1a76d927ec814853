#pragma once

#include <QImage>
#include <QWidget>

class QGraphicsScene;
class QGraphicsView;

// The large view of a picture that floats beside its tile.
class CLargePicViewWidget : public QWidget
{
    Q_OBJECT

public:
    CLargePicViewWidget(QWidget *parent, QImage *pImage); // copies the picture

    void show();

private:
    QImage m_image;
    QGraphicsView *m_pView;
    QGraphicsScene *m_pScene;
};
