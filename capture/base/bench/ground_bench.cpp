#include "capture/base/app_log.h"
#include "capture/base/ztool.h"
#include "testkit/temporary_folder.h"

#include <QCryptographicHash>
#include <benchmark/benchmark.h>

// Lines a second, with as many threads as log during a capture.
static void LogLines(benchmark::State &state)
{
    static const TemporaryFolder folder;
    if (state.thread_index() == 0) {
        setenv("TMPDIR", folder.Path().c_str(), 1);
        v4InitLog();
    }
    for (auto _ : state)
        v4Log("saved a picture under its new name", "LogLines", 1);
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(LogLines)->Threads(1)->Threads(8)->UseRealTime();

constexpr int kPictureSize = 40 << 20;

// What marking can't do without: one digest of the picture's bytes.
static void DigestAlone(benchmark::State &state)
{
    const QByteArray picture(kPictureSize, 'p');
    for (auto _ : state)
        benchmark::DoNotOptimize(QCryptographicHash::hash(picture, QCryptographicHash::Md5));
}
BENCHMARK(DigestAlone)->Unit(benchmark::kMillisecond);

static void MarkPicture(benchmark::State &state)
{
    const TemporaryFolder folder;
    const QString path = QString::fromStdString(folder / "page.bmp");
    ZTool::WriteFile(path, QByteArray(kPictureSize, 'p'));
    for (auto _ : state)
        if (!ZTool::MakeFileTamperProof(path))
            state.SkipWithError("not marked");
}
BENCHMARK(MarkPicture)->Unit(benchmark::kMillisecond);
