#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/ocr_task_manager.h"
#include "capture/ui/list/image_list_widget.h"

#include <QFileInfo>
#include <QJsonArray>
#include <QLabel>
#include <QToolButton>

namespace
{

constexpr int kMergeCheckInterval = 1000;
constexpr int kTooltipTime = 5000;

// Answers come back long after the request, perhaps to a tile that has gone: so the task carries
// the tile's number, which is never used again, and the tile is looked for.
const char kTileIdKey[] = "TileId";

enum OCRStatus
{
    OCR_NONE = 0,
    OCR_WAITING = 1,
    OCR_SUCCEEDED = 2,
    OCR_FAILED = 3
};

QJsonObject OCRButton()
{
    const QJsonObject button = CSingleImageProThread::GetTemplateJson(TASK_OCR);
    if (!button.isEmpty())
        return button;
    CSingleImageProThread::InitStaticValue(false);
    return CSingleImageProThread::GetTemplateJson(TASK_OCR);
}

} // namespace

void VidorraQTMainWindow::AddOCRTask(CGraphicsModule *pModule, QJsonObject jsTask)
{
    jsTask[kTileIdKey] = double(pModule->GetTileId());
    m_ocrManager->AddTask(OCR_TASK{nullptr, pModule, jsTask});
}

void VidorraQTMainWindow::on_doOCR(CGraphicsModule *pModule)
{
    RecognizeText(pModule, m_config.Settings()[OcrSettings::kName].toObject());
}

void VidorraQTMainWindow::RecognizeText(CGraphicsModule *pModule, const QJsonObject &setting)
{
    if (!pModule)
        return;
    const QFileInfo source(pModule->GetOCRSourceImageFile());
    QString complaint;
    if (!source.exists())
        complaint = tr("File is not exist : %1").arg(source.filePath());
    else if (g_iOcrEngine == 2 && setting.isEmpty())
        complaint = tr("Can not get ocr setting.");
    if (!complaint.isEmpty()) {
        Tell(tr("Error"), complaint);
        return;
    }
    QJsonObject button = OCRButton();
    if (button.isEmpty()) {
        v4Log("Get OCR template data failed.", "on_doOCR", __LINE__);
        return;
    }

    const int lastId = pModule->GetMaxTaskId();
    QString name = source.completeBaseName();
    if (lastId != -1)
        name = QString("%1_%2").arg(name, QString::number(lastId + 1));
    QJsonObject task{{"type", TASK_OCR},
                     {"OCRTaskType", 0},
                     {"SourceFile", source.filePath()},
                     {"SaveDir", source.absolutePath()},
                     {"ResultFileBaseName", name},
                     {OcrSettings::kName, setting},
                     {"id", lastId + 1}};
    const QString cache = pModule->GetOCRCacheFolder();
    if (!cache.isEmpty() && QFileInfo::exists(cache))
        task["CacheFolder"] = cache;
    button["task"] = task;
    pModule->AppendRectButtonData(button);
    AddOCRTask(pModule, task);
}

void VidorraQTMainWindow::on_doOCRSelected()
{
    const QList<CGraphicsModule *> modules = m_pMultiPageList->GetAllSelectedModule();
    if (modules.isEmpty())
        v4Log("no file selected, cancel ocr operation.", "on_doOCRSelected", __LINE__);
    else
        DoMultiOCR(0, modules);
}

bool VidorraQTMainWindow::DoMultiOCR(int iType, QList<CGraphicsModule *> modules)
{
    return RecognizeTexts(iType, modules, m_config.Settings()[OcrSettings::kName].toObject());
}

bool VidorraQTMainWindow::RecognizeTexts(int iType, const QList<CGraphicsModule *> &modules,
                                         const QJsonObject &setting)
{
    if (iType < 0 || iType > 3) {
        v4Log(QString("Error: unknown ocr file type here : %1.").arg(iType), "DoMultiOCR",
              __LINE__);
        return false;
    }
    if (modules.isEmpty()) {
        v4Log("There is no image ocr document to merge", "DoMultiOCR", __LINE__);
        return false;
    }
    for (CGraphicsModule *module : modules) {
        const int status = module->GetOCRStatus();
        if (status == OCR_NONE || status == OCR_FAILED)
            RecognizeText(module, setting);
    }
    return true;
}

void VidorraQTMainWindow::EnableOCRMerge(bool bEnable)
{
    for (const QPointer<CGraphicsModule> &module : qAsConst(m_ocrPages))
        if (module)
            module->setEnabled(bEnable);
    for (QToolButton *button : qAsConst(m_listButtons))
        button->setEnabled(bEnable);
}

void VidorraQTMainWindow::DoOCRMerge(int iType)
{
    const QList<CGraphicsModule *> modules = m_pMultiPageList->GetAllSelectedModule();
    if (g_iOcrEngine != 2 || modules.isEmpty())
        return;

    // The pages are recognised into the kind of document that they are merged into.
    auto setting = Settings<OcrSettings>();
    setting.resultType = iType;
    if (!RecognizeTexts(iType, modules, ToJson(setting))) {
        RefreshOCRMergeTooltip(false, tr("merge ocr failed, view log for more information."), true);
        return;
    }
    RefreshOCRMergeTooltip(false, tr("doing ocr now, it may cost for a long time, please wait."),
                           false);
    m_iOcrMergeType = iType;
    m_ocrPages.clear();
    for (CGraphicsModule *module : modules)
        m_ocrPages.append(module);
    EnableOCRMerge(false);
    m_ocrMergeTimer.start(kMergeCheckInterval);
}

void VidorraQTMainWindow::on_timeoutCheckOCRMerge()
{
    if (m_ocrPages.isEmpty()) {
        v4Log("Error: no ocr to merge.", "on_timeoutCheckOCRMerge", __LINE__);
        m_ocrMergeTimer.stop();
        return;
    }
    bool isWaiting = false;
    for (int i = m_ocrPages.size() - 1; i >= 0; --i) {
        CGraphicsModule *module = m_ocrPages[i];
        const int status = module ? module->GetOCRStatus() : int(OCR_FAILED);
        if (status == OCR_FAILED) {
            v4Log("Error: there is one image ocr failed when to merge.", "on_timeoutCheckOCRMerge",
                  __LINE__);
            if (module)
                module->setEnabled(true);
            m_ocrPages.removeAt(i);
        } else if (status != OCR_SUCCEEDED) {
            isWaiting = true;
        }
    }
    if (isWaiting)
        return;

    m_ocrMergeTimer.stop();
    RefreshOCRMergeTooltip(false, tr("OCR finished, merging ocr result now"), false);
    if (!AddOCRMergeTask(m_iOcrMergeType))
        RefreshOCRMergeTooltip(false, tr("OCR merge failed. View log for more information"), true);
    else if (m_bIsMultiPageList)
        on_changeImageList(); // the merge's tile is in the other list
    EnableOCRMerge(true);
}

bool VidorraQTMainWindow::AddOCRMergeTask(int iType)
{
    const auto fail = [](const QString &why) {
        v4Log(why, "AddOCRMergeTask", __LINE__);
        return false;
    };
    if (m_ocrPages.isEmpty())
        return fail("Image list is empty");
    if (iType < 0 || iType > 3)
        return fail(QString("Error: unknown merge file type : %1, merge failed.").arg(iType));
    auto setting = Settings<OcrSettings>();
    if (setting.unknown.isEmpty())
        return fail("Error: Can not get ocr setting when merge ocr result.");
    setting.resultType = iType;
    const auto mergeSettings = Settings<MergeSettings>();
    const QString name = GetMergedFileName(mergeSettings);
    if (name.isEmpty())
        return fail("Error: Can not get custom file name when merge ocr result.");
    const QString folder = iType == 0   ? mergeSettings.wordFolder.value_or(QString())
                           : iType == 1 ? mergeSettings.textPdfFolder.value_or(QString())
                                        : QString();
    if (folder.isEmpty())
        return fail("Error: Can not get save path when merge ocr result.");
    if (!ZTool::mkdir(folder))
        return fail(QString("Error: Can not mkdir when merge ocr result : %1").arg(folder));
    QJsonObject button = OCRButton();
    if (button.isEmpty())
        return fail("Get OCR json template failed.");

    QJsonArray files;
    for (const QPointer<CGraphicsModule> &module : qAsConst(m_ocrPages))
        if (module && module->GetOCRStatus() == OCR_SUCCEEDED)
            files.append(QJsonObject{{"FilePath", module->GetFileName()},
                                     {"CacheFolder", module->GetOCRCacheFolder()}});
    const QJsonObject task{{"type", TASK_OCR},  {"OCRTaskType", 1},
                           {"SaveDir", folder}, {"ResultFileBaseName", name},
                           {"id", 1},           {OcrSettings::kName, ToJson(setting)},
                           {"FilesInfo", files}};
    button["task"] = task;

    const QPixmap &picture = iType == 0   ? m_wordPicture
                             : iType == 1 ? m_doublePdfPicture
                                          : m_emptyPicture;
    m_pOcrMergeModule = NewGraphicsModule({picture, QString(), {}});
    m_pSingleList->AddModule(m_pOcrMergeModule, -1);
    m_pOcrMergeModule->AppendRectButtonData(button);
    AddOCRTask(m_pOcrMergeModule, task);
    return true;
}

void VidorraQTMainWindow::on_ocrTaskFinished(QJsonObject jsTask, void *)
{
    const auto tileId = quint64(jsTask.take(kTileIdKey).toDouble());
    CGraphicsModule *module = m_pMultiPageList->GetModuleByTileId(tileId);
    if (!module)
        module = m_pSingleList->GetModuleByTileId(tileId);
    if (!module) {
        v4Log("Error: no graphics-module.", "on_ocrTaskFinished", __LINE__);
        return;
    }
    module->SetOCRResult(jsTask);
    if (m_ocrPages.isEmpty())
        return;
    if (m_ocrPages.contains(module))
        RefreshOCRMergeTooltip(
            false, tr("No.%1 is finished, OCR next now").arg(module->GetPageNumber()), false);
    else if (module == m_pOcrMergeModule)
        RefreshOCRMergeTooltip(false, FinishOCRMerge(jsTask), true);
}

// Answers what to tell the operator.
QString VidorraQTMainWindow::FinishOCRMerge(const QJsonObject &jsTask)
{
    CGraphicsModule *module = m_pOcrMergeModule;
    m_ocrPages.clear();
    m_pOcrMergeModule.clear();

    const QString failure = tr("OCR merge finished, error code:");
    const auto fail = [&failure](const QString &why, int code) {
        v4Log(why, "on_ocrTaskFinished", __LINE__);
        return failure + QString::number(code);
    };
    const int type = jsTask["type"].toInt(-1);
    const QJsonObject result = jsTask["result"].toObject();
    const QFileInfo file(result["ResultFile"].toString());
    if (type != TASK_OCR)
        return fail(QString("Error: unkonwn task type when set merged-ocr result : %1.").arg(type),
                    1);
    if (result.isEmpty())
        return fail("Error: the result json content of merged-ocr is empty.", 2);
    if (!result["success"].toBool())
        return fail("OCR merged failed.", 4);
    if (!file.exists())
        return fail(QString("OCR Result file is not exists : %1").arg(file.filePath()), 3);
    module->SetFileName(file.filePath());
    module->SetTitle(file.fileName());
    return tr("OCR merge finished : %1").arg(file.fileName());
}

void VidorraQTMainWindow::RefreshOCRMergeTooltip(bool bHide, QString strText, bool bAutoHide)
{
    QLabel *label = m_pLabelOCRMerge;
    if (bHide) {
        label->hide();
        return;
    }
    if (!strText.isEmpty())
        label->setText(strText);
    label->adjustSize();
    label->move(170, 2);
    label->show();
    label->raise();
    if (bAutoHide)
        m_ocrMergeTooltipTimer.start(kTooltipTime);
}

void VidorraQTMainWindow::on_timeoutAutoHideOCRMergeTooltip()
{
    m_pLabelOCRMerge->hide();
    m_ocrMergeTooltipTimer.stop();
}
