#pragma once

#include <QJsonObject>
#include <QWidget>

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
    QJsonObject m_jsRules;
};
