#pragma once

#include "capture/base/widgets/graphics_pixmap_item.h"

#include <QGraphicsView>
#include <QList>
#include <QPixmap>
#include <QPointF>
#include <QSize>
#include <QTimer>

// The side to which the icons of a ZFloatButton slide out.
enum FloatDirection
{
    FLOAT_RIGHT = 0,
    FLOAT_LEFT = 1,
    FLOAT_UP = 2,
    FLOAT_DOWN = 3,
};

// One icon; when the pointer rests on it, further icons slide out of it, and back again some time
// after the pointer has left them all.
class ZFloatButton : public QGraphicsView
{
    Q_OBJECT

public:
    ZFloatButton(QPixmap normal, QPixmap hover, QWidget *parent = nullptr);
    ~ZFloatButton() override;

    void SetIconImage(QPixmap normal, QPixmap hover);

    // The button becomes the owner of the item.
    void AddZGraphicsPixmapItem(ZGraphicsPixmapItem *item);

    void SetItemMargin(int margin);
    // How long the icons take to slide out, and how often the button looks whether to close (ms).
    void SetAnimateTime(int openTime, int keepTime);
    void SetDirection(FloatDirection direction);

    void SetFixedSize(int width, int height);
    // The size that holds all icons slid out.
    QSize GetFitSize();
    void SetFitSize();
    int GetAllItemWidth();
    int GetAllItemHeight();

    // Keeps the icons out.
    void SetAutoOpen(bool autoOpen);

    QSize sizeHint() const override;

public slots:
    void on_enterSwitch();
    void on_leaveSwitch();
    void on_timeOutOpened();
    void on_childItemAnimateFinished(ZGraphicsPixmapItem::AnimateType type);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void SetupUI();
    bool CalculateSlideTimes(int openTime);
    bool IsAnyItemMoving() const;
    QSize LargestItem() const;
    void TakeRoom();
    void LookForPointer();

    QGraphicsScene *m_pScene = nullptr;
    ZGraphicsPixmapItem *m_pMainItem = nullptr;
    QTimer m_keepTimer;
    bool m_bOpened = false;
    QPointF m_itemPos;
    QList<ZGraphicsPixmapItem *> m_items;
    int m_iItemMargin = 0;
    int m_iOpenTime = 500;
    int m_iKeepTime = 1500;
    int m_iFirstSlideTime = 0;
    int m_iSlideTimeStep = 0;
    int m_iSlideInterval = 0;
    FloatDirection m_direction = FLOAT_UP;
    bool m_bEntered = false;
    bool m_bAutoOpen = false;
};
