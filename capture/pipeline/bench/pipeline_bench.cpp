// What the pipeline adds to the library calls that it can't do without.

#include "capture/pipeline/capture_order.h"
#include "capture/pipeline/image_task_manager.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/ofd/ofd_document.h"
#include "capture/pipeline/picture_files.h"
#include "capture/pipeline/watermark.h"
#include "testkit/temporary_folder.h"

#include <QGuiApplication>
#include <QJsonArray>
#include <benchmark/benchmark.h>
#include <fstream>
#include <opencv2/imgproc.hpp>

namespace
{

constexpr int kPages = 100;

// 13 megapixels that compress like a photographed page.
const cv::Mat &Frame()
{
    static const cv::Mat frame = [] {
        cv::Mat small(312, 416, CV_8UC3), large;
        cv::theRNG().state = 1;
        cv::randu(small, 100, 255);
        cv::resize(small, large, {4160, 3120}, 0, 0, cv::INTER_CUBIC);
        return large;
    }();
    return frame;
}

QJsonObject Rules(const TemporaryFolder &folder)
{
    CaptureOrder order({});
    order.rule.folder = QString::fromStdString(folder.Path());
    order.press.tileGroup = 2;
    order.press.size = {0, 4160, 3120};
    return order.ToJson();
}

std::vector<std::string> WritePages(const TemporaryFolder &folder)
{
    const QByteArray jpeg = EncodeJpeg(Frame(), 300, 300, 90);
    std::vector<std::string> pages;
    for (int i = 0; i < kPages; ++i) {
        pages.push_back(folder / ("page" + std::to_string(i) + ".jpg"));
        std::ofstream(pages.back()).write(jpeg.constData(), jpeg.size());
    }
    return pages;
}

void BareEncode(benchmark::State &state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(EncodeJpeg(Frame(), 300, 300, 90));
}
BENCHMARK(BareEncode)->Unit(benchmark::kMillisecond);

void CaptureUncut(benchmark::State &state)
{
    TemporaryFolder folder;
    CSingleImageProThread worker;
    worker.SetTaskData(Rules(folder));
    worker.SetScaleSize(165, 185);
    for (auto _ : state) {
        worker.SetSrcImage(Frame());
        worker.run();
    }
}
BENCHMARK(CaptureUncut)->Unit(benchmark::kMillisecond);

void Captures(benchmark::State &state)
{
    for (auto _ : state) {
        TemporaryFolder folder;
        CImageProThreadManager manager;
        manager.SetThreadCount(static_cast<int>(state.range(0)));
        manager.start();
        for (int i = 0; i < 32; ++i)
            manager.AddOneTask(Frame(), Rules(folder), 165, 185);
    }
}
BENCHMARK(Captures)
    ->ArgName("workers")
    ->Arg(1)
    ->Arg(4)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void Watermark(benchmark::State &state)
{
    cv::Mat picture = Frame().clone();
    const WatermarkText mark{"For identity checks only\n2026", QFont("Noto Sans CJK SC", 200),
                             QColor(255, 0, 0, 128), 2, -30};
    for (auto _ : state)
        DrawWatermark(picture, mark);
}
BENCHMARK(Watermark)->Unit(benchmark::kMillisecond);

void CopyPages(benchmark::State &state)
{
    TemporaryFolder folder;
    WritePages(folder);
    const std::string copy = "cp " + (folder / "page*.jpg") + " " + (folder / "copy");
    for (auto _ : state) {
        std::filesystem::create_directory(folder / "copy");
        if (system(copy.c_str()) != 0)
            state.SkipWithError("cp");
        std::filesystem::remove_all(folder / "copy");
    }
}
BENCHMARK(CopyPages)->Unit(benchmark::kMillisecond)->UseRealTime();

void ZipPages(benchmark::State &state)
{
    TemporaryFolder folder;
    WritePages(folder);
    const std::string zip = "cd " + folder.Path() + " && rm -f x.zip && zip -qr x.zip .";
    for (auto _ : state)
        if (system(zip.c_str()) != 0)
            state.SkipWithError("zip");
}
BENCHMARK(ZipPages)->Unit(benchmark::kMillisecond)->UseRealTime();

void MakeDocument(benchmark::State &state, const char *name)
{
    TemporaryFolder folder;
    ZHPdf maker;
    for (const std::string &page : WritePages(folder))
        maker.MakeMultiPageFile(page.c_str(), kPages, ZHPdf::ADD);
    for (auto _ : state)
        if (maker.MakeMultiPageFile((folder / name).c_str(), 0, ZHPdf::MAKE) != ZHPdf::DONE)
            state.SkipWithError("not made");
}
BENCHMARK_CAPTURE(MakeDocument, pdf, "x.pdf")->Unit(benchmark::kMillisecond)->UseRealTime();

void MakeOfd(benchmark::State &state)
{
    TemporaryFolder folder;
    const std::vector<std::string> pages = WritePages(folder);
    for (auto _ : state) {
        OFDDocument document;
        for (const std::string &page : pages)
            document.AddPage(QString::fromStdString(page));
        if (!document.Save(QString::fromStdString(folder / "x.ofd")))
            state.SkipWithError("not made");
    }
}
BENCHMARK(MakeOfd)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
