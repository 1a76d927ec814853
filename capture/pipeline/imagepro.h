#pragma once

#include "capture/imaging/basics/page_type.h"
#include "capture/pipeline/task_records.h"

#include <QColor>
#include <QFont>
#include <QImage>
#include <QThread>
#include <atomic>
#include <memory>
#include <vector>

class SavingTurn;

// One image worker. Its manager hands it a task while it is idle and starts its thread; run() then
// turns the frame into saved pictures, or saved pictures into a document, and reports by signal.
// The frame's pixels are only read: other captures and the preview may hold the same ones.
//
// Every task ends with exactly one sg_taskProcessFinished, whatever happens. A capture reports at
// least one picture before that; when nothing could be made, it is the "Generation Failure" one.
class CSingleImageProThread : public QThread
{
    Q_OBJECT
public:
    explicit CSingleImageProThread(QObject *parent = nullptr);
    ~CSingleImageProThread() override; // waits for the running task

    // ---- Called by the manager while the worker is idle.
    void SetSrcImage(cv::Mat frame); // shares the pixels
    void SetTaskData(QJsonObject rules);
    void SetResolution(const Resolution &dpi) { m_dpi = dpi; } // of the files that it writes
    const Resolution &GetResolution() const { return m_dpi; }
    void SetTaskId(int id);
    void SetScaleSize(int width, int height);
    void TakeSavingTurn(); // captures of one folder are saved in the order of these calls
    bool IsBusy() const { return m_bBusy; }

    void run() override;
    void do_image_process(); // a capture
    void do_image_merge();   // a merge: rules that hold a MergeOrder

    // ---- Names. Any thread may call these.
    // The path that the capture rule gives. Each call advances the running number or the repeat
    // suffix. Empty when the rule is unusable. Doesn't look at the disk: ClaimOutputPath does.
    static QString GetPicFileName(QJsonObject rules);
    // Not empty, not too long, and none of \ / : * ? " < > | %
    static bool IsLegalFileName(QString name, int maximumLength);
    static int CheckFileType(QString path); // by the suffix; -2 for unknown ones
    static QString GetTmpFileName();        // without suffix

    // Writes the format that the suffix names: JPEG, BMP, PNG, or one page of TIF, PDF or OFD.
    // Never replaces a file; false when it could not be written whole, and then nothing is left of
    // it.
    bool SaveImage(cv::Mat &picture, QString path, int colorMode, bool tamperProof);

    // ---- Steps of a capture.
    bool GetCuttedImage(cv::Mat frame, std::vector<cv::Mat> &pictures, int cutType, int cutFlags,
                        QJsonObject cutDetails);
    bool ReduceShadow(cv::Mat picture, cv::Mat &result, int colorMode, EPageType pageType);
    bool SetImageColorMode(cv::Mat picture, cv::Mat &result, int colorMode);
    QString RecognizeBarcode(cv::Mat picture, bool blackAndWhite);     // texts joined by ";"
    void GetRotatedImage(cv::Mat picture, cv::Mat &result, int angle); // clockwise quarter turns
    bool ResizeImage(cv::Mat picture, cv::Mat &result, float factor);

    // ---- Thumbnails, in proportion inside the given size. Any thread may call these.
    static bool ScaleImage(QString path, QPixmap &result, int width, int height);
    static bool ScaleImage(cv::Mat &picture, QPixmap &result, int width, int height);
    static QPixmap GetNoScaleImage(int width, int height); // stands for a picture that failed

    // ---- Conversions. A QImage of one or four channels looks into the matrix's own pixels; the
    // others are copies.
    static bool Mat2QImage(cv::Mat &matrix, QImage &picture);
    static bool QImage2Mat(QImage &picture, cv::Mat &matrix);
    static bool Mat2QPixmap(cv::Mat &matrix, QPixmap &pixmap);
    static bool QPixmap2Mat(QPixmap &pixmap, cv::Mat &matrix);

    // ---- Result buttons. The interface's thread makes the templates, again with force after a
    // change of language or skin; any thread may take copies.
    static void InitStaticValue(bool force);
    static QJsonObject GetTemplateJson(TaskType type);

    // A new tile of the picture list. The list's class is handed in, since it is above this one.
    template <class Tile = CGraphicsModule>
    static Tile *NewGraphicsModule(QString path, QPixmap picture, bool checked)
    {
        auto *tile = new Tile(path, nullptr, 160, 160, typename Tile::EPicType(0));
        tile->SetImage(picture);
        tile->SetTitle(path.section('/', -1));
        if (checked) {
            tile->SetCheckable(true);
            tile->SetChecked(true);
        }
        return tile;
    }

    // ---- Text watermark. Positions: 0 top left, 1 top right, 2 centre, 3 bottom left, 4 bottom
    // right.
    static QImage GetWaterImage(QString text, int width, int height, QFont font, QColor color,
                                int position, int angle);
    static QRect GetRectByPos(int width, int height, QFont font, QString text, int position);
    static QPoint GetPointByPos(int width, int height, QFont font, QString text, int position);
    static void cvAdd4cMat(cv::Mat &picture, cv::Mat &overlay); // blends in place

    // ---- Two pictures into one.
    bool MergeImage(QString first, QString second, QString output, int kind, int margin, bool asA4);
    bool GetTBMergedImage(cv::Mat top, cv::Mat bottom, cv::Mat &result, int margin);
    bool GetLRMergedImage(cv::Mat left, cv::Mat right, cv::Mat &result, int margin);
    static bool MergedIDCardToA4(cv::Mat merged, cv::Mat &page, int margin);
    static bool IsStdCardSize(QSize size);
    static bool SizeIsMatch(QSize first, QSize second);

signals:
    void sg_taskProcessFinished(int taskId);
    // What the operator must know of a capture that was saved.
    void sg_captureTrouble(QString news);
    // The end of a merge. The data is the order's MergeMark, by which the sender knows its merge
    // again.
    void sg_mergeProcessFinished(bool success, QJsonObject data);
    // An early look at the frame, before the slow steps.
    void sg_scalePictureFinished(int id, bool multipage, QPixmap thumbnail);
    // onlyPicture: no other will come, and no sg_oneTaskFinished.
    void sg_onePictureFinished(int id, bool multipage, QPixmap picture, QString file,
                               bool onlyPicture, bool merge, QJsonArray buttons);
    void sg_oneTaskFinished(int id, bool multipage, bool merge);

private:
    int m_iScaleWidth = 0;
    int m_iScaleHeight = 0;
    int m_iJpgQuality = OutputRule().jpegQuality;
    Resolution m_dpi;
    QJsonObject m_jsTaskData;
    cv::Mat m_matBuffer;
    int m_iTaskId = 0;
    std::atomic<bool> m_bBusy{false};
    std::unique_ptr<SavingTurn> m_savingTurn;
};
