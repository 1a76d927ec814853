#include "capture/base/style.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/widgets/base_dialog.h"
#include "capture/base/ztool.h"

#include <QApplication>
#include <QBuffer>
#include <QFile>
#include <QFontDatabase>
#include <QImage>
#include <QStyle>

namespace
{

constexpr int kFontSize = 12; // pixels
constexpr QSize kTitleIconSize{20, 20};
constexpr int kBottomSide = 2;

const char kFallbackIcon[] = ":/image/Vidorra.ico";

// What the common style sheet calls @name, in each skin.
struct SkinValue
{
    const char *name;
    const char *values[3]; // Bright, Dark, Third
};
const SkinValue kSkinValues[] = {
    {"groupBorder", {"rgb(220,220,220)", "rgb(68,68,76)", "rgb(255,255,255)"}},
    {"text", {"rgb(31,31,31)", "rgb(217,217,217)", "rgb(31,31,31)"}},
    {"hover", {"rgb(204,232,255)", "rgb(42,108,250)", "rgb(204,232,255)"}},
    {"hoverText", {"rgb(31,31,31)", "rgb(245,245,245)", "rgb(31,31,31)"}},
    {"hoverBorder", {"1px solid rgb(181,221,255)", "none", "1px solid rgb(181,221,255)"}},
    {"editBorder", {"rgb(220,220,220)", "rgb(69,71,76)", "rgb(220,220,220)"}},
    {"edit", {"rgb(255,255,255)", "rgb(31,34,39)", "rgb(255,255,255)"}},
    {"button", {"none", "rgb(63,68,74)", "rgb(245,245,255)"}},
    {"buttonBorder", {"rgb(220,220,220)", "rgb(69,71,76)", "rgb(220,220,220)"}},
    {"comboBorder", {"rgb(220,220,220)", "rgb(69,70,78)", "rgb(220,220,220)"}},
    {"checks", {"Bright", "Dark", "Bright"}},
    {"disabledCheck", {"rgb(204,204,204)", "rgb(46,49,56)", "rgb(204,204,204)"}},
    {"disabledCheckSize", {"14px", "16px", "14px"}},
    {"disabledCheckBorder",
     {"2px solid rgb(168,168,168); border-radius: 3px", "1px solid rgb(69,71,76)",
      "2px solid rgb(168,168,168); border-radius: 3px"}},
    {"disabledBorder",
     {"1px solid rgb(218,218,218)", "1px solid rgb(69,71,76)", "1px solid rgb(218,218,218)"}},
    {"disabled", {"rgb(230,230,230)", "rgb(46,49,56)", "rgb(230,230,230)"}},
    {"disabledText", {"rgb(108,108,108)", "rgb(69,71,76)", "rgb(108,108,108)"}},
    {"disabledOption", {"rgb(108,108,108)", "rgb(135,139,148)", "rgb(108,108,108)"}},
};

const char *const kSkinNames[] = {"Bright", "Dark", "Third"};

bool IsSkin(int style)
{
    return style >= 1 && style <= 3;
}

QString ReadSheet(const QString &name)
{
    QFile file(QString(":/style/%1.qss").arg(name));
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// Longest names first, so that @hover doesn't eat the beginning of @hoverText.
QString FillIn(QString sheet, int style)
{
    QList<SkinValue> values(std::begin(kSkinValues), std::end(kSkinValues));
    std::sort(values.begin(), values.end(), [](const SkinValue &one, const SkinValue &other) {
        return qstrlen(one.name) > qstrlen(other.name);
    });
    for (const SkinValue &value : values)
        sheet.replace(QString("@") + value.name, value.values[style - 1]);
    return sheet;
}

QString SkinSheet(int style)
{
    if (!IsSkin(style))
        return QString();
    const QString skin = kSkinNames[style - 1];
    QString sheet = FillIn(ReadSheet("application"), style) + ReadSheet(skin);
    sheet += ReadSheet("file_dialog");
    if (style == 2)
        sheet += ReadSheet("file_dialog_Dark");
    return sheet;
}

} // namespace

void SetQss(QApplication &application)
{
    // The sheets are made for a light base; a dark desktop would shine through where they leave the
    // background alone.
    application.setStyle("Fusion");
    QPalette palette = application.style()->standardPalette();
    palette.setColor(QPalette::Highlight, QColor(42, 108, 250));
    application.setPalette(palette);
    application.setStyleSheet(SkinSheet(g_iUiStyle));

    const int id = QFontDatabase::addApplicationFont(":/font/wqy-microhei.ttc");
    const QStringList families = QFontDatabase::applicationFontFamilies(id);
    QFont font(families.isEmpty() ? QString("Times New Roman") : families.first());
    font.setPixelSize(kFontSize);
    application.setFont(font);
}

void SetTitleBarStyle(ZBaseDialog *dialog, int style)
{
    if (!dialog || !IsSkin(style))
        return;
    if (style == 2)
        dialog->setPalette(QPalette(QColor(40, 43, 50)));
    dialog->SetTitleBorder(kBottomSide, 1, style == 2 ? QColor(68, 68, 76) : QColor(220, 220, 220));
}

void SetTitleBarIconByBrand(ZBaseDialog *dialog, int deviceBrand, bool noBrandInfo)
{
    if (dialog)
        dialog->SetTitleIcon(GetTitleIconFile(deviceBrand, noBrandInfo), kTitleIconSize);
}

QString GetTitleIconByDataFile()
{
    if (g_strIconPath.empty() && g_strIconBase64.empty())
        return QString();
    const QString named = QString::fromStdString(g_strIconPath);
    if (QFile::exists(named))
        return named;

    const QString path =
        QString("%1/VidorraV4_%2.png").arg(AppTempDir(), QString::number(g_iDeviceBrand));
    if (!QFile::exists(path)) {
        const QByteArray data = QByteArray::fromBase64(QByteArray::fromStdString(g_strIconBase64));
        QBuffer png;
        if (QImage::fromData(data).save(&png, "PNG") && ZTool::WriteFile(path, png.data()))
            g_strIconPath = path.toStdString();
    }
    return path;
}

QString GetTitleIconFile(int deviceBrand, bool noBrandInfo)
{
    const QString own = GetTitleIconByDataFile();
    if (QFile::exists(own))
        return own;

    QString icon = kFallbackIcon;
    if (deviceBrand == 42201 || deviceBrand == 42202)
        icon = ":/image/tirabel_book.png";
    else if (!noBrandInfo && deviceBrand >= 40000 && deviceBrand <= 40998)
        icon = ":/image/Quorin.ico";
    return QFile::exists(icon) ? icon : kFallbackIcon;
}

void DressDialog(ZBaseDialog *dialog, QLayout *content)
{
    if (!dialog)
        return;
    dialog->UseDiyTitleBar(content);
    SetTitleBarIconByBrand(dialog, g_iDeviceBrand, g_bNoBrandInfo);
    SetTitleBarStyle(dialog, dialog->GetUiStyle());
}

QString SkinPicture(const QString &name)
{
    return QString(":/image/%1/%2.png").arg(g_szUiName, name);
}

QString PictureButtonQss(const QString &objectName, const QString &picture,
                         const QString &pressedEnding, const QString &hoverEnding)
{
    return QString("QToolButton#%1{border-image: url(%2); background: transparent;} "
                   "QToolButton#%1:hover{border-image: url(%3);} "
                   "QToolButton#%1:pressed{border-image: url(%4);}")
        .arg(objectName, SkinPicture(picture), SkinPicture(picture + hoverEnding),
             SkinPicture(picture + pressedEnding));
}
