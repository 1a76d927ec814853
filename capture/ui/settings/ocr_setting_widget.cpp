#include "capture/ui/settings/ocr_setting_widget.h"

#include "capture/base/rules/shared_settings.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>

ZOCRSettingWidget_ABBYY::ZOCRSettingWidget_ABBYY(QJsonObject rules, QWidget *parent)
    : ZBaseSettingWidget(parent)
{
    SetupUI();
    SetRules(rules);
}

ZOCRSettingWidget_ABBYY::~ZOCRSettingWidget_ABBYY() = default;

void ZOCRSettingWidget_ABBYY::SetupUI()
{
    m_pResultType = new QComboBox(this);
    m_pResultType->addItems({tr("save as docx document"), tr("save as double double-decker pdf"),
                             tr("save as xlsx format"), tr("save as txt file")});
    m_pAutoOpen = new QCheckBox(tr("Auto Open Result"), this);

    auto *layout = new QGridLayout(this);
    layout->setSpacing(10);
    layout->addWidget(new QLabel(tr("OCR Result"), this), 0, 0);
    layout->addWidget(m_pResultType, 0, 1, 1, 4);
    layout->addWidget(m_pAutoOpen, 1, 0, 1, 4, Qt::AlignLeft);
    layout->addItem(new QSpacerItem(0, 0, QSizePolicy::Minimum, QSizePolicy::Expanding), 10, 1);
}

void ZOCRSettingWidget_ABBYY::SetRules(QJsonObject rules)
{
    if (rules.isEmpty())
        return;
    m_jsRules = rules;
    const auto ocr = FromJson<OcrSettings>(rules["data"].toObject());
    m_pResultType->setCurrentIndex(qMax(ocr.resultType, 0));
    m_pAutoOpen->setChecked(ocr.openResult);
}

bool ZOCRSettingWidget_ABBYY::GetRules(QJsonObject &rules)
{
    auto ocr = FromJson<OcrSettings>(m_jsRules["data"].toObject());
    TakeIndex(ocr.resultType, m_pResultType);
    ocr.openResult = m_pAutoOpen->isChecked();
    m_jsRules["data"] = ToJson(ocr);
    rules = m_jsRules;
    return true;
}

ZOCRSettingWidget_QUORIN::ZOCRSettingWidget_QUORIN(QJsonObject rules, QWidget *parent)
    : ZBaseSettingWidget(parent)
{
    SetupUI();
    SetRules(rules);
}

ZOCRSettingWidget_QUORIN::~ZOCRSettingWidget_QUORIN() = default;

void ZOCRSettingWidget_QUORIN::SetupUI()
{
    auto *label = new QLabel(tr("current ocr engine is not support ocr advanced setting"), this);
    QFont font = label->font();
    font.setPixelSize(18);
    label->setFont(font);
    auto *layout = new QVBoxLayout(this);
    layout->addWidget(label, 0, Qt::AlignCenter);
}

void ZOCRSettingWidget_QUORIN::SetRules(QJsonObject rules)
{
    if (!rules.isEmpty())
        m_jsRules = rules;
}

bool ZOCRSettingWidget_QUORIN::GetRules(QJsonObject &rules)
{
    rules = m_jsRules;
    return true;
}
