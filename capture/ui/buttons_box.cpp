#include "capture/ui/buttons_box.h"

#include "capture/base/log.h"
#include "capture/base/rules/capture_rule.h"
#include "capture/base/style.h"

#include <QGridLayout>
#include <QIcon>
#include <QKeySequence>
#include <QShortcutEvent>

namespace
{

// What the icon leaves free of the button's width.
constexpr int kIconMargin = 7;

} // namespace

CPushButtonEx::CPushButtonEx(QJsonObject jsData, int iButtonIdx, QWidget *parent)
    : QToolButton(parent), m_iButtonIdx(iButtonIdx)
{
    SetData(jsData);
    SetupUI();
    connect(this, &QToolButton::clicked, this, &CPushButtonEx::onclicked);
}

void CPushButtonEx::SetupUI()
{
    const auto rule = FromJson<CaptureRule>(m_jsData);
    setIcon(QIcon(rule.icon.isEmpty() ? SkinPicture("default") : rule.icon));
    setIconSize(QSize(64, 64));
    setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    // An ampersand in a name is an ampersand, not the mark of a short-cut.
    setText(QString(rule.name).replace('&', "&&"));
    setToolTip(rule.tip);
    setVisible(true);
    setFixedSize(80, 96);
    setAutoRaise(true);
}

void CPushButtonEx::SetData(QJsonObject jsData)
{
    if (jsData.isEmpty())
        LogError("An empty QJsonObject.");
    m_jsData = jsData;
}

void CPushButtonEx::UpdateData(QJsonObject jsData)
{
    SetData(jsData);
    SetupUI();
}

bool CPushButtonEx::GetData(QJsonObject &jsData) const
{
    jsData = m_jsData;
    return true;
}

void CPushButtonEx::onclicked()
{
    emit sg_clicked(m_jsData, m_iButtonIdx);
}

// A short-cut counts at once. The toolkit would let the button sink in for a moment first, and a
// capture asked meanwhile would still follow the old rule.
bool CPushButtonEx::event(QEvent *event)
{
    if (event->type() != QEvent::Shortcut || static_cast<QShortcutEvent *>(event)->isAmbiguous())
        return QToolButton::event(event);
    click();
    return true;
}

CButtonsBox::CButtonsBox(QWidget *parent, QJsonArray jsButtons, int iDisplayedRows)
    : QWidget(parent), m_pButtonLayout(new QGridLayout), m_iDisplayedRows(iDisplayedRows)
{
    auto *layout = new QGridLayout(this);
    layout->setMargin(0);
    m_pButtonLayout->setMargin(0);
    layout->addLayout(m_pButtonLayout, 1, 1, Qt::AlignCenter);
    layout->addItem(new QSpacerItem(0, 0, QSizePolicy::Expanding, QSizePolicy::Minimum), 1, 2, 1, 1,
                    Qt::AlignCenter);
    SetButtonSpacing(5);
    RefreshButtonsData(jsButtons);
}

CButtonsBox::~CButtonsBox()
{
    RemoveAllButton();
}

void CButtonsBox::SetupUI()
{
    RemoveAllButton();
    const int columns = m_iDisplayedRows > 0 ? qMax(1, m_jsButtons.size() / m_iDisplayedRows) : 1;
    for (int i = 0; i < m_jsButtons.size(); ++i) {
        auto *button = new CPushButtonEx(m_jsButtons[i].toObject(), i, this);
        button->setCheckable(true);
        m_pButtonLayout->addWidget(button, i / columns, i % columns, Qt::AlignCenter);
        connect(button, &CPushButtonEx::sg_clicked, this, &CButtonsBox::onclick_CheckButton);
        m_buttons.append(button);
    }
    m_pButtonLayout->setSpacing(m_iButtonSpacing);
}

void CButtonsBox::RefreshButtonsData(QJsonArray jsButtons)
{
    SetButtonsData(jsButtons);
    SetupUI();
}

bool CButtonsBox::GetButtonsData(QJsonArray &jsButtons) const
{
    jsButtons = {};
    for (const CPushButtonEx *button : m_buttons) {
        QJsonObject rule;
        button->GetData(rule);
        jsButtons.append(rule);
    }
    return true;
}

void CButtonsBox::RefreshButton(int iButtonIdx, QJsonObject jsData)
{
    if (iButtonIdx >= 0 && iButtonIdx < m_buttons.size())
        m_buttons[iButtonIdx]->UpdateData(jsData);
}

void CButtonsBox::RemoveAllButton()
{
    for (CPushButtonEx *button : qAsConst(m_buttons)) {
        disconnect(button, &CPushButtonEx::sg_clicked, this, nullptr);
        m_pButtonLayout->removeWidget(button);
        button->hide(); // its short-cut would make that of its successor ambiguous
        button->deleteLater();
    }
    m_buttons.clear();
}

void CButtonsBox::SetButtonSpacing(int iSpacing)
{
    if (iSpacing < 0)
        return;
    m_iButtonSpacing = iSpacing;
    m_pButtonLayout->setSpacing(iSpacing);
}

void CButtonsBox::SetButtonSize(int iWidth, int iHeight)
{
    for (CPushButtonEx *button : qAsConst(m_buttons)) {
        button->setFixedSize(iWidth, iHeight);
        button->setIconSize(QSize(iWidth - kIconMargin, iWidth - kIconMargin));
    }
}

void CButtonsBox::setFixedHeight(int iHeight)
{
    QWidget::setFixedHeight(iHeight);
    SetButtonSize(iHeight - 15, iHeight);
}

void CButtonsBox::setFixedWidth(int iWidth)
{
    QWidget::setFixedWidth(iWidth);
    SetButtonSize(iWidth, iWidth + 20);
}

void CButtonsBox::SetShortCut()
{
    for (CPushButtonEx *button : qAsConst(m_buttons)) {
        QJsonObject rule;
        button->GetData(rule);
        button->setShortcut(
            QKeySequence(QString("Ctrl+%1").arg(FromJson<CaptureRule>(rule).id + 1)));
    }
}

CPushButtonEx *CButtonsBox::FindButton(int iButtonIdx) const
{
    for (CPushButtonEx *button : m_buttons)
        if (button->GetButtonIdx() == iButtonIdx)
            return button;
    return nullptr;
}

void CButtonsBox::ClickButtonById(int iButtonIdx)
{
    ClearAllCheckedButton();
    if (CPushButtonEx *button = FindButton(iButtonIdx))
        button->onclicked();
}

bool CButtonsBox::SetButtonChecked(int iButtonIdx, bool bChecked)
{
    ClearAllCheckedButton();
    CPushButtonEx *button = FindButton(iButtonIdx);
    if (button)
        button->setChecked(bChecked);
    return button != nullptr;
}

void CButtonsBox::ClearAllCheckedButton()
{
    for (CPushButtonEx *button : qAsConst(m_buttons))
        button->setChecked(false);
}

int CButtonsBox::GetCurrentCheckedButton(int iDefault) const
{
    for (const CPushButtonEx *button : m_buttons)
        if (button->isChecked())
            return button->GetButtonIdx();
    return iDefault;
}

bool CButtonsBox::GetButtonDataById(int iButtonIdx, QJsonObject &jsData) const
{
    const CPushButtonEx *button = FindButton(iButtonIdx);
    return button && button->GetData(jsData);
}

void CButtonsBox::onclick_CheckButton(QJsonObject jsData, int iButtonIdx)
{
    SetButtonChecked(iButtonIdx, true);
    emit sg_clicked(jsData, iButtonIdx);
}
