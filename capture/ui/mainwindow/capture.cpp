#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/style.h"
#include "capture/base/widgets/base_dialog.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/image_task_manager.h"
#include "capture/pipeline/imagepro.h"
#include "capture/ui/list/image_list_widget.h"
#include "capture/ui/mainwindow/capture_queue.h"
#include "capture/ui/mainwindow/functions_container.h"
#include "capture/ui/preview/preview_frame.h"

#include <QBoxLayout>
#include <QFile>
#include <QJsonArray>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QUrl>
#include <functional>
#include <opencv2/imgcodecs.hpp>

namespace
{

constexpr int kMinimumSpacing = 600; // between two captures or merges, in milliseconds
constexpr int kNameByDialog = 2;     // "FileNameRule"

QJsonArray ToJson(const CutPageRect &rect)
{
    return {rect.x, rect.y, rect.width, rect.height, rect.angle};
}

// Asks for one line of text until the check finds nothing wrong with it; empty when the user gives
// up. The check may change the text and answers what to complain about.
QString AskForText(const QString &title, QLineEdit *edit,
                   const std::function<QString(QString &)> &check)
{
    ZBaseDialog dialog(g_iUiStyle);
    auto *row = new QHBoxLayout;
    row->addWidget(new QLabel(VidorraQTMainWindow::tr("File Name:"), &dialog));
    row->addWidget(edit);
    auto *accept = new QPushButton(VidorraQTMainWindow::tr("OK"), &dialog);
    auto *reject = new QPushButton(VidorraQTMainWindow::tr("Cancel"), &dialog);
    accept->setDefault(true);
    QObject::connect(accept, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(reject, &QPushButton::clicked, &dialog, &QDialog::reject);
    auto *buttons = new QHBoxLayout;
    buttons->addWidget(accept);
    buttons->addWidget(reject);

    auto *layout = new QVBoxLayout;
    layout->setMargin(15);
    layout->setSpacing(15);
    layout->addLayout(row);
    layout->addLayout(buttons);
    dialog.setWindowTitle(title);
    DressDialog(&dialog, layout);
    edit->setFocus();
    while (dialog.exec() == QDialog::Accepted) {
        QString text = edit->text();
        const QString complaint = check(text);
        if (complaint.isEmpty())
            return text;
        QMessageBox::information(&dialog, VidorraQTMainWindow::tr("Error"), complaint);
    }
    return QString();
}

} // namespace

void VidorraQTMainWindow::on_setFileAsImageInput()
{
    CaptureImage(m_jsCurrentRule, true);
}

// The road of one capture, from the press to the queued task. While it waits for a dialog, further
// triggers (a timer's, say) are refused, so that dialogs never pile up.
bool VidorraQTMainWindow::CaptureImage(QJsonObject jsRule, bool bFromFile)
{
    if (jsRule.isEmpty() || m_bCapturing || m_bClosing || !MinimumTimePassed(kMinimumSpacing))
        return false;
    const QScopedValueRollback<bool> capturing(m_bCapturing, true);

    m_pFunctions->GetData(jsRule);
    if (jsRule["FileNameRule"].toInt() == kNameByDialog) {
        const QString name = GetCustomFileNameByPopDlg();
        if (name.isEmpty())
            return false;
        jsRule["CustomFileName"] = name;
    }

    cv::Mat frame;
    if (!(bFromFile ? ReadInputFile(frame, jsRule) : TakeFrame(frame, jsRule)))
        return false;
    return QueueCapture(frame, jsRule);
}

// Writes what the operator sees on the preview into the rule.
bool VidorraQTMainWindow::DescribePreview(QJsonObject &jsRule)
{
    const int cutType = m_pVideoFrame->GetCutPageType();
    jsRule["SetCutPageType"] = cutType;
    if (cutType == CVideoFrame::CUT_CUSTOM) {
        CutPageRect rect;
        m_pVideoFrame->GetCustomRect(rect);
        jsRule["CutRect"] = ToJson(rect);
    }
    int width = 0, height = 0;
    m_pVideoFrame->GetCurrentResolutions(m_iCurrentDevice, width, height);
    jsRule["SetResolution"] = QJsonArray{m_iCurrentDevice, width, height};
    if (width > 0 && height > 0)
        return true;
    v4Log(QString("Error resolution (%1,%2)").arg(width).arg(height), "CaptureImage", __LINE__);
    return false;
}

bool VidorraQTMainWindow::TakeFrame(cv::Mat &frame, QJsonObject &jsRule)
{
    if (!DescribePreview(jsRule))
        return false;
    if (m_pVideoFrame->HasStalled())
        Tell(tr("error"), tr("The camera sends no new pictures. Nothing was captured."));
    else if (!m_pVideoFrame->CaptureImage(frame))
        v4Log("capture image failed.", "CaptureImage", __LINE__);
    else if (frame.empty())
        v4Log("capture an empty image", "CaptureImage", __LINE__);
    return !frame.empty();
}

bool VidorraQTMainWindow::ReadInputFile(cv::Mat &frame, QJsonObject &jsRule)
{
    const QString path = GetInputFileNameByPopDlg();
    if (path.isEmpty())
        return false;
    try {
        frame = cv::imread(ZTool::QString2string(path, "utf-8"), cv::IMREAD_COLOR);
    } catch (const cv::Exception &) {
        frame.release(); // larger than OpenCV reads
    }
    if (frame.empty()) {
        Tell(tr("error"), tr("Can not read image from '%1'.").arg(path));
        return false;
    }
    m_strLastInputPath = path;

    // With a camera open, the file stands in for its frame; else only the rule counts.
    if (m_pVideoFrame->GetDeviceStatus(m_iCurrentDevice) == 0)
        return DescribePreview(jsRule);
    if (jsRule["SetCutPageType"].toInt() == CVideoFrame::CUT_CUSTOM)
        jsRule["SetCutPageType"] = CVideoFrame::CUT_FULL_IMAGE;
    jsRule["SetResolution"] = QJsonArray{m_iCurrentDevice, frame.cols, frame.rows};
    return true;
}

// Puts a placeholder into the list at once and hands the frame to the workers.
bool VidorraQTMainWindow::QueueCapture(cv::Mat frame, QJsonObject jsRule)
{
    const int angle = m_pVideoFrame->GetVideoRotateAngle();
    QPixmap thumbnail;
    const bool isScaled =
        CSingleImageProThread::ScaleImage(frame, thumbnail, kTileWidth, kTileHeight);
    if (isScaled && angle != 0 && angle % 90 == 0)
        thumbnail = thumbnail.transformed(QTransform().rotate(angle), Qt::SmoothTransformation);

    const int group = AddPlaceholder(isScaled ? thumbnail : m_emptyPicture, -1, m_bIsMultiPageList);
    jsRule["RotateAngle"] = angle;
    jsRule["Multipage"] = m_bIsMultiPageList;
    jsRule["IsScaled"] = isScaled;
    jsRule["ModuleIdx"] = group;
    if (!m_taskManager->AddOneTask(frame, jsRule, kTileWidth, kTileHeight))
        return false;
    m_captures->Add(group, m_bIsMultiPageList, m_iCardRun);
    return true;
}

void VidorraQTMainWindow::on_savePathMissing(QString strFolder)
{
    EndCaptureRun(); // or the next shot complains again
    Tell(tr("error"), tr("Can not make path:%1.").arg(strFolder), QMessageBox::Critical);
}

bool VidorraQTMainWindow::AddImageTask(cv::Mat frame, QJsonObject jsRules)
{
    if (jsRules.isEmpty()) {
        v4Log("Error: Json Data is empty, add image task failed.", "AddImageTask", __LINE__);
        return false;
    }
    return m_taskManager->AddOneTask(frame, jsRules, kTileWidth, kTileHeight);
}

QString VidorraQTMainWindow::GetCustomFileNameByPopDlg()
{
    auto *edit = new QLineEdit;
    edit->setMaxLength(100);
    return AskForText(tr("Enter custom file name"), edit, [](const QString &name) {
        return CSingleImageProThread::IsLegalFileName(name, 260) ? QString()
                                                                 : tr("illegal file name.");
    });
}

QString VidorraQTMainWindow::GetInputFileNameByPopDlg()
{
    if (m_strLastInputPath.isEmpty())
        m_strLastInputPath = GetImageRootDir() + "/Input.bmp";
    auto *edit = new QLineEdit(m_strLastInputPath);
    edit->setMinimumWidth(300);
    edit->setMaxLength(260);
    return AskForText(tr("Enter input file name"), edit, [](QString &path) {
        if (path.startsWith("file:///", Qt::CaseInsensitive)) {
            const QString plain = path.mid(7); // typed, not copied: nothing in it is escaped
            path = QFile::exists(plain) ? plain : QUrl(path).toLocalFile();
        }
        return QFile::exists(path) ? QString() : tr("file is not exist.");
    });
}
