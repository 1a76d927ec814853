#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/settings.h"
#include "capture/base/widgets/button_group.h"
#include "capture/base/ztool.h"
#include "capture/ui/list/image_list_widget.h"

#include <QCoreApplication>
#include <QDesktopServices>
#include <QFileDialog>
#include <QFileInfo>
#include <QUrl>
#include <algorithm>

void VidorraQTMainWindow::on_imageListChange(int index)
{
    if (m_bIsMultiPageList == (index != 0))
        return;
    m_bIsMultiPageList = index != 0;
    m_pSingleList->setVisible(!m_bIsMultiPageList);
    m_pMultiPagePanel->setVisible(m_bIsMultiPageList);
    ListOf(m_bIsMultiPageList)->ArrangeModules();
    AdjustFloatButtonPos();
}

void VidorraQTMainWindow::on_changeImageList()
{
    m_pListSelector->ClickButtonByIndex(m_pListSelector->GetCurrentIndex() == 0 ? 1 : 0);
}

void VidorraQTMainWindow::on_refreshImageListByPageNumber()
{
    m_pMultiPageList->ReSortByPageNumber();
}

void VidorraQTMainWindow::on_importImage()
{
    QStringList files = QFileDialog::getOpenFileNames(this, tr("Select import image files"),
                                                      FromJson<OutputRule>(m_jsCurrentRule).folder,
                                                      tr("Images (*.jpg *.jpeg *.png *.bmp)"));
    for (const QString &known : m_pMultiPageList->GetAllFileName())
        files.removeAll(known);
    if (!files.isEmpty())
        m_pMultiPageList->AddModules(files, -1);
}

void VidorraQTMainWindow::on_cleanModule()
{
    if (!m_bIsMultiPageList)
        return;
    const QList<CGraphicsModule *> modules = m_pMultiPageList->GetAllSelectedModule();
    if (modules.isEmpty())
        return;
    if (std::any_of(modules.begin(), modules.end(),
                    [](CGraphicsModule *module) { return module->IsOCRWaiting(); }))
        Tell("", tr("There some ocr task is going now, can not do remove operation currently."));
    else
        m_pMultiPageList->RemoveSelectedModule();
}

void VidorraQTMainWindow::on_deleteSelectedModule()
{
    if (m_bIsMultiPageList)
        m_pMultiPageList->DeleteSelected();
}

void VidorraQTMainWindow::on_help()
{
    const QString name =
        g_strHelpFile.empty() ? "User's_Manual_CN.pdf" : QString::fromStdString(g_strHelpFile);
    const QFileInfo manual(QCoreApplication::applicationDirPath() + "/" + name);
    if (manual.isFile())
        QDesktopServices::openUrl(QUrl::fromLocalFile(manual.absoluteFilePath()));
    else
        Tell(tr("error"), tr("Can not find user's manual : %1.").arg(manual.fileName()));
}

void VidorraQTMainWindow::on_check_tamper_proof()
{
    const QString path = GetInputFileNameByPopDlg();
    if (!path.isEmpty())
        Tell("", ZTool::CheckFileTamperProof(path) ? tr("file is ok") : tr("file is not ok"));
}
