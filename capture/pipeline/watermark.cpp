// Texts stamped onto pictures.

#include "capture/pipeline/watermark.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/picture_conversion.h"

#include <QFontMetrics>
#include <QPainter>

namespace
{

enum Position
{
    TOP_LEFT = 0,
    TOP_RIGHT = 1,
    CENTER = 2,
    BOTTOM_LEFT = 3,
    BOTTOM_RIGHT = 4
};

constexpr double kMostOfPicture = 0.95; // that the text may take, in width and in height

QSize TextSize(const QFont &font, const QString &text)
{
    const QStringList lines = QString(text).replace("\r\n", "\n").split('\n');
    const QFontMetrics metrics(font);
    int widest = 0;
    for (const QString &line : lines)
        widest = std::max(widest, metrics.horizontalAdvance(line));
    const int fontSize = font.pixelSize() >= 1 ? font.pixelSize() : font.pointSize();
    return {widest, lines.size() * (fontSize / 4 + metrics.height())};
}

// Small pictures, such as those of cards, have no room for a text that suits a page.
QFont FittingFont(const WatermarkText &mark, int width, int height)
{
    const QSizeF size = TextSize(mark.font, mark.text).expandedTo({1, 1});
    const QSizeF turned = QTransform().rotate(mark.angle).mapRect(QRectF({}, size)).size();
    const double share =
        kMostOfPicture * std::min({width / size.width(), height / size.height(),
                                   width / turned.width(), height / turned.height()});
    QFont font = mark.font;
    if (share < 1 && font.pixelSize() >= 1)
        font.setPixelSize(std::max(1, int(font.pixelSize() * share)));
    else if (share < 1)
        font.setPointSize(std::max(1, int(font.pointSize() * share)));
    return font;
}

// Turns the painter around the middle of the text's place.
QTransform TurnAround(const QRect &place, int angle)
{
    const int x = (place.left() + place.right()) / 2;
    const int y = (place.top() + place.bottom()) / 2;
    return QTransform().translate(x, y).rotate(angle).translate(-x, -y);
}

// How far to move what reaches over one of the picture's edges, as turned texts in a corner do.
int WayBack(int begin, int end, int length)
{
    return std::max(0, -begin) - std::max(0, end - length);
}

QRect PlaceOf(const WatermarkText &mark, int width, int height)
{
    const bool known = mark.position >= TOP_LEFT && mark.position <= BOTTOM_RIGHT;
    const QRect place = CSingleImageProThread::GetRectByPos(width, height, mark.font, mark.text,
                                                            known ? mark.position : CENTER);
    const QRect turned = TurnAround(place, mark.angle).mapRect(place);
    return place.translated(WayBack(turned.left(), turned.left() + turned.width(), width),
                            WayBack(turned.top(), turned.top() + turned.height(), height));
}

// The part of the picture that the area shows, transparent but for the text.
QImage DrawText(const WatermarkText &mark, const QRect &place, const QRect &area)
{
    // On other transparent pictures the toolkit darkens small letters.
    QImage overlay(area.size(), QImage::Format_ARGB32_Premultiplied);
    overlay.fill(0);
    QPainter painter(&overlay);
    painter.setFont(mark.font);
    painter.setPen(mark.color);
    painter.setTransform(TurnAround(place, mark.angle) *
                         QTransform::fromTranslate(-area.x(), -area.y()));
    painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter, mark.text);
    painter.end();
    return overlay.convertToFormat(QImage::Format_ARGB32);
}

// picture * (1 - alpha) + overlay * alpha, each product rounded. A gray picture takes the blue.
void Blend(cv::Mat &picture, const cv::Mat &overlay)
{
    const auto share = [](int value, int part) { return (value * part + 127) / 255; };
    const int channels = picture.channels();
    for (int y = 0; y < picture.rows; ++y) {
        uchar *pixel = picture.ptr(y);
        const uchar *mark = overlay.ptr(y);
        for (int x = 0; x < picture.cols; ++x, pixel += channels, mark += 4) {
            const int alpha = mark[3];
            for (int i = 0; alpha > 0 && i < channels; ++i)
                pixel[i] =
                    cv::saturate_cast<uchar>(share(pixel[i], 255 - alpha) + share(mark[i], alpha));
        }
    }
}

// Without gray a pale mark would be lost, and a darker one would hide what is written below it: it
// becomes as many black dots as it is dark.
void StampDots(cv::Mat &page, const cv::Mat &overlay)
{
    constexpr uchar kLimits[4][4] = {
        {8, 136, 40, 168}, {200, 72, 232, 104}, {56, 184, 24, 152}, {248, 120, 216, 88}};
    for (int y = 0; y < page.rows; ++y) {
        const auto *mark = overlay.ptr<cv::Vec4b>(y);
        for (int x = 0; x < page.cols; ++x)
            if ((255 - mark[x][0]) * mark[x][3] / 255 > kLimits[y % 4][x % 4])
                page.at<uchar>(y, x) = 0;
    }
}

// On a page without colours every ink is as dark as its darkest part, so that none vanishes.
QColor WithoutColor(const QColor &ink)
{
    const int gray = std::min({ink.red(), ink.green(), ink.blue()});
    return QColor(gray, gray, gray, ink.alpha());
}

} // namespace

void DrawWatermark(cv::Mat &picture, WatermarkText mark)
{
    const bool isGray = picture.channels() == 1;
    if (isGray)
        mark.color = WithoutColor(mark.color);
    mark.font = FittingFont(mark, picture.cols, picture.rows);
    const QRect place = PlaceOf(mark, picture.cols, picture.rows);
    const QRect inked = TurnAround(place, mark.angle).mapRect(place).adjusted(-2, -2, 2, 2);
    const QRect area = inked & QRect(0, 0, picture.cols, picture.rows);
    if (area.isEmpty())
        return;
    QImage text = DrawText(mark, place, area);
    cv::Mat part = picture(cv::Rect(area.x(), area.y(), area.width(), area.height()));
    (isGray && mark.asDots ? StampDots : Blend)(part, PixelsOf(text, CV_8UC4));
}

QImage CSingleImageProThread::GetWaterImage(QString text, int width, int height, QFont font,
                                            QColor color, int position, int angle)
{
    WatermarkText mark{text, font, color, position, angle};
    mark.font = FittingFont(mark, width, height);
    return DrawText(mark, PlaceOf(mark, width, height), QRect(0, 0, width, height));
}

QRect CSingleImageProThread::GetRectByPos(int width, int height, QFont font, QString text,
                                          int position)
{
    const QSize whole = TextSize(font, text);
    const int textWidth = std::min(whole.width(), static_cast<int>(width * kMostOfPicture));
    const int textHeight = std::min(whole.height(), static_cast<int>(height * kMostOfPicture));

    const int marginX = width / 30, marginY = height / 30;
    const int right = width - textWidth - marginX;
    int x = 0, bottom = 0;
    switch (position) {
    case TOP_LEFT:
        x = marginX, bottom = marginY + textHeight;
        break;
    case TOP_RIGHT:
        x = right, bottom = marginY + textHeight;
        break;
    case CENTER:
        x = (width - textWidth) / 2, bottom = (height + textHeight) / 2;
        break;
    case BOTTOM_LEFT:
        x = marginX, bottom = height - marginY;
        break;
    case BOTTOM_RIGHT:
        x = right, bottom = height - marginY;
        break;
    }
    return QRect(x, bottom - textHeight, textWidth, textHeight);
}

QPoint CSingleImageProThread::GetPointByPos(int width, int height, QFont font, QString text,
                                            int position)
{
    const QFontMetrics metrics(font);
    const int textWidth = metrics.horizontalAdvance(text), textHeight = metrics.height();
    const int marginX = width / 15, marginY = height / 15;
    switch (position) {
    case TOP_LEFT:
        return {marginX, marginY + textHeight};
    case TOP_RIGHT:
        return {width - textWidth - marginX, marginY + textHeight};
    case CENTER:
        return {(width - textWidth) / 2, (height + textHeight) / 2};
    case BOTTOM_LEFT:
        return {marginX, height - marginY};
    case BOTTOM_RIGHT:
        return {width - textWidth - marginX, height - marginY};
    default:
        return {0, 0};
    }
}

void CSingleImageProThread::cvAdd4cMat(cv::Mat &picture, cv::Mat &overlay)
{
    if (overlay.channels() != 4 || overlay.size() != picture.size())
        return;
    Blend(picture, overlay);
}
