#include "capture/pipeline/merge_pictures.h"

#include "capture/base/log.h"
#include "capture/base/rules/merge_order.h"
#include "capture/imaging/files/file_io.h"
#include "capture/pipeline/picture_files.h"

#include <QFileInfo>
#include <QTextCodec>
#include <algorithm>
#include <cmath>

namespace
{

const cv::Scalar kWhite(255, 255, 255);

// Old archives may hold names in the Chinese code page.
cv::Mat ReadSource(const QString &path)
{
    const cv::Mat picture = ReadColorPicture(path);
    const QTextCodec *chinese = QTextCodec::codecForName("gbk");
    if (!picture.empty() || !chinese)
        return picture;
    return CFileIO().ReadImage(chinese->fromUnicode(path).constData());
}

bool ReadSources(const QString &firstPath, const QString &secondPath, cv::Mat &first,
                 cv::Mat &second)
{
    first = ReadSource(firstPath);
    second = ReadSource(secondPath);
    if (!first.empty() && !second.empty())
        return true;

    const auto flag = [](bool value) { return QString::number(value); };
    LogError(
        QString("empty(mat1):%1, empty(mat2):%2").arg(flag(first.empty()), flag(second.empty())));
    LogError(QString("image1(exist:%1):%2, image2(exist:%3):%4")
                 .arg(flag(QFileInfo::exists(firstPath)), firstPath,
                      flag(QFileInfo::exists(secondPath)), secondPath));
    return false;
}

void Place(const cv::Mat &picture, cv::Mat &canvas, int x, int y)
{
    picture.copyTo(canvas(cv::Rect(x, y, picture.cols, picture.rows)));
}

// Can the two go onto one A4 page as the sides of one card?
bool AreCardSides(const cv::Mat &first, const cv::Mat &second)
{
    const QSize one(first.cols, first.rows), other(second.cols, second.rows);
    if (!HasCardShape(one)) {
        LogWarning(
            "The image is not the size of a standard card and cannot be fixed to a standard A4 "
            "paper");
        return false;
    }
    if (!AreOfLikeSize(one, other)) {
        LogWarning(QString::asprintf("size1:(%d,%d), size2(%d,%d) is not match", one.width(),
                                     one.height(), other.width(), other.height()));
        return false;
    }
    return true;
}

} // namespace

bool MergeTwoPictures(const QStringList &sources, const QString &output, const PairLayout &layout,
                      const WriteOptions &options)
{
    cv::Mat one, other, merged;
    const bool isAbove = layout.kind == MERGE_TOP_BOTTOM;
    if ((!isAbove && layout.kind != MERGE_LEFT_RIGHT) || sources.size() != 2 ||
        !ReadSources(sources[0], sources[1], one, other))
        return false;
    if (!(isAbove ? PutAbove : PutBeside)(one, other, merged, layout.margin))
        return false;
    cv::Mat page;
    if (layout.asA4 && AreCardSides(one, other) && PutOnA4(merged, page, layout.margin))
        merged = page;
    return WritePicture(merged, output, options);
}

bool PutAbove(const cv::Mat &top, const cv::Mat &bottom, cv::Mat &result, int margin)
{
    if (top.empty() || bottom.empty())
        return false;
    margin = std::max(margin, 0);
    cv::Mat canvas(top.rows + margin + bottom.rows, std::max(top.cols, bottom.cols), CV_8UC3,
                   kWhite);
    Place(top, canvas, 0, 0);
    Place(bottom, canvas, 0, top.rows + margin);
    result = canvas;
    return true;
}

bool PutBeside(const cv::Mat &left, const cv::Mat &right, cv::Mat &result, int margin)
{
    if (left.empty() || right.empty())
        return false;
    margin = std::max(margin, 0);
    cv::Mat canvas(std::max(left.rows, right.rows), left.cols + margin + right.cols, CV_8UC3,
                   kWhite);
    Place(left, canvas, 0, 0);
    Place(right, canvas, left.cols + margin, 0);
    result = canvas;
    return true;
}

// The cards keep their pixels, and the page has the size that A4 has beside a real card: cards
// measure 85.6 x 54 mm, the page 210 x 297 mm.
bool PutOnA4(const cv::Mat &merged, cv::Mat &page, int margin)
{
    if (merged.empty())
        return false;
    int width, height;
    if (merged.cols < merged.rows) {
        width = merged.cols * 2100 / 856;
        height = (merged.rows - margin) * 297 / 108;
    } else {
        width = (merged.cols - margin) * 2100 / 1712;
        height = merged.rows * 297 / 54;
    }
    // A wide margin between the cards needs a larger page, in the same proportions.
    const double growth = std::max({1.0, static_cast<double>(merged.cols) / std::max(width, 1),
                                    static_cast<double>(merged.rows) / std::max(height, 1)});
    width = std::max(merged.cols, static_cast<int>(width * growth));
    height = std::max(merged.rows, static_cast<int>(height * growth));

    page = cv::Mat(height, width, CV_8UC3, kWhite);
    Place(merged, page, (width - merged.cols) / 2, (height - merged.rows) / 2);
    return true;
}

bool HasCardShape(QSize size)
{
    if (size.width() <= 0 || size.height() <= 0)
        return false;
    const float ratio = static_cast<float>(size.width()) / static_cast<float>(size.height());
    return std::abs(ratio - 1.5852f) < 0.32;
}

bool AreOfLikeSize(QSize first, QSize second)
{
    if (first.width() <= 0 || first.height() <= 0 || second.width() <= 0 || second.height() <= 0)
        return false;
    const auto isLike = [](int a, int b) {
        return std::abs(static_cast<float>(a) / static_cast<float>(b) - 1) <= 0.4f;
    };
    return isLike(first.width(), second.width()) && isLike(first.height(), second.height());
}
