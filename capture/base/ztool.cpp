#include "capture/base/ztool.h"

#include <QRandomGenerator>
#include <QTextCodec>
#include <QUuid>
#include <cmath>
#include <limits>

ZTool::ZTool(QObject *parent) : QObject(parent) {}

std::string ZTool::QString2string(const QString &text, const char *codec)
{
    const QTextCodec *known = QTextCodec::codecForName(codec);
    if (!known)
        return text.toStdString();
    return known->fromUnicode(text).constData(); // ends at the first zero
}

QString ZTool::STRINGToQString(const std::string &text)
{
    return QString::fromStdString(text);
}

std::string ZTool::QStringToSTRING(const QString &text)
{
    return text.toStdString();
}

QString ZTool::CreateUUID()
{
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}

QString ZTool::MakePathStringByUUID(const QString &, const QString &, const QString &)
{
    return QString();
}

QByteArray ZTool::GenerateRandomString(int length)
{
    static constexpr char alphabet[] =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
    QByteArray text;
    for (int i = 0; i < length; ++i)
        text += alphabet[QRandomGenerator::global()->bounded(int(sizeof alphabet) - 1)];
    return text;
}

QString ZTool::ms2string(int milliseconds)
{
    if (milliseconds < 1000)
        return QString("%1ms").arg(milliseconds);
    if (milliseconds < 60000)
        return QString("%1s").arg(milliseconds / 1000.0, 0, 'g', 4);
    const int minutes = milliseconds / 60000;
    const int seconds = milliseconds % 60000 / 1000;
    if (seconds == 0)
        return QString("%1min").arg(minutes);
    return QString("%1min %2s").arg(QString::number(minutes), QString::number(seconds));
}

QString ZTool::FileSize2String(quint64 size)
{
    static const char *const units[] = {"B", "KB", "MB", "GB", "TB"};
    double number = static_cast<double>(size);
    size_t unit = 0;
    while (number >= 1024 && unit + 1 < std::size(units)) {
        number /= 1024;
        ++unit;
    }
    return QString::number(number, 'f', 2) + units[unit];
}

int ZTool::CompareVersion(const QString &first, const QString &second, const QString &separator)
{
    if (first.isEmpty() || second.isEmpty() || separator.isEmpty())
        return -10;
    const QStringList a = first.split(separator);
    const QStringList b = second.split(separator);
    for (int i = 0; i < qMax(a.size(), b.size()); ++i) {
        const int partA = i < a.size() ? a[i].toInt() : -1;
        const int partB = i < b.size() ? b[i].toInt() : -1;
        if (partA != partB)
            return partA > partB ? 1 : -1;
    }
    return 0;
}

int ZTool::CorrectIntValue(int value, int minimum, int maximum, int defaultValue)
{
    return value < minimum || value > maximum ? defaultValue : value;
}

int ZTool::ConvertUnitNumber(const QString &text, int base, int defaultValue)
{
    if (text.isEmpty() || base <= 0)
        return defaultValue;
    const bool percent = text.contains('%');
    bool isNumber = false;
    const double number = QString(text).remove(percent ? "%" : "px").toDouble(&isNumber);
    const double result = std::trunc(percent ? number * base / 100 : number + 0.5);
    // Written so that "nan" fails too.
    const bool fits = std::fabs(result) <= std::numeric_limits<int>::max();
    return isNumber && fits ? static_cast<int>(result) : defaultValue;
}

float ZTool::px2pt(int pixels, int dpi)
{
    return static_cast<float>(pixels) / static_cast<float>(dpi) * 72;
}

QRect ZTool::CenterRect(const QRect &area, const QSize &size)
{
    if (area.isEmpty() || size.isEmpty())
        return QRect(area.topLeft(), QSize(0, 0));
    QSize fitted = size;
    if (size.width() > area.width() || size.height() > area.height()) {
        const qint64 w = size.width(), h = size.height();
        const qint64 widthAtFullHeight = w * area.height() / h;
        fitted = widthAtFullHeight <= area.width() ? QSize(int(widthAtFullHeight), area.height())
                                                   : QSize(area.width(), int(h * area.width() / w));
    }
    return QRect(area.left() + (area.width() - fitted.width()) / 2,
                 area.top() + (area.height() - fitted.height()) / 2, fitted.width(),
                 fitted.height());
}

QRect ZTool::ReduceRect(const QRect &rectangle, int margin)
{
    if (rectangle.bottom() < rectangle.top() || rectangle.right() < rectangle.left())
        return QRect();
    return rectangle.adjusted(margin, margin, -margin, -margin);
}
