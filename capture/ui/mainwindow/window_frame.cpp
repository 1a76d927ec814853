#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/rules/languages.h"
#include "capture/base/settings.h"
#include "capture/base/widgets/button_group.h"
#include "capture/base/widgets/float_button.h"
#include "capture/ui/list/image_list_widget.h"
#include "capture/ui/mainwindow/buttons_box.h"
#include "capture/ui/mainwindow/functions_container.h"
#include "capture/ui/preview/preview_frame.h"

#include <QGuiApplication>
#include <QHoverEvent>
#include <QLabel>
#include <QMouseEvent>
#include <QToolButton>
#include <QWindow>

namespace
{

constexpr int kBorder = 4; // thickness of the borders by which the window is stretched

// Which edges of the window move in a state.
Qt::Edges MovingEdges(WindowStretchRectState state)
{
    switch (state) {
    case LEFT_TOP_RECT:
        return Qt::LeftEdge | Qt::TopEdge;
    case TOP_BORDER:
        return Qt::TopEdge;
    case RIGHT_TOP_RECT:
        return Qt::RightEdge | Qt::TopEdge;
    case RIGHT_BORDER:
        return Qt::RightEdge;
    case RIGHT_BOTTOM_RECT:
        return Qt::RightEdge | Qt::BottomEdge;
    case BOTTOM_BORDER:
        return Qt::BottomEdge;
    case LEFT_BOTTOM_RECT:
        return Qt::LeftEdge | Qt::BottomEdge;
    case LEFT_BORDER:
        return Qt::LeftEdge;
    default:
        return {};
    }
}

// On Wayland a window can't place itself; the compositor does it.
bool IsStretchedBySystem()
{
    return QGuiApplication::platformName().startsWith("wayland");
}

} // namespace

WindowStretchRectState VidorraQTMainWindow::m_stretchRectState = NO_SELECT;

void VidorraQTMainWindow::SetTitleName()
{
    QString maker = g_bNoBrandInfo ? QString() : tr("Quorin");
    QString product = tr("Vidorra System");
    if (!g_strTitleName.empty()) {
        product = QString::fromStdString(g_strTitleName);
        maker.clear();
    }
    if (LanguageOf(g_iLanguage).hasBlanks && !maker.isEmpty())
        maker += ' ';
    m_pTitleBar->setTitleContent(maker + product, 12);
}

void VidorraQTMainWindow::show()
{
    QMainWindow::show();
    m_pTitleBar->ShowMax();
}

void VidorraQTMainWindow::showEvent(QShowEvent *event)
{
    if (m_bFirstShow) {
        m_bFirstShow = false;
        m_pDocButtons->ClickButtonById(0);
    }
    m_pListSelector->ClickButtonByIndex(1);
    QMainWindow::showEvent(event);
}

void VidorraQTMainWindow::setSupportStretch(bool bSupportStretch)
{
    m_bSupportStretch = bSupportStretch;
    setAttribute(Qt::WA_Hover, bSupportStretch);
}

void VidorraQTMainWindow::calculateCurrentStrechRect()
{
    const int right = width() - kBorder, bottom = height() - kBorder;
    const int innerWidth = width() - 2 * kBorder, innerHeight = height() - 2 * kBorder;
    m_stretchRects[LEFT_TOP_RECT] = QRect(0, 0, kBorder, kBorder);
    m_stretchRects[RIGHT_TOP_RECT] = QRect(right, 0, kBorder, kBorder);
    m_stretchRects[RIGHT_BOTTOM_RECT] = QRect(right, bottom, kBorder, kBorder);
    m_stretchRects[LEFT_BOTTOM_RECT] = QRect(0, bottom, kBorder, kBorder);
    m_stretchRects[TOP_BORDER] = QRect(kBorder, 0, innerWidth, kBorder);
    m_stretchRects[RIGHT_BORDER] = QRect(right, kBorder, kBorder, innerHeight);
    m_stretchRects[BOTTOM_BORDER] = QRect(kBorder, bottom, innerWidth, kBorder);
    m_stretchRects[LEFT_BORDER] = QRect(0, kBorder, kBorder, innerHeight);
}

WindowStretchRectState VidorraQTMainWindow::getCurrentStretchState(QPoint cursorPos) const
{
    if (isMaximized())
        return NO_SELECT;
    for (size_t state = 1; state < m_stretchRects.size(); ++state)
        if (m_stretchRects[state].contains(cursorPos))
            return WindowStretchRectState(state);
    return NO_SELECT;
}

void VidorraQTMainWindow::updateMouseStyle(WindowStretchRectState state)
{
    static const Qt::CursorShape shapes[] = {
        Qt::ArrowCursor,     Qt::SizeFDiagCursor, Qt::SizeVerCursor,
        Qt::SizeBDiagCursor, Qt::SizeHorCursor,   Qt::SizeFDiagCursor,
        Qt::SizeVerCursor,   Qt::SizeBDiagCursor, Qt::SizeHorCursor};
    setCursor(shapes[state]);
}

bool VidorraQTMainWindow::event(QEvent *event)
{
    if (event->type() == QEvent::HoverEnter || event->type() == QEvent::HoverLeave ||
        event->type() == QEvent::HoverMove) {
        const QPoint position = static_cast<QHoverEvent *>(event)->posF().toPoint();
        if (m_bPressing && !isMaximized()) {
            m_currentPoint = mapToGlobal(position);
            updateWindowSize();
        } else {
            m_stretchRectState = getCurrentStretchState(position);
            updateMouseStyle(m_stretchRectState);
        }
    }
    return QMainWindow::event(event);
}

void VidorraQTMainWindow::mousePressEvent(QMouseEvent *event)
{
    if (m_stretchRectState != NO_SELECT && event->button() == Qt::LeftButton) {
        if (IsStretchedBySystem()) {
            windowHandle()->startSystemResize(MovingEdges(m_stretchRectState));
        } else {
            m_bPressing = true;
            m_pressPoint = mapToGlobal(event->localPos().toPoint());
            m_pressGeometry = geometry();
        }
    }
    QMainWindow::mousePressEvent(event);
}

void VidorraQTMainWindow::mouseReleaseEvent(QMouseEvent *event)
{
    m_bPressing = false;
    QMainWindow::mouseReleaseEvent(event);
}

void VidorraQTMainWindow::updateWindowSize()
{
    const QPoint moved = m_currentPoint - m_pressPoint;
    const Qt::Edges edges = MovingEdges(m_stretchRectState);
    QRect geometry = m_pressGeometry;
    if (edges & Qt::LeftEdge)
        geometry.setLeft(geometry.left() + moved.x());
    if (edges & Qt::RightEdge)
        geometry.setRight(geometry.right() + moved.x());
    if (edges & Qt::TopEdge)
        geometry.setTop(geometry.top() + moved.y());
    if (edges & Qt::BottomEdge)
        geometry.setBottom(geometry.bottom() + moved.y());
    if (geometry.width() >= minimumWidth() && geometry.height() >= minimumHeight())
        setGeometry(geometry);
}

void VidorraQTMainWindow::AdjustFloatButtonPos()
{
    const int x = g_iUiLayout == 1 ? width() - 33 : m_pVideoFrame->mapTo(this, QPoint()).x() - 26;
    m_pFloatButton->move(x, 41);
    m_pFloatButton->setVisible(m_bIsMultiPageList);
}

void VidorraQTMainWindow::resizeEvent(QResizeEvent *event)
{
    // The widgets that lie over the others are placed by where those are now.
    QMainWindow::resizeEvent(event);
    calculateCurrentStrechRect();
    ListOf(m_bIsMultiPageList)->ArrangeModules();
    m_pFunctions->move(width() - m_pFunctions->width() - 185, 0);
    PlaceFloatingWidgets();
}

void VidorraQTMainWindow::PlaceFloatingWidgets()
{
    AdjustFloatButtonPos();
    if (m_pLabelCardMerge->isVisible())
        RefreshCardMergeTooltip(false, "");
    if (m_pLabelContinuousInfo->isVisible())
        RefreshContinuousInfo(false, "");
    if (m_pLabelOCRMerge->isVisible())
        RefreshOCRMergeTooltip(false, "", false);
}

void VidorraQTMainWindow::on_mainSplitterMoved(int, int)
{
    ListOf(m_bIsMultiPageList)->ArrangeModules();
    PlaceFloatingWidgets();
    if (g_iOcrEngine != 2)
        return;
    // A narrow list has no room for all buttons of its tool bar.
    const bool hasRoom = 9 * (m_listButtons.first()->height() + 5) <
                         qMax(m_pSingleList->width(), m_pMultiPageList->width());
    for (QToolButton *button : {m_listButtons[8], m_listButtons[9]})
        button->setVisible(hasRoom);
}

void VidorraQTMainWindow::on_timeoutSplitterMoving()
{
    if (!m_bSplitterMoving) {
        ListOf(m_bIsMultiPageList)->ArrangeModules();
        m_splitterTimer.stop();
    }
    m_bSplitterMoving = false;
}
