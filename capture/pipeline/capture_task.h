#pragma once

#include "capture/pipeline/capture_order.h"
#include "capture/pipeline/output_name.h"
#include "capture/pipeline/task_records.h"

#include <QCoreApplication>
#include <QSize>
#include <functional>
#include <memory>
#include <opencv2/core.hpp>
#include <vector>

class SafeFile;
class SavingTurn;

// Whom a task tells of its pictures. Called on the task's thread.
struct TaskReport
{
    std::function<void(const QPixmap &thumbnail)> earlyLook;
    std::function<void(const OnePicture &picture)> picture;
    std::function<void(const QString &news)> trouble; // for the operator; the picture is saved
};

// One capture on its way from the camera's frame to saved pictures. Needs no thread of its own.
//
// The operator's page comes first: a step that fails leaves the picture as it was, and only what
// can't be saved at all, not even among the other pictures, is reported as a failure.
class CaptureTask
{
    Q_DECLARE_TR_FUNCTIONS(CaptureTask)

public:
    CaptureTask(const CaptureOrder &order, const Resolution &dpi, QSize tile, TaskReport report);

    // Takes the frame, and gives up its pixels as early as it can. Reports at least one picture.
    // Saves when the turn has come, or at once without one.
    void Run(cv::Mat frame, const SavingTurn *turn);

private:
    using Step = std::function<bool(cv::Mat &picture, cv::Mat &result)>;
    // A picture as good as saved: only its name is missing.
    struct Draft
    {
        std::unique_ptr<SafeFile> file; // null when it couldn't be written
        QStringList codes;              // the barcodes' texts
        QString ocrCopy;                // a file for text recognition; empty when there is none
    };

    void SendEarlyThumbnail(cv::Mat &frame);
    bool CutOut(const cv::Mat &picture);
    void Cut(const cv::Mat &frame);
    void KeepWholeFrame(const cv::Mat &frame);
    void SaveErrorPicture(const cv::Mat &frame);
    void ImprovePages(cv::Size frame);
    void CleanPages();
    void ForEachPicture(const char *name, const Step &step);

    Draft MakeDraft(size_t index);
    std::unique_ptr<SafeFile> WriteHidden(cv::Mat &picture);
    QStringList ReadBarcodes(const cv::Mat &picture);
    bool SavePicture(size_t index, const Draft &draft); // false: nothing was saved
    bool SaveAnew(size_t index, Draft &draft);
    bool SaveElsewhere(size_t index, Draft &draft);
    OutputName NameDraft(const Draft &draft);
    QString SaveOcrCopy(const cv::Mat &picture);
    QJsonObject BarcodeButton(const QString &path, const QStringList &codes);
    QJsonObject OcrButton(const QString &path, const QString &copy);
    void ReportPicture(const cv::Mat &picture, const QString &path, const QJsonArray &buttons);
    void ReportFailure();

    CaptureOrder m_order; // as ordered, but for the folder when that can't take the pictures
    const Resolution m_dpi;
    const QSize m_tile;
    const TaskReport m_report;
    bool m_failed = false; // the frame couldn't be cut as the rule asks, and is kept whole
    QString m_failure;     // why the last file couldn't be written, if the operator can mend it
    std::vector<cv::Mat> m_pictures;
    std::vector<cv::Mat> m_readable; // the same before black and white: thin bars don't survive it
};
