#include "capture/ui/settings/merge_setting_widget.h"

#include "capture/base/pictures_folder.h"
#include "capture/base/settings.h"
#include "capture/base/widgets/file_path_selector.h"
#include "capture/pipeline/naming_rules.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <algorithm>

namespace
{

QHBoxLayout *AddRow(QBoxLayout *layout)
{
    auto *row = new QHBoxLayout;
    row->setSpacing(10);
    layout->addLayout(row);
    return row;
}

} // namespace

ZMergeSettingWidget::ZMergeSettingWidget(QJsonObject rules, QWidget *parent)
    : ZBaseSettingWidget(parent)
{
    SetupUI();
    connect(m_pFileNameRule, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
            &ZMergeSettingWidget::on_fileNameTypeChanged);
    SetRules(rules);
}

ZMergeSettingWidget::~ZMergeSettingWidget() = default;

QLabel *ZMergeSettingWidget::AddLabel(const QString &text)
{
    m_labels.append(new QLabel(text, this));
    return m_labels.last();
}

ZFilePathSelector *ZMergeSettingWidget::AddFolder(MergeFolder folder, bool isUsed)
{
    m_folders.append({folder, isUsed, new ZFilePathSelector(this)});
    return m_folders.last().selector;
}

void ZMergeSettingWidget::SetupUI()
{
    auto *layout = new QVBoxLayout(this);
    layout->setSpacing(10);

    const struct
    {
        QString label;
        ZFilePathSelector *selector;
        bool isShown;
    } rows[] = {
        {tr("PDF save path"), AddFolder(kPdfFolder), true},
        {tr("TIF save path"), AddFolder(kTifFolder), true},
        {tr("OFD save path"), AddFolder(kOfdFolder, g_bEnableOfd), g_bEnableOfd},
    };
    for (const auto &one : rows) {
        QHBoxLayout *row = AddRow(layout);
        QLabel *label = AddLabel(one.label);
        row->addWidget(label);
        row->addWidget(one.selector, 1);
        label->setVisible(one.isShown);
        one.selector->setVisible(one.isShown);
    }
    SetupMargins(layout);
    SetupNaming(layout);
    layout->addWidget(MakeCardGroup());
    layout->addWidget(MakeOcrGroup());
    layout->addStretch();
    AlignLabels();
}

void ZMergeSettingWidget::SetupMargins(QBoxLayout *layout)
{
    m_pLeftRightMargin = new QLineEdit(this);
    m_pLeftRightMargin->setFixedWidth(120);
    m_pTopBottomMargin = new QLineEdit(this);
    for (QLineEdit *edit : {m_pLeftRightMargin, m_pTopBottomMargin})
        edit->setValidator(
            new QIntValidator(MergeSettings::kMargin.lowest, MergeSettings::kMargin.highest, edit));
    QHBoxLayout *row = AddRow(layout);
    row->addWidget(AddLabel(tr("Left-Right Merge Margin")));
    row->addWidget(m_pLeftRightMargin);
    row->addWidget(new QLabel(tr("Top-Bottom Merge Margin"), this));
    row->addWidget(m_pTopBottomMargin, 1);
}

void ZMergeSettingWidget::SetupNaming(QBoxLayout *layout)
{
    m_pPrefix = new QLineEdit(this);
    m_pPrefix->setMaxLength(120);
    m_pPrefix->setFixedWidth(120);
    m_pPrefix->setToolTip(tr("File name prefix"));
    m_pFileNameRule = new QComboBox(this);
    m_pFileNameRule->addItems(NamesOfNamingRules());
    m_pFileNameRule->setMinimumWidth(120);
    m_pFileNameRule->setToolTip(tr("Choose File Namimg Rule"));
    QHBoxLayout *row = AddRow(layout);
    row->addWidget(AddLabel(tr("Naming Rules")));
    row->addWidget(m_pPrefix);
    row->addWidget(m_pFileNameRule);
    row->addStretch();
}

QGroupBox *ZMergeSettingWidget::MakeCardGroup()
{
    auto *group = new QGroupBox(tr("Card Merge"), this);
    m_pCardMergeType = new QComboBox(group);
    m_pCardMergeType->addItems({tr("Top-Bottom Merge"), tr("Left-Right Merge")});
    m_pCardOutputList = new QComboBox(group);
    m_pCardOutputList->addItems({tr("Current List"), tr("File List"), tr("Merge List")});
    m_pMergeAsA4 = new QCheckBox(tr("Merge As A4"), group);
    m_pRemoveSingle = new QCheckBox(tr("Remove Single Image"), group);
    m_pCorrectDirection = new QCheckBox(tr("Correct IDCard Direction"), group);
    QLabel *outputLabel = AddLabel(tr("Card Output List"));
    outputLabel->hide();
    m_pCardOutputList->hide();

    auto *folder = new QHBoxLayout;
    folder->setSpacing(10);
    folder->addWidget(AddLabel(tr("Card Save Path")));
    folder->addWidget(AddFolder(kCardFolder), 1);

    auto *layout = new QGridLayout(group);
    layout->setSpacing(10);
    layout->addWidget(AddLabel(tr("Card Merge Type")), 0, 0);
    layout->addWidget(m_pCardMergeType, 0, 1, 1, 2);
    layout->addWidget(m_pMergeAsA4, 0, 3, 1, 3);
    layout->addWidget(outputLabel, 1, 0);
    layout->addWidget(m_pCardOutputList, 1, 1, 1, 3);
    layout->addLayout(folder, 2, 0, 1, 6);
    layout->addWidget(m_pRemoveSingle, 3, 0, 1, 3, Qt::AlignLeft);
    layout->addWidget(m_pCorrectDirection, 3, 3, 1, 2, Qt::AlignLeft);
    return group;
}

QGroupBox *ZMergeSettingWidget::MakeOcrGroup()
{
    const bool isUsed = g_iOcrEngine == 2;
    auto *group = new QGroupBox(tr("OCR document save path"), this);
    auto *layout = new QGridLayout(group);
    layout->setSpacing(10);
    layout->addWidget(AddLabel(tr("Word Save Path")), 0, 0);
    layout->addWidget(AddFolder(kWordFolder, isUsed), 0, 1, 1, 3);
    layout->addWidget(AddLabel(tr("Double-Docker Pdf Save Path")), 1, 0);
    layout->addWidget(AddFolder(kTextPdfFolder, isUsed), 1, 1, 1, 3);
    group->setVisible(g_iOcrEngine != 1);
    return group;
}

void ZMergeSettingWidget::AlignLabels()
{
    int width = 0;
    const QFontMetrics metrics(m_labels.first()->font());
    for (const QLabel *label : m_labels)
        width = std::max(width, metrics.horizontalAdvance(label->text()));
    for (QLabel *label : m_labels)
        label->setFixedWidth(width);
}

void ZMergeSettingWidget::SetRules(QJsonObject rules)
{
    if (rules.isEmpty())
        return;
    m_jsRules = rules;
    const auto merges = FromJson<MergeSettings>(rules["data"].toObject());
    for (const Folder &one : m_folders)
        if (one.isUsed)
            one.selector->setText(one.folder.In(merges, GetImageRootDir));
    m_pLeftRightMargin->setText(
        QString::number(MergeSettings::kMargin.Clamp(merges.leftRightMargin)));
    m_pTopBottomMargin->setText(
        QString::number(MergeSettings::kMargin.Clamp(merges.topBottomMargin)));
    m_pFileNameRule->setCurrentIndex(merges.nameRule);
    m_pPrefix->setText(merges.namePrefix);
    m_pCardMergeType->setCurrentIndex(merges.cardMergeType);
    m_pCardOutputList->setCurrentIndex(merges.cardOutputList);
    m_pRemoveSingle->setChecked(merges.removeSingleCards);
    m_pCorrectDirection->setChecked(merges.turnCards.value_or(false));
    m_pMergeAsA4->setChecked(merges.asA4.value_or(false));
}

bool ZMergeSettingWidget::GetRules(QJsonObject &rules)
{
    auto merges = FromJson<MergeSettings>(m_jsRules["data"].toObject());
    for (const Folder &one : m_folders)
        if (one.isUsed)
            merges.*one.folder.stated = one.selector->text();
    merges.leftRightMargin = MergeSettings::kMargin.Clamp(m_pLeftRightMargin->text().toInt());
    merges.topBottomMargin = MergeSettings::kMargin.Clamp(m_pTopBottomMargin->text().toInt());
    TakeIndex(merges.nameRule, m_pFileNameRule);
    TakeIndex(merges.cardMergeType, m_pCardMergeType);
    TakeIndex(merges.cardOutputList, m_pCardOutputList);
    merges.namePrefix = m_pPrefix->text();
    merges.removeSingleCards = m_pRemoveSingle->isChecked();
    merges.turnCards = m_pCorrectDirection->isChecked();
    merges.asA4 = m_pMergeAsA4->isChecked();
    m_jsRules["data"] = ToJson(merges);
    rules = m_jsRules;
    return true;
}

void ZMergeSettingWidget::on_fileNameTypeChanged(int idx)
{
    m_pPrefix->setEnabled(idx != CUSTOM_NAME);
}
