#include "capture/base/widgets/base_dialog.h"

#include "capture/base/widgets/title_bar.h"

#include <QDialogButtonBox>
#include <QTimer>
#include <QVBoxLayout>

ZBaseDialog::ZBaseDialog(int style, QWidget *parent) : QDialog(parent), m_iUiStyle(style) {}

ZBaseDialog::~ZBaseDialog() = default;

// While the window manager puts its frame around the dialog, that stands in the screen's corner for
// a moment. Sometimes this is the last that the toolkit hears, and the dialog's lists would open
// there. Being moved to where it is, the dialog is told its place again.
void ZBaseDialog::showEvent(QShowEvent *event)
{
    constexpr int kFramingTime = 150; // ms
    QDialog::showEvent(event);
    QTimer::singleShot(kFramingTime, this, [this, place = pos()] {
        if (pos().isNull() && isVisible())
            move(place);
    });
}

void ZBaseDialog::UseDiyTitleBar(QLayout *content)
{
    m_bUseDiyTitleBar = true;
    setWindowFlags(windowFlags() | Qt::FramelessWindowHint);
    if (!m_pTitleBar)
        m_pTitleBar = new TitleBar(m_iUiStyle, this);
    m_pTitleBar->setButtonType(CLOSE_BUTTON);
    m_pTitleBar->setTitleContent(windowTitle(), 12);

    auto *layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_pTitleBar);
    layout->addLayout(content);
}

TitleBar *ZBaseDialog::GetTitleBar()
{
    return m_pTitleBar;
}

bool ZBaseDialog::IsUseDiyTitleBar()
{
    return m_pTitleBar || m_bUseDiyTitleBar;
}

void ZBaseDialog::SetTitleBorder(int side, int width, QColor color)
{
    if (m_pTitleBar && m_bUseDiyTitleBar)
        m_pTitleBar->SetBorder(side, width, color);
}

void ZBaseDialog::SetTitleIcon(QString path, QSize size)
{
    if (m_pTitleBar && m_bUseDiyTitleBar)
        m_pTitleBar->setTitleIcon(path, size);
}

QDialogButtonBox *MakeOkCancel(QDialog *dialog)
{
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, dialog);
    buttons->setCenterButtons(true);
    QObject::connect(buttons, &QDialogButtonBox::accepted, dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
    return buttons;
}
