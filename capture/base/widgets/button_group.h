#pragma once

#include <QColor>
#include <QList>
#include <QVariant>
#include <QVariantAnimation>
#include <QWidget>

class QBoxLayout;
class QButtonGroup;
class QPushButton;

// Push buttons side by side of which one is selected, like tabs; a thin bar slides to the selected
// one.
class ZButtonGroup : public QWidget
{
    Q_OBJECT

public:
    explicit ZButtonGroup(QWidget *parent = nullptr);
    ~ZButtonGroup() override;

    // The group becomes the owner of the button.
    void AddButton(QPushButton *button);

    void SetButtonColor(QColor buttonColor, QColor checkedColor);
    void SetUnderlineColor(QColor color);
    void SetLineHeight(int height);
    // 0 a row with the bar at the top, 1 at the bottom; 2 a column with the bar at the left, 3 at
    // the right. Removes all buttons.
    void SetUnderlinePosition(int position);

    void ClickButtonByIndex(int index);
    int GetCurrentIndex();

signals:
    void sg_buttonClicked(int index);

public slots:
    void on_buttonClicked(int id);
    void on_animationValueChanged(QVariant variant);

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void DeleteLayout();
    void SetButtonQss(QPushButton *button);
    bool IsRow() const;
    QRect UnderlineRect() const;

    QButtonGroup *m_pButtonGroup;
    QVariantAnimation m_animation;
    int m_iUnderlineOffset = 0;
    int m_iLineHeight = 1;
    int m_iCurrentIndex = 0;
    int m_iUnderlinePosition = 0;
    QColor m_underlineColor{Qt::black};
    QColor m_buttonColor{Qt::black};
    QColor m_checkedColor{Qt::black};
    int m_iButtonWidth = -1;
    int m_iButtonHeight = -1;
    QList<QPushButton *> m_listButtons;
    QBoxLayout *m_pLayout = nullptr;
};
