#pragma once

#include <QJsonArray>
#include <QJsonObject>
#include <QList>
#include <QToolButton>

class QGridLayout;

// One capture button: the picture, name and tool tip of a rule, and the rule itself.
class CPushButtonEx : public QToolButton
{
    Q_OBJECT

public:
    CPushButtonEx(QJsonObject jsData, int iButtonIdx, QWidget *parent);

    void SetData(QJsonObject jsData);
    bool GetData(QJsonObject &jsData) const; // always true
    void SetButtonIdx(int iButtonIdx) { m_iButtonIdx = iButtonIdx; }
    int GetButtonIdx() const { return m_iButtonIdx; }

public slots:
    void UpdateData(QJsonObject jsData); // takes the rule and shows its looks anew
    void onclicked();

signals:
    void sg_clicked(QJsonObject jsData, int iButtonIdx);

protected:
    bool event(QEvent *event) override;

private:
    void SetupUI();

    QJsonObject m_jsData;
    int m_iButtonIdx; // position of the rule in the box's array
};

// A grid of capture buttons, one for each rule of an array, of which at most one is checked. "Id"
// and "index" always mean the rule's position in the array, never its own id.
// The box owns its buttons; every new array replaces them all.
class CButtonsBox : public QWidget
{
    Q_OBJECT

public:
    CButtonsBox(QWidget *parent, QJsonArray jsButtons, int iDisplayedRows);
    ~CButtonsBox() override;

    void SetDisplayedRows(int iRows) { m_iDisplayedRows = iRows; } // from the next build on
    void SetButtonsData(QJsonArray jsButtons) { m_jsButtons = jsButtons; }
    void RefreshButtonsData(QJsonArray jsButtons);
    bool GetButtonsData(QJsonArray &jsButtons) const; // always true
    void RefreshButton(int iButtonIdx, QJsonObject jsData);
    void RemoveAllButton();

    void SetButtonSpacing(int iSpacing);
    void SetButtonSize(int iWidth, int iHeight);
    void setFixedHeight(int iHeight); // the buttons follow
    void setFixedWidth(int iWidth);   // the buttons follow

    void SetShortCut(); // Ctrl and the rule's id + 1 select the button

    void ClickButtonById(int iButtonIdx); // emits sg_clicked; none is checked when it doesn't exist
    bool SetButtonChecked(int iButtonIdx, bool bChecked); // emits nothing
    void ClearAllCheckedButton();
    int GetCurrentCheckedButton(int iDefault) const;
    bool GetButtonDataById(int iButtonIdx, QJsonObject &jsData) const;

public slots:
    void onclick_CheckButton(QJsonObject jsData, int iButtonIdx);

signals:
    void sg_clicked(QJsonObject jsData, int iButtonIdx);

private:
    void SetupUI();
    CPushButtonEx *FindButton(int iButtonIdx) const;

    QJsonArray m_jsButtons;
    QList<CPushButtonEx *> m_buttons;
    QGridLayout *m_pButtonLayout;
    int m_iDisplayedRows;
    int m_iButtonSpacing = 5;
};
