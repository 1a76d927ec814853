#include "capture/ui/settings/continuous_setting_widget.h"

#include "capture/base/rules/shared_settings.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>

ZContinuousSettingWidget::ZContinuousSettingWidget(QJsonObject rules, QWidget *parent)
    : ZBaseSettingWidget(parent)
{
    SetupUI();
    SetRules(rules);
}

ZContinuousSettingWidget::~ZContinuousSettingWidget() = default;

void ZContinuousSettingWidget::SetupUI()
{
    m_pInterval = new QLineEdit(this);
    m_pInterval->setValidator(
        new QIntValidator(TimedShots::kSeconds.lowest, TimedShots::kSeconds.highest, m_pInterval));
    m_pInterval->setToolTip(tr("range: 1s - 60s"));
    m_pSingleSound = new QCheckBox(tr("Single Shot Sound Effect"), this);
    m_pContinuousSound = new QCheckBox(tr("Continuous Shot Sound Effect"), this);
    auto *soundLabel = new QLabel(tr("Sound Effect"), this);

    auto *interval = new QHBoxLayout;
    interval->setSpacing(10);
    interval->addWidget(new QLabel(tr("Timing Interval"), this));
    interval->addWidget(m_pInterval);
    interval->addWidget(new QLabel(tr("second"), this));
    auto *sound = new QHBoxLayout;
    sound->setSpacing(10);
    sound->setAlignment(Qt::AlignLeft);
    for (QWidget *widget :
         {static_cast<QWidget *>(soundLabel), static_cast<QWidget *>(m_pSingleSound),
          static_cast<QWidget *>(m_pContinuousSound)}) {
        sound->addWidget(widget);
        widget->hide();
    }

    auto *layout = new QVBoxLayout(this);
    layout->setSpacing(10);
    layout->addLayout(interval);
    layout->addLayout(sound);
    layout->addStretch();
}

void ZContinuousSettingWidget::SetRules(QJsonObject rules)
{
    if (rules.isEmpty())
        return;
    m_jsRules = rules;
    const auto shots = FromJson<TimedShots>(rules["data"].toObject());
    m_pInterval->setText(QString::number(TimedShots::kSeconds.Clamp(shots.seconds)));
    m_pSingleSound->setChecked(shots.soundOfSingleShots);
    m_pContinuousSound->setChecked(shots.soundOfTimedShots);
}

bool ZContinuousSettingWidget::GetRules(QJsonObject &rules)
{
    auto shots = FromJson<TimedShots>(m_jsRules["data"].toObject());
    shots.seconds = TimedShots::kSeconds.Clamp(m_pInterval->text().toInt());
    shots.soundOfSingleShots = m_pSingleSound->isChecked();
    shots.soundOfTimedShots = m_pContinuousSound->isChecked();
    m_jsRules["data"] = ToJson(shots);
    rules = m_jsRules;
    return true;
}
