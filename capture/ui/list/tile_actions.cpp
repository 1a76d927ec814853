#include "capture/ui/list/graphics_module.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/style.h"
#include "capture/ui/list/large_picture.h"
#include "capture/ui/list/list_colors.h"
#include "capture/ui/list/page_number_dialog.h"
#include "capture/ui/list/picture_loader.h"
#include "capture/ui/list/result_buttons.h"
#include "capture/ui/open_file.h"
#include "common/safe_file.h"

#include <QDir>
#include <QFile>
#include <QFileDialog>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QScreen>
#include <QVBoxLayout>
#include <functional>

// What the operator does with a tile: its menu, its file, and the large view beside it.

namespace
{

QString MenuQss()
{
    return QString("#m_pMenu{color: %1; background: %2; border: 0px; padding: 6px 0px;} "
                   "#m_pMenu::item{background: transparent; padding-left: 12px; margin: 0px 10px; "
                   "min-height: 25px; min-width:130px;} "
                   "#m_pMenu::item:selected{background: rgb(42,108,250); color: rgb(245,245,245);}")
        .arg(ListColors::OfSkin().text.name(), ListColors::OfSkin().list.name());
}

bool RemoveIfExists(const QString &path)
{
    return !QFileInfo::exists(path) || QFile::remove(path);
}

// A line for a file's name above OK and Cancel; with a button beside it that looks for the file, if
// the caller can browse.
class FileNameDialog : public ZBaseDialog
{
public:
    FileNameDialog(const QString &title, int iEditWidth, std::function<QString()> browse = {})
        : ZBaseDialog(g_iUiStyle, nullptr), edit(new QLineEdit(this))
    {
        setWindowTitle(title);
        edit->setMaxLength(260);
        edit->setMinimumWidth(iEditWidth);
        auto *name = new QHBoxLayout;
        name->addWidget(new QLabel(CGraphicsModule::tr("File Name:"), this));
        name->addWidget(edit);
        if (browse)
            AddButton(name, CGraphicsModule::tr("Browse"),
                      [this, browse] { edit->setText(browse()); });
        auto *buttons = new QHBoxLayout;
        AddButton(buttons, CGraphicsModule::tr("OK"), [this] { accept(); })->setDefault(true);
        AddButton(buttons, CGraphicsModule::tr("Cancel"), [this] { reject(); });
        auto *content = new QVBoxLayout;
        content->setMargin(15);
        content->setSpacing(15);
        content->addLayout(name);
        content->addLayout(buttons);
        DressDialog(this, content);
    }

    QLineEdit *edit;

private:
    QPushButton *AddButton(QLayout *row, const QString &text, const std::function<void()> &click)
    {
        auto *button = new QPushButton(text, this);
        connect(button, &QPushButton::clicked, this, click);
        row->addWidget(button);
        return button;
    }
};

} // namespace

// ---- Menu

void CGraphicsModule::CreateRBDMenu()
{
    m_pMenu = new QMenu(this);
    m_pMenu->setObjectName("m_pMenu");
    m_pMenu->setStyleSheet(MenuQss());
    m_pActionOpen = m_pMenu->addAction(QString(), this, &CGraphicsModule::ShowEditWidget);
    m_pMenu->addAction(tr("&Open Image Directory"), this, &CGraphicsModule::OpenImageDir);
    m_pActionDelete = m_pMenu->addAction(tr("&Delete File"), this, &CGraphicsModule::on_deleteFile);
    m_pActionDeleteSelected = m_pMenu->addAction(tr("Delete File(Selected)"), this,
                                                 &CGraphicsModule::sg_deleteSelectedFile);
    m_pActionChangePage = m_pMenu->addAction(tr("&Change Page Order"), this,
                                             &CGraphicsModule::ShowChangeMultiPageIdxDialog);
    m_pMenu->addAction(tr("&Rename"), this, &CGraphicsModule::on_rename);

    // Ready for use, but the menu doesn't offer these.
    const auto spare = [this](const QString &text, auto slot) {
        auto *action = new QAction(text, m_pMenu);
        connect(action, &QAction::triggered, this, slot);
        return action;
    };
    m_pActionPrint = spare(tr("&Print Image"), &CGraphicsModule::PrintImage);
    m_pActionReplace = spare(tr("&Replace Image"), &CGraphicsModule::on_replaceImage);
    m_pActionDoOCR = spare(tr("&Do OCR"), &CGraphicsModule::on_doOCR);
    m_pActionDoOCRSelected = spare(tr("Do OCR (Selected)"), &CGraphicsModule::sg_doOCRSelected);
}

void CGraphicsModule::RefreshRBDMenu()
{
    const bool canDelete = !IsOCRWaiting();
    m_pActionOpen->setText(m_bEditEnabled ? tr("&Edit") : tr("&Open"));
    m_pActionDelete->setVisible(canDelete);
    m_pActionDeleteSelected->setVisible(m_bChecked && canDelete);
    m_pActionChangePage->setVisible(m_bChecked);

    const QString suffix = QFileInfo(m_strFileName).suffix().toLower();
    const bool isDocument = suffix == "docx" || suffix == "pdf";
    const bool isForOCR = suffix == "jpg" || suffix == "png" || suffix == "bmp";
    m_pActionPrint->setVisible(!isDocument);
    m_pActionReplace->setVisible(!isDocument);
    m_pActionDoOCR->setText(m_bChecked ? tr("Do OCR (This)") : tr("&Do OCR"));
    m_pActionDoOCR->setVisible(isForOCR);
    m_pActionDoOCRSelected->setVisible(isForOCR && m_bChecked);
}

void CGraphicsModule::ShowRBDMenu()
{
    if (IsEmpty())
        return;
    if (!m_pMenu)
        CreateRBDMenu();
    RefreshRBDMenu();
    DelLargePic();
    m_pMenu->popup(QCursor::pos());
}

void CGraphicsModule::ShowEditWidget()
{
    if (IsEmpty())
        return;
    if (QFileInfo::exists(m_strFileName))
        OpenLocalFile(m_strFileName);
    else
        QMessageBox::information(nullptr, tr("error"),
                                 tr("file does not exist: \n%1").arg(m_strFileName));
}

void CGraphicsModule::OpenImageDir()
{
    if (QFileInfo::exists(m_strFileName))
        OpenLocalFile(QFileInfo(m_strFileName).absolutePath());
}

void CGraphicsModule::ShowChangeMultiPageIdxDialog()
{
    const QPointer<CGraphicsModule> self(this);
    ZChangePageNumberDialog dialog(g_iUiStyle, nullptr);
    dialog.SetCurrentPageNumber(m_iPageNumber);
    if (dialog.exec() != QDialog::Accepted || !self)
        return;
    QJsonObject data;
    dialog.GetData(data);
    emit sg_changePageNumber(this, data);
}

// ---- Deleting

void CGraphicsModule::on_deleteFile()
{
    if (DeleteImageFile())
        emit SendRemoveThis(this);
    else
        QMessageBox::information(nullptr, tr("Error"),
                                 tr("Can not delete file: \n%1").arg(m_strFileName));
}

bool CGraphicsModule::DeleteImageFile()
{
    if (IsOCRWaiting() || !RemoveIfExists(m_strFileName))
        return false;
    if (m_pRectButtonList)
        for (const QString &file : m_pRectButtonList->GetResultFiles())
            if (!RemoveIfExists(file))
                v4Log(QString("Can not delete file: %1").arg(file), "DeleteImageFile", __LINE__);
    return true;
}

// ---- Renaming

void CGraphicsModule::on_rename()
{
    if (!QFileInfo::exists(m_strFileName)) {
        const QString message = tr("Current file (%1) is not exist").arg(m_strFileName);
        QMessageBox::information(nullptr, tr("Error"), message);
        v4Log(message, "on_rename", __LINE__);
        return;
    }
    const QPointer<CGraphicsModule> self(this);
    const QString path = AskForNewName();
    if (path.isEmpty() || !self || Rename(path))
        return;
    const QString message = tr("Error: rename failed : %1").arg(path);
    v4Log(message, "on_rename", __LINE__);
    QMessageBox::information(nullptr, tr("Error"), message);
}

// The new path in the same folder; empty when the operator thinks better of it.
QString CGraphicsModule::AskForNewName()
{
    const QFileInfo current(m_strFileName);
    FileNameDialog dialog(tr("Enter new file name"), 250);
    QLineEdit *edit = dialog.edit;
    edit->setValidator(new QRegularExpressionValidator(QRegularExpression("[^/]*"), edit));
    for (;;) {
        edit->setText(current.fileName());
        edit->setSelection(0, current.completeBaseName().size());
        edit->setFocus();
        if (dialog.exec() != QDialog::Accepted)
            return QString();
        const QFileInfo wanted(current.absolutePath() + "/" + edit->text());
        if (wanted.exists())
            QMessageBox::information(nullptr, tr("Error"), tr("File exist, rename again."));
        else if (wanted.suffix().compare(current.suffix(), Qt::CaseInsensitive) != 0)
            QMessageBox::information(nullptr, tr("Error"),
                                     tr("Different file type, please rename again."));
        else
            return wanted.filePath();
    }
}

bool CGraphicsModule::Rename(QString strNewPath)
{
    if (strNewPath.isEmpty() || !MoveToFreeName(QFile::encodeName(m_strFileName).toStdString(),
                                                QFile::encodeName(strNewPath).toStdString()))
        return false;
    SetFileName(strNewPath);
    SetTitle(QFileInfo(strNewPath).fileName());
    return true;
}

// ---- What no menu offers

// Shows another file from now on; no file on the disk changes.
void CGraphicsModule::on_replaceImage()
{
    const QPointer<CGraphicsModule> self(this);
    FileNameDialog dialog(tr("Enter replace file name"), 150,
                          [&dialog, folder = QFileInfo(m_strFileName).absolutePath()] {
                              return QFileDialog::getOpenFileName(
                                  &dialog, tr("select image file"), folder,
                                  tr("Images (*.jpg *.jpeg *.png *.bmp)"));
                          });
    while (dialog.exec() == QDialog::Accepted) {
        const QString path = dialog.edit->text();
        if (!QFileInfo(path).isFile()) {
            QMessageBox::information(nullptr, tr("Error"), tr("No file exist."));
            continue;
        }
        if (self)
            SetImage(path);
        return;
    }
}

void CGraphicsModule::on_doOCR()
{
    emit sg_doOCR(this);
}

void CGraphicsModule::PrintImage() {} // there is no printing

// ---- The large view

void CGraphicsModule::ShowLargePic()
{
    if (!m_bLargePicEnabled || m_pLargePic)
        return;
    const QRect desktop = screen()->geometry();
    const QSize room(desktop.width() / 2 - width(), int(0.8 * desktop.height()));
    g_pCurrentShowLargePicModule = this; // until the mouse leaves, also while the file is read
    PictureLoader::Load(
        m_strFileName,
        [room](QSize picture) {
            return picture.width() > room.width() || picture.height() > room.height()
                       ? picture.scaled(room, Qt::KeepAspectRatio)
                       : picture;
        },
        this,
        [this, desktop](QImage picture) {
            if (picture.isNull() || m_pLargePic || g_pCurrentShowLargePicModule != this)
                return;
            const QPoint tile = mapToGlobal(QPoint(0, 0));
            const int lowest = desktop.top() + int(0.9 * desktop.height()) - picture.height();
            int left = tile.x() + width();
            if (left + picture.width() > desktop.right())
                left = tile.x() - picture.width();
            m_pLargePic = new CLargePicViewWidget(this, &picture);
            // Takes neither the keyboard nor the mouse from the main window.
            m_pLargePic->setWindowFlags(Qt::ToolTip | Qt::FramelessWindowHint |
                                        Qt::WindowTransparentForInput);
            m_pLargePic->move(left, qMin(tile.y(), lowest));
            m_pLargePic->show();
        });
}

void CGraphicsModule::DelLargePic()
{
    if (g_pCurrentShowLargePicModule == this)
        g_pCurrentShowLargePicModule = nullptr;
    if (m_pLargePic) {
        m_pLargePic->hide();
        m_pLargePic->deleteLater();
        m_pLargePic.clear();
    }
}

void CGraphicsModule::EmptyShowLargePicModule()
{
    g_pCurrentShowLargePicModule = nullptr;
}
