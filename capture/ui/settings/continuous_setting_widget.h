#pragma once

#include "capture/ui/settings/base_setting_widget.h"

class QCheckBox;
class QLineEdit;

// The page for timed shots. Edits the member "data" of its object.
class ZContinuousSettingWidget : public ZBaseSettingWidget
{
    Q_OBJECT

public:
    ZContinuousSettingWidget(QJsonObject rules, QWidget *parent);
    ~ZContinuousSettingWidget() override;

    void SetRules(QJsonObject rules) override;
    bool GetRules(QJsonObject &rules) override; // always true

private:
    void SetupUI();

    QLineEdit *m_pInterval = nullptr;
    // Not shown; they carry the stored values through.
    QCheckBox *m_pSingleSound = nullptr;
    QCheckBox *m_pContinuousSound = nullptr;
};
