#pragma once

#include "capture/ui/settings/base_setting_widget.h"

class QCheckBox;
class QComboBox;

// What the second OCR engine makes of a page. Edits the member "data" of its object.
class ZOCRSettingWidget_ABBYY : public ZBaseSettingWidget
{
    Q_OBJECT

public:
    ZOCRSettingWidget_ABBYY(QJsonObject rules, QWidget *parent);
    ~ZOCRSettingWidget_ABBYY() override;

    void SetRules(QJsonObject rules) override;
    bool GetRules(QJsonObject &rules) override; // always true

private:
    void SetupUI();

    QComboBox *m_pResultType = nullptr;
    QCheckBox *m_pAutoOpen = nullptr;
};

// Says that the first OCR engine has nothing to set.
class ZOCRSettingWidget_QUORIN : public ZBaseSettingWidget
{
    Q_OBJECT

public:
    ZOCRSettingWidget_QUORIN(QJsonObject rules, QWidget *parent);
    ~ZOCRSettingWidget_QUORIN() override;

    void SetRules(QJsonObject rules) override;
    bool GetRules(QJsonObject &rules) override; // always true, and unchanged

private:
    void SetupUI();
};
