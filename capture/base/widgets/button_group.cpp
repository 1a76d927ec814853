#include "capture/base/widgets/button_group.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QDebug>
#include <QPainter>
#include <QPushButton>

namespace
{

constexpr int kSlideTime = 100; // ms

} // namespace

ZButtonGroup::ZButtonGroup(QWidget *parent)
    : QWidget(parent), m_pButtonGroup(new QButtonGroup(this))
{
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    m_animation.setDuration(kSlideTime);
    m_animation.setEasingCurve(QEasingCurve::Linear);
    connect(m_pButtonGroup, &QButtonGroup::idClicked, this, &ZButtonGroup::on_buttonClicked);
    connect(&m_animation, &QVariantAnimation::valueChanged, this,
            &ZButtonGroup::on_animationValueChanged);
    SetUnderlinePosition(0);
}

ZButtonGroup::~ZButtonGroup() = default;

bool ZButtonGroup::IsRow() const
{
    return m_iUnderlinePosition < 2;
}

void ZButtonGroup::DeleteLayout()
{
    if (!m_pLayout)
        return;
    while (QLayoutItem *item = m_pLayout->takeAt(0)) {
        delete item->widget();
        delete item;
    }
    m_listButtons.clear();
    delete m_pLayout;
    m_pLayout = nullptr;
}

void ZButtonGroup::SetUnderlinePosition(int position)
{
    DeleteLayout();
    m_iUnderlinePosition = position;
    if (position < 0 || position > 3) {
        qDebug() << "no match position.";
        return;
    }
    const Qt::Alignment alignments[] = {Qt::AlignBottom, Qt::AlignTop, Qt::AlignRight,
                                        Qt::AlignLeft};
    m_pLayout = new QBoxLayout(IsRow() ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom, this);
    m_pLayout->setAlignment(alignments[position]);
    m_pLayout->setContentsMargins(0, 0, 0, 0);
    m_pLayout->setSpacing(0);
}

void ZButtonGroup::AddButton(QPushButton *button)
{
    if (!button || !m_pLayout)
        return;
    m_pButtonGroup->addButton(button, m_listButtons.size());
    m_listButtons.append(button);
    m_pLayout->addWidget(button);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    m_iButtonWidth = button->width();
    m_iButtonHeight = button->height();
    button->setCheckable(true);
    SetButtonQss(button);
}

// The buttons are see-through but for the hover colour: the group itself paints the selected one.
void ZButtonGroup::SetButtonQss(QPushButton *button)
{
    button->setObjectName("ButtonGroupButton");
    const auto fill = [button](const char *qss, const QColor &color) {
        return QString(qss).arg(QString::number(color.red()), QString::number(color.green()),
                                QString::number(color.blue()), button->objectName());
    };
    button->setStyleSheet(
        fill("#%4 { background-color: rgba(%1, %2, %3, 0%); border: none; } \n", m_buttonColor) +
        fill("#%4:hover { background-color: rgba(%1, %2, %3, 100%); } \n", m_checkedColor) +
        fill("#%4:pressed, #%4:checked { background-color: rgba(%1, %2, %3, 0%); } \n",
             m_checkedColor));
}

void ZButtonGroup::SetButtonColor(QColor buttonColor, QColor checkedColor)
{
    m_buttonColor = buttonColor;
    m_checkedColor = checkedColor;
    for (QPushButton *button : m_listButtons)
        SetButtonQss(button);
    update();
}

void ZButtonGroup::SetUnderlineColor(QColor color)
{
    m_underlineColor = color;
    update();
}

void ZButtonGroup::SetLineHeight(int height)
{
    m_iLineHeight = height;
}

void ZButtonGroup::ClickButtonByIndex(int index)
{
    if (index >= 0 && index < m_listButtons.size())
        m_listButtons[index]->click();
}

int ZButtonGroup::GetCurrentIndex()
{
    return m_iCurrentIndex;
}

void ZButtonGroup::on_buttonClicked(int id)
{
    if (id < 0 || id >= m_listButtons.size())
        return;
    m_listButtons[id]->setChecked(true);
    const int cell = IsRow() ? m_iButtonWidth : m_iButtonHeight;
    m_animation.stop();
    m_animation.setStartValue(m_iCurrentIndex * cell);
    m_animation.setEndValue(id * cell);
    m_iCurrentIndex = id;
    m_animation.start();
    emit sg_buttonClicked(id);
}

void ZButtonGroup::on_animationValueChanged(QVariant variant)
{
    m_iUnderlineOffset = variant.toInt();
    update();
}

void ZButtonGroup::resizeEvent(QResizeEvent *event)
{
    if (m_pLayout) {
        // A slide that is still under way would end where the button was before.
        m_animation.stop();
        const int count = m_listButtons.size();
        const int length = IsRow() ? width() : height();
        const int cell = count > 0 ? length / count : 0;
        m_iButtonWidth = IsRow() ? cell : width();
        m_iButtonHeight = IsRow() ? height() : cell;
        if (m_iCurrentIndex < count) {
            const QPoint selected = m_listButtons[m_iCurrentIndex]->pos();
            m_iUnderlineOffset = IsRow() ? selected.x() : selected.y();
        }
    }
    QWidget::resizeEvent(event);
    update();
}

QRect ZButtonGroup::UnderlineRect() const
{
    switch (m_iUnderlinePosition) {
    case 0:
        return QRect(m_iUnderlineOffset, 0, m_iButtonWidth, m_iLineHeight);
    case 1:
        return QRect(m_iUnderlineOffset, height() - m_iLineHeight, m_iButtonWidth, m_iLineHeight);
    case 2:
        return QRect(0, m_iUnderlineOffset, m_iLineHeight, m_iButtonHeight);
    case 3:
        return QRect(width() - m_iLineHeight, m_iUnderlineOffset, m_iLineHeight, m_iButtonHeight);
    default:
        return QRect();
    }
}

void ZButtonGroup::paintEvent(QPaintEvent *event)
{
    QPainter painter(this);
    painter.fillRect(rect(), m_buttonColor);
    if (m_iCurrentIndex < m_listButtons.size())
        painter.fillRect(m_listButtons[m_iCurrentIndex]->geometry(), m_checkedColor);
    painter.fillRect(UnderlineRect(), m_underlineColor);
    QWidget::paintEvent(event);
}
