#include "capture/base/widgets/drop_down_lists.h"

#include <QApplication>
#include <QComboBox>
#include <QCursor>
#include <QEvent>
#include <QFontComboBox>
#include <QStyledItemDelegate>

namespace
{

// The box whose open list the widget belongs to.
QComboBox *BoxOfList(QObject *watched)
{
    const auto *widget = qobject_cast<QWidget *>(watched);
    const QWidget *window = widget ? widget->window() : nullptr;
    return window && window->windowType() == Qt::Popup
               ? qobject_cast<QComboBox *>(window->parentWidget())
               : nullptr;
}

} // namespace

int WidthForEntries(const QComboBox &box)
{
    constexpr int kGrowth = 4;
    return box.sizeHint().width() + kGrowth;
}

bool DropDownLists::eventFilter(QObject *watched, QEvent *event)
{
    // The usual entries know nothing of the style sheet's.
    if (event->type() == QEvent::Polish && qobject_cast<QComboBox *>(watched) &&
        !qobject_cast<QFontComboBox *>(watched))
        static_cast<QComboBox *>(watched)->setItemDelegate(new QStyledItemDelegate(watched));
    // The Return key that chooses an entry closes the list before short-cuts are looked through: it
    // would close the dialog as well, or capture a page.
    if (event->type() == QEvent::ShortcutOverride && BoxOfList(watched))
        event->accept();
    // The box isn't told that the mouse has left it for the list, and would stay lit.
    if (event->type() == QEvent::Hide && watched->isWidgetType()) {
        QComboBox *box = BoxOfList(watched);
        if (box && !box->rect().contains(box->mapFromGlobal(QCursor::pos()))) {
            QEvent leave(QEvent::Leave);
            QCoreApplication::sendEvent(box, &leave);
            box->setAttribute(Qt::WA_UnderMouse, false);
            box->update();
        }
    }
    return QObject::eventFilter(watched, event);
}
