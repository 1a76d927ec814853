#pragma once

#include <QJsonObject>
#include <QWidget>

class QComboBox;

// A page of the preference dialog. It edits its own copy of one object and keeps every member of
// it that it doesn't know.
class ZBaseSettingWidget : public QWidget
{
    Q_OBJECT

public:
    explicit ZBaseSettingWidget(QWidget *parent = nullptr);
    ~ZBaseSettingWidget() override;

    // Shows the object; an empty one changes nothing.
    virtual void SetRules(QJsonObject rules) = 0;
    // Takes the edited object back.
    virtual bool GetRules(QJsonObject &rules) = 0;

protected:
    // Stores the selected entry. A stored value that the box doesn't offer leaves the box empty,
    // and stays as it was until the user selects something.
    static void TakeIndex(int &value, const QComboBox *box);

    QJsonObject m_jsRules;
};
