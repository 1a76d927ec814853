#include "capture/ui/list/large_picture.h"

#include <QGraphicsScene>
#include <QGraphicsView>
#include <QGridLayout>

CLargePicViewWidget::CLargePicViewWidget(QWidget *parent, QImage *pImage)
    : QWidget(parent),
      m_image(*pImage),
      m_pView(new QGraphicsView(this)),
      m_pScene(new QGraphicsScene(this))
{
    setFixedSize(m_image.size());
    auto *layout = new QGridLayout(this);
    layout->setMargin(0);
    layout->addWidget(m_pView);
}

void CLargePicViewWidget::show()
{
    QWidget::show();
    m_pScene->addPixmap(QPixmap::fromImage(m_image));
    m_pView->setScene(m_pScene);
    m_pView->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_pView->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_pView->show();
}
