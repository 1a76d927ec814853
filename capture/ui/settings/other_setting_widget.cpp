#include "capture/ui/settings/other_setting_widget.h"

#include "capture/base/settings.h"
#include "capture/base/widgets/color_selector.h"
#include "capture/base/ztool.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFontComboBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>

namespace
{

constexpr int kDefaultFontSize = 30;
constexpr int kLowestDpi = 50;
constexpr int kHighestDpi = 7200;
constexpr int kWidestPadding = 1000; // to either side
constexpr int kDefaultBookEdge = 20;
constexpr int kDefaultCutPadding = 10;

QLineEdit *MakeNumberEdit(int lowest, int highest, QWidget *parent)
{
    auto *edit = new QLineEdit(parent);
    edit->setValidator(new QIntValidator(lowest, highest, edit));
    return edit;
}

// A box that offers first to last and takes any number that the validator lets pass.
QComboBox *MakeNumberBox(int first, int last, int lowest, int highest, QWidget *parent)
{
    auto *box = new QComboBox(parent);
    for (int number = first; number <= last; ++number)
        box->addItem(QString::number(number));
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setValidator(new QIntValidator(lowest, highest, box));
    return box;
}

int TakeDpi(const QLineEdit *edit)
{
    return qBound(kLowestDpi, edit->text().toInt(), kHighestDpi);
}

int TakePadding(const QLineEdit *edit, int fallback)
{
    const int padding = edit->text().toInt();
    return qAbs(padding) <= kWidestPadding ? padding : fallback;
}

} // namespace

ZOtherSettingWidget::ZOtherSettingWidget(QJsonObject rules, QWidget *parent)
    : ZBaseSettingWidget(parent)
{
    SetupUI();
    SetRules(rules);
}

ZOtherSettingWidget::~ZOtherSettingWidget() = default;

void ZOtherSettingWidget::SetupUI()
{
    auto *layout = new QGridLayout(this);
    int row = 0;
    for (QGroupBox *group : {MakeWaterMarkGroup(), MakeBarcodeGroup(), MakeDpiGroup(),
                             MakeCutGroup(), MakeOtherGroup()})
        layout->addWidget(group, row++, 0, 1, 3);
    layout->addItem(new QSpacerItem(1, 1, QSizePolicy::Minimum, QSizePolicy::Expanding), row, 0);
}

QGroupBox *ZOtherSettingWidget::MakeWaterMarkGroup()
{
    auto *group = new QGroupBox(tr("Water Mark"), this);
    m_pText = new QLineEdit(group);
    m_pFontFamily = new QFontComboBox(group);
    m_pFontFamily->setEditable(false);
    m_pFontFamily->setToolTip(tr("Font Family"));
    m_pFontSize = MakeNumberBox(30, 130, 10, 999, group);
    m_pFontSize->setMinimumWidth(50);
    m_pFontSize->setToolTip(tr("Font Size"));
    m_pColor = new ColorSelector(group);
    m_pColor->setMinimumWidth(40);
    m_pColor->setToolTip(tr("Font Color"));
    m_pPosition = new QComboBox(group);
    m_pPosition->addItems(
        {tr("top-left"), tr("top-right"), tr("center"), tr("bottom-left"), tr("bottom-right")});
    m_pAngle = MakeNumberBox(0, 360, 0, 360, group);
    m_pAngle->setToolTip(tr("WaterMark Angle"));
    if (g_iUiStyle == 2)
        m_pAngle->setMinimumWidth(50);

    auto *layout = new QGridLayout(group);
    layout->addWidget(new QLabel(tr("Text"), group), 0, 0);
    layout->addWidget(m_pText, 0, 1, 1, 3);
    layout->addWidget(new QLabel(tr("Font"), group), 1, 0);
    layout->addWidget(m_pFontFamily, 1, 1);
    layout->addWidget(m_pFontSize, 1, 2, Qt::AlignRight);
    layout->addWidget(m_pColor, 1, 3);
    layout->addWidget(new QLabel(tr("Position"), group), 2, 0);
    layout->addWidget(m_pPosition, 2, 1);
    layout->addWidget(new QLabel(tr("Angle"), group), 2, 2, Qt::AlignRight);
    layout->addWidget(m_pAngle, 2, 3);
    return group;
}

QGroupBox *ZOtherSettingWidget::MakeBarcodeGroup()
{
    auto *group = new QGroupBox(tr("Barcode"), this);
    m_pSaveBarcode = new QCheckBox(tr("Save Recognize Barcode To File"), group);
    m_pSaveBarcode->setToolTip(tr("Enable/Disable Save Recognize Barcode To File"));
    m_pBarcodeAsFileName = new QCheckBox(tr("Barcode As FileName"), group);
    m_pBarcodeAsFileName->setToolTip(tr("use barcode result as file name"));
    auto *layout = new QHBoxLayout(group);
    layout->addWidget(m_pSaveBarcode);
    layout->addWidget(m_pBarcodeAsFileName);
    return group;
}

QGroupBox *ZOtherSettingWidget::MakeDpiGroup()
{
    auto *group = new QGroupBox("DPI", this);
    m_pXdpi = MakeNumberEdit(kLowestDpi, kHighestDpi, group);
    m_pYdpi = MakeNumberEdit(kLowestDpi, kHighestDpi, group);
    auto *layout = new QGridLayout(group);
    layout->addWidget(new QLabel("X-DPI", group), 0, 0);
    layout->addWidget(m_pXdpi, 0, 1, 1, 9);
    layout->addWidget(new QLabel("    ", group), 0, 10);
    layout->addWidget(new QLabel("Y-DPI", group), 0, 11);
    layout->addWidget(m_pYdpi, 0, 12, 1, 9);
    return group;
}

QGroupBox *ZOtherSettingWidget::MakeCutGroup()
{
    auto *group = new QGroupBox(tr("CutType Detail"), this);
    m_pPageOrder = new QComboBox(group);
    m_pPageOrder->addItems({tr("Left First"), tr("Right First")});
    m_pBookEdge = MakeNumberEdit(-kWidestPadding, kWidestPadding, group);
    m_pBookEdge->setToolTip(tr("Book-Page padding"));
    m_pCutPadding = MakeNumberEdit(-kWidestPadding, kWidestPadding, group);
    m_pCutPadding->setToolTip(
        tr("Enabled when AutoCut type, positive values are trimmed inward and "
           "negative values are trimmed outward."));
    auto *layout = new QGridLayout(group);
    layout->addWidget(new QLabel(tr("Page Order"), group), 0, 0);
    layout->addWidget(m_pPageOrder, 0, 1, 1, 9);
    layout->addWidget(new QLabel("    ", group), 0, 10);
    layout->addWidget(new QLabel(tr("Book Edge"), group), 0, 11);
    layout->addWidget(m_pBookEdge, 0, 12, 1, 9);
    layout->addWidget(new QLabel(tr("AutoCut Padding"), group), 1, 0);
    layout->addWidget(m_pCutPadding, 1, 1, 1, 20);
    group->setVisible(!g_bNoBookFlatten);
    return group;
}

QGroupBox *ZOtherSettingWidget::MakeOtherGroup()
{
    auto *group = new QGroupBox(tr("Other"), this);
    m_pTamperProof = new QCheckBox(tr("Image Tamper Proof"), group);
    auto *layout = new QHBoxLayout(group);
    layout->addWidget(m_pTamperProof);
    group->setVisible(g_bAddImageFileCheckCode);
    return group;
}

void ZOtherSettingWidget::ShowWaterMark(const QJsonObject &section)
{
    const int size = section["WaterMarkFontSize"].toInt();
    m_pText->setText(section["WaterMarkText"].toString());
    m_pFontSize->setEditText(QString::number(size > 0 ? size : kDefaultFontSize));
    m_pPosition->setCurrentIndex(section["WaterMarkPosition"].toInt());
    m_pFontFamily->setCurrentFont(QFont(section["WaterMarkFontFamily"].toString("SongTi")));
    m_strShownFamily = m_pFontFamily->currentText();
    m_pColor->SetColor(section["WaterMarkColor"].toString());
    m_pAngle->setCurrentIndex(section["WaterMarkAngle"].toInt());
}

void ZOtherSettingWidget::SetRules(QJsonObject rules)
{
    if (rules.isEmpty())
        return;
    m_jsRules = rules;
    const QJsonObject data = rules["data"].toObject();
    ShowWaterMark(data["WaterMarkSetting"].toObject());

    const QJsonObject barcode = data["BarcodeSetting"].toObject();
    m_pSaveBarcode->setChecked(barcode["SaveRecognizeBarcode"].toBool());
    m_pBarcodeAsFileName->setChecked(barcode["BarcodeAsFileName"].toBool());

    const QJsonObject dpi = data["dpi"].toObject();
    m_pXdpi->setText(QString::number(dpi["xdpi"].toInt(g_iDpi)));
    m_pYdpi->setText(QString::number(dpi["ydpi"].toInt(g_iDpi)));

    const QJsonObject cut = data["cut_detail"].toObject();
    m_pPageOrder->setCurrentIndex(cut["left_right_order"].toInt() != 0 ? 1 : 0);
    m_pBookEdge->setText(QString::number(cut["page_edge"].toInt(kDefaultBookEdge)));
    m_pCutPadding->setText(QString::number(cut["auto_cut_padding"].toInt(kDefaultCutPadding)));

    if (g_bAddImageFileCheckCode)
        m_pTamperProof->setChecked(
            ZTool::GetIntValue(data["other_detail"].toObject(), "tamper_proof", 0) != 0);
}

QJsonObject ZOtherSettingWidget::TakeWaterMark(QJsonObject section) const
{
    section["WaterMarkText"] = m_pText->text();
    section["WaterMarkFontSize"] = m_pFontSize->currentText().toInt();
    TakeIndex(section, "WaterMarkPosition", m_pPosition);
    // A family that isn't installed here stays stored until the user selects another.
    const QString family = m_pFontFamily->currentText();
    if (family != m_strShownFamily || !section["WaterMarkFontFamily"].isString())
        section["WaterMarkFontFamily"] = family;
    section["WaterMarkColor"] = m_pColor->GetColorString();
    section["WaterMarkAngle"] = m_pAngle->currentText().toInt();
    return section;
}

bool ZOtherSettingWidget::GetRules(QJsonObject &rules)
{
    QJsonObject data = m_jsRules["data"].toObject();
    data["WaterMarkSetting"] = TakeWaterMark(data["WaterMarkSetting"].toObject());

    QJsonObject barcode = data["BarcodeSetting"].toObject();
    barcode["SaveRecognizeBarcode"] = m_pSaveBarcode->isChecked();
    barcode["BarcodeAsFileName"] = m_pBarcodeAsFileName->isChecked();
    data["BarcodeSetting"] = barcode;

    data["dpi"] = QJsonObject{{"xdpi", TakeDpi(m_pXdpi)}, {"ydpi", TakeDpi(m_pYdpi)}};
    data["cut_detail"] =
        QJsonObject{{"left_right_order", m_pPageOrder->currentIndex()},
                    {"page_edge", TakePadding(m_pBookEdge, kDefaultBookEdge)},
                    {"auto_cut_padding", TakePadding(m_pCutPadding, kDefaultCutPadding)}};
    if (g_bAddImageFileCheckCode)
        data["other_detail"] =
            QJsonObject{{"tamper_proof", m_pTamperProof->isChecked() ? "1" : "0"}};

    m_jsRules["data"] = data;
    rules = m_jsRules;
    return true;
}
