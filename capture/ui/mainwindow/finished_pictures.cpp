#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/pipeline/image_task_manager.h"
#include "capture/pipeline/ocr_task_manager.h"
#include "capture/ui/list/image_list_widget.h"
#include "capture/ui/mainwindow/capture_queue.h"

#include <QFileInfo>

namespace
{

constexpr int kPickTries = 3;
constexpr int kPickPause = 100;

} // namespace

CImageListWidget *VidorraQTMainWindow::ListOf(bool bIsMultiPage) const
{
    return bIsMultiPage ? m_pMultiPageList : m_pSingleList;
}

CGraphicsModule *VidorraQTMainWindow::NewGraphicsModule(const OnePicture &picture)
{
    // The thumbnail is at hand: the file need not be read again.
    auto *module =
        new CGraphicsModule(picture.pixmap, nullptr, 160, 160, CGraphicsModule::PIC_TYPE_NORMAL);
    module->SetFileName(picture.strFile);
    module->SetTitle(QFileInfo(picture.strFile).fileName());
    module->SetRectButtonData(picture.jsButtons);
    for (const QJsonValue &button : picture.jsButtons) {
        const QJsonObject task = button.toObject()["task"].toObject();
        if (task["type"].toInt(-1) == TASK_OCR)
            AddOCRTask(module, task);
    }
    return module;
}

// A tile that stands for pictures still in the making. Answers its group's id.
int VidorraQTMainWindow::AddPlaceholder(const QPixmap &pixmap, int iGroup, bool bIsMultiPage)
{
    CGraphicsModule *module = NewGraphicsModule({pixmap, QString(), {}});
    module->SetTitle(tr("Processing..."));
    return ListOf(bIsMultiPage)->AddModule(module, iGroup);
}

void VidorraQTMainWindow::on_scalePictureFinished(int id, bool bIsMultiPage, QPixmap scalePixmap)
{
    AddPlaceholder(scalePixmap, id, bIsMultiPage);
}

void VidorraQTMainWindow::on_picturesForPicking(int id, bool bIsMultiPage)
{
    PickPictures(id, bIsMultiPage, kPickTries);
}

void VidorraQTMainWindow::PickPictures(int id, bool bIsMultiPage, int iTriesLeft)
{
    OneTaskPicture pictures;
    if (m_taskManager->PickOneTaskPicture(id, bIsMultiPage, pictures) < 0) {
        if (iTriesLeft > 1) {
            QTimer::singleShot(kPickPause, this,
                               [=] { PickPictures(id, bIsMultiPage, iTriesLeft - 1); });
            return;
        }
        v4Log(QString("No pictures for group %1").arg(id), "PickPictures", __LINE__);
        pictures = {};
        pictures.iId = id; // the captures behind this one must not wait for ever
        pictures.bMultipage = bIsMultiPage;
    }
    if (!m_captures->Finish(pictures)) {
        ShowPictures(pictures);
        return;
    }
    while (const std::optional<Capture> capture = m_captures->TakeNext()) {
        CGraphicsModule *first = ShowPictures(capture->pictures);
        if (capture->iCardRun != 0)
            OnCardMergeMode(first, capture->bMultiPage, capture->iCardRun);
    }
}

// The tiles take the place of their task's placeholder. Answers the first of them.
CGraphicsModule *VidorraQTMainWindow::ShowPictures(const OneTaskPicture &pictures)
{
    QList<CGraphicsModule *> modules;
    for (const OnePicture &picture : pictures.listPictures)
        modules.append(NewGraphicsModule(picture));
    ListOf(pictures.bMultipage)->AddModules(modules, qMax(pictures.iId, -1));
    return modules.value(0);
}

void VidorraQTMainWindow::on_newModuleAdded(CGraphicsModule *pModule)
{
    connect(pModule, &CGraphicsModule::sg_doOCR, this, &VidorraQTMainWindow::on_doOCR);
    connect(pModule, &CGraphicsModule::sg_doOCRSelected, this,
            &VidorraQTMainWindow::on_doOCRSelected);
}
