#include "capture/ui/settings/continuous_setting_widget.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>

namespace
{

constexpr int kShortest = 1; // seconds
constexpr int kLongest = 60;

int ClampInterval(int seconds)
{
    return qBound(kShortest, seconds, kLongest);
}

} // namespace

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
    m_pInterval->setValidator(new QIntValidator(kShortest, kLongest, m_pInterval));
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
    const QJsonObject section = rules["data"].toObject();
    const int interval = section["TimingShotInterval"].toInt(kShortest);
    m_pInterval->setText(QString::number(ClampInterval(interval)));
    m_pSingleSound->setChecked(section["SingleSoundEffect"].toBool());
    m_pContinuousSound->setChecked(section["ContinuousSoundEffect"].toBool());
}

bool ZContinuousSettingWidget::GetRules(QJsonObject &rules)
{
    QJsonObject section = m_jsRules["data"].toObject();
    section["TimingShotInterval"] = ClampInterval(m_pInterval->text().toInt());
    section["SingleSoundEffect"] = m_pSingleSound->isChecked();
    section["ContinuousSoundEffect"] = m_pContinuousSound->isChecked();
    m_jsRules["data"] = section;
    rules = m_jsRules;
    return true;
}
