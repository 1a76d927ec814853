// The operations of the main road on a photograph of 8 megapixels, each beside the bare library
// calls that it can't do without. One thread, so that the figures can be compared.

#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/cleaning/image_process.h"
#include "capture/imaging/files/jpeg_codec.h"
#include "capture/imaging/pages/page_search.h"
#include "testkit/pages/photograph.h"
#include "testkit/pages/print.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <benchmark/benchmark.h>

#include <cstdlib>

namespace
{

const cv::Mat &Photograph()
{
    static const cv::Mat picture = [] {
        testkit::View view;
        view.turn = 93;
        view.tilt = 4;
        view.shadow = 0.3;
        view.filling = 0.95;
        return testkit::TakePhotograph(testkit::PrintPage({}).picture, view).picture;
    }();
    cv::setNumThreads(1);
    return picture;
}

const std::vector<uchar> &Jpeg()
{
    static const std::vector<uchar> stream = [] {
        std::vector<uchar> encoded;
        cv::imencode(".jpg", Photograph(), encoded, {cv::IMWRITE_JPEG_QUALITY, 90});
        return encoded;
    }();
    return stream;
}

cv::RotatedRect Page()
{
    cv::RotatedRect page;
    CCutPage().GetCutRect(Photograph(), page, 8.0, 9, 3, 0.2f, 0.005f);
    return page;
}

template <typename Operation>
void Repeat(benchmark::State &state, Operation operation)
{
    operation(); // the first one draws the photograph and reads the trained maps
    for (auto _ : state)
        benchmark::DoNotOptimize(operation());
}

void DecodeJpeg(benchmark::State &state)
{
    Repeat(state, [] { return CSaveImageAsJPG().DecodeImage(Jpeg().data(), Jpeg().size()); });
}

void DecodeJpegBare(benchmark::State &state)
{
    Repeat(state, [] { return cv::imdecode(Jpeg(), cv::IMREAD_COLOR); });
}

unsigned long SizeAsJpeg(const cv::Mat &picture)
{
    unsigned char *buffer = nullptr;
    unsigned long size = 0;
    CSaveImageAsJPG().SaveImage(&buffer, &size, picture, 200, 200, 90);
    free(buffer);
    return size;
}

void EncodeJpeg(benchmark::State &state)
{
    Repeat(state, [] { return SizeAsJpeg(Photograph()); });
}

void EncodeJpegBare(benchmark::State &state)
{
    Repeat(state, [] {
        std::vector<uchar> encoded;
        cv::imencode(".jpg", Photograph(), encoded, {cv::IMWRITE_JPEG_QUALITY, 90});
        return encoded.size();
    });
}

void FindPage(benchmark::State &state)
{
    Repeat(state, Page);
}

void FindPageBare(benchmark::State &state)
{
    Repeat(state, [] {
        cv::Mat small, gray, slope;
        cv::resize(Photograph(), small, {}, 0.2, 0.2);
        std::vector<cv::Mat> channels;
        cv::split(small, channels);
        for (cv::Mat &channel : channels) {
            cv::medianBlur(channel, channel, 9);
            cv::Sobel(channel, slope, CV_32F, 1, 0);
            cv::Sobel(channel, slope, CV_32F, 0, 1);
        }
        return slope;
    });
}

void CutPage(benchmark::State &state)
{
    Repeat(state, [page = Page()] { return CCutPage().GetSubImage(Photograph(), page); });
}

void CutPageBare(benchmark::State &state)
{
    Repeat(state, [page = Page()] {
        cv::Mat cut;
        cv::warpAffine(Photograph(), cut, cv::getRotationMatrix2D(page.center, 3, 1),
                       cv::Size(page.size));
        return cut;
    });
}

void Binarize(benchmark::State &state)
{
    Repeat(state, [] { return CBinarization().AdaptiveThreshold(Photograph(), 121, 10, 0.35); });
}

void BinarizeBare(benchmark::State &state)
{
    Repeat(state, [] {
        cv::Mat gray, smooth, brightest, darkest;
        const cv::Mat element = cv::getStructuringElement(cv::MORPH_RECT, {10, 10});
        cv::cvtColor(Photograph(), gray, cv::COLOR_BGR2GRAY);
        cv::GaussianBlur(gray, smooth, {5, 5}, 0);
        cv::dilate(smooth, brightest, element);
        cv::erode(smooth, darkest, element);
        return cv::threshold(brightest - darkest, darkest, 0, 255, cv::THRESH_OTSU);
    });
}

void RemoveSpecks(benchmark::State &state)
{
    const cv::Mat page = CBinarization().AdaptiveThreshold(Photograph(), 121, 10, 0.35);
    Repeat(state, [&page] {
        cv::Mat copy = page.clone();
        return CBinarization().RemoveNoise(copy, 5);
    });
}

void RemoveSpecksBare(benchmark::State &state)
{
    const cv::Mat ink = ~CBinarization().AdaptiveThreshold(Photograph(), 121, 10, 0.35);
    Repeat(state, [&ink] {
        cv::Mat labels, statistics, centres;
        return cv::connectedComponentsWithStats(ink, labels, statistics, centres, 8);
    });
}

void RemoveShadow(benchmark::State &state)
{
    Repeat(state, [] {
        cv::Mat source = Photograph(), result;
        CImageProcess().GrayStretchEx(source, result, 200, 255, 90, ePageDocument);
        return result;
    });
}

void RemoveShadowBare(benchmark::State &state)
{
    Repeat(state, [] {
        cv::Mat hsv, result;
        cv::cvtColor(Photograph(), hsv, cv::COLOR_BGR2HSV);
        cv::cvtColor(hsv, result, cv::COLOR_HSV2BGR);
        return result;
    });
}

void CleanBlackEdges(benchmark::State &state)
{
    Repeat(state, [] {
        cv::Mat page = Photograph().clone();
        return CCutPage().PadBlackEdgeRegion(page, false, 0.02f, 21, ePageDocument);
    });
}

// As the button for white paper does it.
void CaptureOnePage(benchmark::State &state)
{
    Repeat(state, [] {
        cv::Mat page, result;
        PageSearch::CutStraight(CSaveImageAsJPG().DecodeImage(Jpeg().data(), Jpeg().size()), page,
                                0);
        CImageProcess().GrayStretchEx(page, result, 200, 255, 90, ePageDocument);
        CCutPage().PadBlackEdgeRegion(result, true, 0.01f, 21, ePageDocument);
        return SizeAsJpeg(result);
    });
}

void CaptureOnePageBare(benchmark::State &state)
{
    Repeat(state,
           [] { return SizeAsJpeg(CSaveImageAsJPG().DecodeImage(Jpeg().data(), Jpeg().size())); });
}

} // namespace

#define MEASURE(operation) BENCHMARK(operation)->Unit(benchmark::kMillisecond)->MinTime(0.3)
MEASURE(DecodeJpeg);
MEASURE(DecodeJpegBare);
MEASURE(EncodeJpeg);
MEASURE(EncodeJpegBare);
MEASURE(FindPage);
MEASURE(FindPageBare);
MEASURE(CutPage);
MEASURE(CutPageBare);
MEASURE(Binarize);
MEASURE(BinarizeBare);
MEASURE(RemoveSpecks);
MEASURE(RemoveSpecksBare);
MEASURE(RemoveShadow);
MEASURE(RemoveShadowBare);
MEASURE(CleanBlackEdges);
MEASURE(CaptureOnePage);
MEASURE(CaptureOnePageBare);
