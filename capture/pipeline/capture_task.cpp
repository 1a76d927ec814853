#include "capture/pipeline/capture_task.h"

#include "capture/base/settings.h"
#include "capture/base/working_folders.h"
#include "capture/base/ztool.h"
#include "capture/imaging/files/file_io.h"
#include "capture/imaging/pages/cut_page.h"
#include "capture/pipeline/barcode_texts.h"
#include "capture/pipeline/failure_text.h"
#include "capture/pipeline/file_formats.h"
#include "capture/pipeline/guarded.h"
#include "capture/pipeline/mat_pro.h"
#include "capture/pipeline/output_name.h"
#include "capture/pipeline/picture_steps.h"
#include "capture/pipeline/result_buttons.h"
#include "capture/pipeline/saving_turn.h"
#include "capture/pipeline/ways_to_cut.h"
#include "common/safe_file.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>

namespace
{

void KeepNewestFiles(const QString &folder, int count)
{
    const QStringList files = QDir(folder).entryList(QDir::Files, QDir::Time);
    for (const QString &old : files.mid(count))
        QFile::remove(folder + "/" + old);
}

// False, and the content stays where it is, when the name is taken.
bool GiveName(const SafeFile &content, const std::string &path)
{
    SafeFile file(path);
    const char *const from = content.TemporaryPath().c_str();
    const char *const to = file.TemporaryPath().c_str();
    // The times of a folder's files tell their order as well.
    utimensat(AT_FDCWD, from, nullptr, 0);
    if (rename(from, to) != 0)
        return false;
    if (file.Commit(SafeFile::Existing::Keep))
        return true;
    rename(to, from);
    return false;
}

} // namespace

CaptureTask::CaptureTask(const CaptureOrder &order, const Resolution &dpi, QSize tile,
                         TaskReport report)
    : m_order(order), m_dpi(dpi), m_tile(tile), m_report(std::move(report))
{
}

void CaptureTask::Run(cv::Mat frame, const SavingTurn *turn)
{
    const bool processed = Guarded(__FUNCTION__, [&] {
        if (frame.empty()) {
            LogError("there is no frame", "Run");
            return false;
        }
        Guarded("SendEarlyThumbnail", [&] { SendEarlyThumbnail(frame); });
        Cut(frame);
        const cv::Size size = frame.size();
        frame.release();
        ImprovePages(size);
        return !m_pictures.empty();
    });
    if (!processed) {
        ReportFailure();
        return;
    }
    std::vector<Draft> drafts;
    for (size_t i = 0; i < m_pictures.size(); ++i)
        drafts.push_back(MakeDraft(i));
    if (turn)
        turn->Wait();
    for (size_t i = 0; i < m_pictures.size(); ++i) {
        const bool saved = Guarded(__FUNCTION__, [&] {
            return SavePicture(i, drafts[i]) || SaveAnew(i, drafts[i]) ||
                   SaveElsewhere(i, drafts[i]);
        });
        if (saved)
            continue;
        if (!drafts[i].ocrCopy.isEmpty())
            QFile::remove(drafts[i].ocrCopy);
        ReportFailure();
    }
}

void CaptureTask::SendEarlyThumbnail(cv::Mat &frame)
{
    if (m_order.press.hasThumbnail)
        return;
    QPixmap thumbnail;
    if (!MakeThumbnail(frame, thumbnail, m_tile))
        return;
    if (m_order.IsQuarterTurn())
        thumbnail = thumbnail.transformed(QTransform().rotate(m_order.press.angle),
                                          Qt::SmoothTransformation);
    m_report.earlyLook(thumbnail);
}

bool CaptureTask::CutOut(const cv::Mat &picture)
{
    m_pictures.clear();
    const bool cut = Guarded(__FUNCTION__, [&] {
        return CutFrame(picture, m_order.rule.cutType,
                        {m_order.CutFlags(), m_order.cut, m_order.press.cutRectangle}, m_pictures);
    });
    return cut && !m_pictures.empty();
}

void CaptureTask::Cut(const cv::Mat &frame)
{
    const bool isBook = m_order.rule.cutType == CUT_BOOK;
    const int angle = m_order.press.angle;
    bool isTurned = false;
    if (!CutOut(frame)) {
        // Lines of text must run from left to right. In a preview turned by a quarter, those of a
        // book do so either for the camera or for the operator.
        cv::Mat seen = frame;
        isTurned = isBook && TurnPicture(frame, seen, angle);
        if (!isTurned || angle == 180 || !CutOut(seen))
            KeepWholeFrame(seen);
    }
    if (m_pictures.size() == 2 && m_order.SwapsBookPages())
        std::swap(m_pictures[0], m_pictures[1]);
    if (!isTurned)
        ForEachPicture("GetRotatedImage", [angle](cv::Mat &picture, cv::Mat &result) {
            return TurnPicture(picture, result, angle);
        });
}

void CaptureTask::KeepWholeFrame(const cv::Mat &frame)
{
    m_failed = true;
    Guarded("SaveErrorPicture", [&] { SaveErrorPicture(frame); });
    m_pictures.assign(1, frame);
    if (m_order.rule.cutType != CUT_BOOK)
        return;
    MakeOwn(m_pictures[0]);
    const QFont font(m_order.watermark.fontFamily, std::max(1, frame.rows / 12));
    constexpr int kCenter = 2;
    DrawWatermark(m_pictures[0], {tr("Book-Flatten Failed"), font, QColor(255, 0, 0), kCenter, 0});
}

// For finding out later why the cut failed. They may show identity documents, so they don't pile
// up.
void CaptureTask::SaveErrorPicture(const cv::Mat &frame)
{
    constexpr int kKept = 20;
    const QString folder = AppTempDir() + "/error_image";
    if (AppTempDir().isEmpty() || !QDir().mkpath(folder))
        return;
    const QString stem =
        QString("(failed%1-%2)-%3")
            .arg(QString::number(m_order.rule.cutType), QString::number(m_order.CutFlags()),
                 QDateTime::currentDateTime().toString("yyyyMMddhhmmss"));
    const OutputName name = ClaimNumberedPath(folder, stem, "bmp");
    LogNote(QString("error_image: %1").arg(name.Path()));
    CFileIO().WriteImage(name.Path().toUtf8().constData(), frame);
    KeepNewestFiles(folder, kKept);
}

void CaptureTask::ForEachPicture(const char *name, const Step &step)
{
    for (cv::Mat &picture : m_pictures) {
        cv::Mat result;
        if (Guarded(name, [&] { return step(picture, result); }) && !result.empty())
            picture = result;
    }
}

void CaptureTask::ImprovePages(cv::Size frame)
{
    if (m_order.TurnsCards()) // as they lie now: nothing may turn them again
        ForEachPicture("TurnCards", &CMatPro::CorrectIDCardDirection);
    if (!m_failed && m_order.rule.cutType != CUT_BOOK)
        CleanPages();

    const FrameSize wanted = m_order.press.size.value_or(FrameSize());
    if (wanted.width > 0 && wanted.height > 0) {
        const float factor = std::max(static_cast<float>(wanted.width) / frame.width,
                                      static_cast<float>(wanted.height) / frame.height);
        ForEachPicture("ResizeImage", [this, factor](cv::Mat &picture, cv::Mat &result) {
            return ResizePicture(picture, result, factor);
        });
    } else {
        LogWarning("can not get resolution");
    }

    m_readable = m_pictures;
    // Flattening a book makes it black and white by itself.
    if (!m_failed && (m_order.rule.cutType != CUT_BOOK || m_order.rule.colorMode == GRAY))
        ForEachPicture("SetImageColorMode", [this](cv::Mat &picture, cv::Mat &result) {
            return CMatPro::MakeColorMode(picture, result, m_order.rule.colorMode);
        });
}

// Shadows and black edges.
void CaptureTask::CleanPages()
{
    ForEachPicture("CleanPages", [this](cv::Mat &picture, cv::Mat &result) {
        const bool reduced =
            m_order.rule.reduceShadow &&
            ReduceShadow(picture, result, m_order.rule.colorMode, m_order.PageType());
        if (m_order.rule.reduceShadow && !reduced) {
            LogError("ReduceShadow Failed.", "CleanPages");
            result.release();
        }
        if (m_order.rule.cutType != CUT_AUTOMATIC || !m_order.rule.removeBlackEdge)
            return reduced;
        if (!reduced)
            result = picture;
        MakeOwn(result);
        const float ratio = m_order.rule.correctRectangle ? 0.01f : 0.02f;
        return CCutPage().PadBlackEdgeRegion(result, reduced, ratio, 21, m_order.PageType());
    });
}

CaptureTask::Draft CaptureTask::MakeDraft(size_t index)
{
    Draft draft;
    cv::Mat &picture = m_pictures[index];
    if (m_order.rule.readBarcodes && !m_failed)
        Guarded("ReadBarcodes", [&] { draft.codes = ReadBarcodes(m_readable[index]); });
    m_readable[index].release();
    // Text recognition reads the page without its watermark.
    if (m_order.ReadsText() && !m_failed)
        Guarded("SaveOcrCopy", [&] { draft.ocrCopy = SaveOcrCopy(picture); });
    Guarded("WriteHidden", [&] {
        if (m_order.HasWatermark() && !m_failed && !picture.empty()) {
            MakeOwn(picture);
            DrawWatermark(picture, m_order.Watermark());
        }
        draft.file = WriteHidden(picture);
    });
    return draft;
}

// Beside the place where it will stand.
std::unique_ptr<SafeFile> CaptureTask::WriteHidden(cv::Mat &picture)
{
    const CaptureRule &rule = m_order.rule;
    const FileFormat *format = FormatOfNumber(rule.fileType);
    if (!format)
        return nullptr;
    // Here and not where the capture comes from: a network folder may take a minute to answer.
    if (!ZTool::mkdir(rule.folder)) {
        m_failure = MissingFolderText(rule.folder);
        return nullptr;
    }
    const QString path = rule.folder + "/.draft." + format->suffix;
    auto file = std::make_unique<SafeFile>(path.toUtf8().toStdString());
    // What couldn't be cut stays a photograph: in black and white nothing could be read any more.
    const int colorMode = m_failed ? int(COLOR) : rule.colorMode;
    const bool written = WritePicture(picture, QString::fromStdString(file->TemporaryPath()),
                                      {colorMode, rule.jpegQuality, m_dpi, m_order.IsMarked()});
    if (!written)
        m_failure = FailureText(errno);
    return written ? std::move(file) : nullptr;
}

QStringList CaptureTask::ReadBarcodes(const cv::Mat &picture)
{
    const bool blackAndWhite =
        m_order.rule.colorMode == BLACK_AND_WHITE && m_order.rule.cutType == CUT_BOOK;
    QStringList codes = ReadBarcodeTexts(picture, blackAndWhite);
    cv::Mat binary;
    if (codes.isEmpty() && m_order.rule.colorMode == COLOR &&
        CMatPro::MakeColorMode(picture, binary, BLACK_AND_WHITE))
        codes = ReadBarcodeTexts(binary, blackAndWhite);
    return codes;
}

bool CaptureTask::SavePicture(size_t index, const Draft &draft)
{
    // The name stays claimed until the texts beside the picture are written as well.
    const OutputName name = NameDraft(draft);
    if (name.Path().isEmpty()) {
        LogError(QString("Save image failed: %1, color mode: %2, index: %3")
                     .arg(m_order.rule.folder, QString::number(m_order.rule.colorMode),
                          QString::number(index)));
        return false;
    }
    QJsonArray buttons;
    if (!draft.codes.isEmpty())
        buttons.append(BarcodeButton(name.Path(), draft.codes));
    if (!draft.ocrCopy.isEmpty())
        buttons.append(OcrButton(name.Path(), draft.ocrCopy));
    ReportPicture(m_pictures[index], name.Path(), buttons);
    return true;
}

// The folder may have been tidied away since, and the draft with it.
bool CaptureTask::SaveAnew(size_t index, Draft &draft)
{
    draft.file = WriteHidden(m_pictures[index]);
    return SavePicture(index, draft);
}

// The stick was pulled out, say. The page may have gone from the desk as well.
bool CaptureTask::SaveElsewhere(size_t index, Draft &draft)
{
    const QString why = m_failure;
    const QString wanted = std::exchange(m_order.rule.folder, g_strRootImageDir);
    if (SaveAnew(index, draft)) {
        m_report.trouble(
            WithReason(why, tr("The page was saved in %1 instead.").arg(m_order.rule.folder)));
        return true;
    }
    m_order.rule.folder = wanted;
    m_failure = why;
    return false;
}

OutputName CaptureTask::NameDraft(const Draft &draft)
{
    while (draft.file) {
        OutputName name =
            ClaimOutputPath(m_order.rule, m_order.IsNamedByBarcode() ? draft.codes : QStringList());
        if (name.Path().isEmpty())
            break;
        if (GiveName(*draft.file, name.Path().toUtf8().toStdString()))
            return name;
        if (!PathIsTaken(name.Path())) // else another program was quicker
            break;
    }
    return {};
}

QString CaptureTask::SaveOcrCopy(const cv::Mat &picture)
{
    if (AppTempDir().isEmpty())
        return {};
    const QString path = AppTempDir() + "/" + ZTool::CreateUUID() + ".jpg";
    return CFileIO().WriteImage(path.toUtf8().constData(), picture) ? path : QString();
}

QJsonObject CaptureTask::BarcodeButton(const QString &path, const QStringList &codes)
{
    const QString text = codes.join('\n');
    QJsonObject task{{"type", TASK_BARCODE}, {"id", 0}, {"BarcodeResult", text}};
    if (m_order.SavesBarcodes()) {
        const QByteArray bytes = text.toLocal8Bit();
        const OutputName file =
            ClaimNumberedPath(QFileInfo(path).absolutePath(), FileStem(path), "txt");
        if (CreateNewFile(file.Path().toUtf8().toStdString(), bytes.constData(),
                          static_cast<size_t>(bytes.size())))
            task["TargetFile"] = file.Path();
        else
            m_report.trouble(WithReason(
                FailureText(errno),
                tr("The codes of %1 can't be saved in a file.").arg(QFileInfo(path).fileName())));
    }
    QJsonObject button = ResultButton(TASK_BARCODE);
    button["task"] = task;
    return button;
}

QJsonObject CaptureTask::OcrButton(const QString &path, const QString &copy)
{
    QJsonObject task{{"type", TASK_OCR},
                     {"id", 1},
                     {"SourceFile", copy},
                     {"SaveDir", QFileInfo(path).absolutePath()},
                     {"ResultFileBaseName", FileStem(path)}};
    if (g_iOcrEngine == 2)
        task[OcrSettings::kName] = m_order.press.settings[OcrSettings::kName].toObject();
    QJsonObject button = ResultButton(TASK_OCR);
    button["task"] = task;
    return button;
}

void CaptureTask::ReportPicture(const cv::Mat &picture, const QString &path,
                                const QJsonArray &buttons)
{
    QPixmap tile;
    if (!MakeThumbnail(picture, tile, m_tile))
        tile = BadPictureTile(m_tile / 2);
    m_report.picture({tile, path, buttons});
}

void CaptureTask::ReportFailure()
{
    m_report.picture({BadPictureTile(m_tile / 2),
                      m_failure.isEmpty() ? tr("Generation Failure") : m_failure,
                      {}});
}
