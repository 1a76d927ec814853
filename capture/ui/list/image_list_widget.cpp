#include "capture/ui/list/image_list_widget.h"

#include "capture/base/skin.h"

#include <QDir>

namespace
{

QString ScrollBarQss()
{
    return FillInSkin(
        "QScrollBar:vertical{width: 5px; border: none; margin: 0px; background: @scrollBar; "
        "border-radius: @scrollBarRadius;} "
        "QScrollBar::handle:vertical{background: @scrollBarHandle; min-height: 40px; "
        "border-radius: @scrollBarRadius;} "
        "QScrollBar::add-line:vertical, QScrollBar::sub-line:vertical{height: 0px; "
        "background: transparent;} "
        "QScrollBar::up-arrow:vertical, QScrollBar::down-arrow:vertical{width: 0px; "
        "height: 0px; background: transparent;}");
}

} // namespace

CImageListWidget::CImageListWidget(QWidget *parent) : QScrollArea(parent)
{
    SetupUI();
    CreateConnects();
}

void CImageListWidget::SetupUI()
{
    m_pImageListView = new CImageListView(this);
    m_pImageListView->setObjectName("m_pImageListView");
    m_pImageListView->setStyleSheet(
        FillInSkin("#m_pImageListView {border:0px; border-bottom: @listBorder;}"));
    setWidget(m_pImageListView);
    setStyleSheet(FillInSkin("CImageListWidget, CImageListView {background: @list; border: 0px;}"));
    m_pScrollBar = new QScrollBar(Qt::Vertical, this);
    m_pScrollBar->setStyleSheet(ScrollBarQss());
    setVerticalScrollBar(m_pScrollBar);
    setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
}

void CImageListWidget::CreateConnects()
{
    connect(m_pImageListView, &CImageListView::sg_newModule, this,
            &CImageListWidget::sg_newModuleAdded);
    connect(m_pImageListView, &CImageListView::SendHeightCreatedMsg, this,
            &CImageListWidget::SetListScrollBarMax);
}

// Brings the newest tiles into sight.
void CImageListWidget::SetListScrollBarMax(int iScrollBarMax)
{
    m_pScrollBar->setRange(0, iScrollBarMax);
    m_pScrollBar->setValue(iScrollBarMax);
}

void CImageListWidget::enterEvent(QEvent *event)
{
    setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    QScrollArea::enterEvent(event);
}

void CImageListWidget::leaveEvent(QEvent *event)
{
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    QScrollArea::leaveEvent(event);
}

void CImageListWidget::AddModules(QString strFolder, int id)
{
    const QDir folder(strFolder);
    QStringList paths;
    for (const QFileInfo &file : folder.entryInfoList(QDir::Files | QDir::NoSymLinks))
        paths.append(file.absoluteFilePath());
    AddModules(paths, id);
}

// ---- The view's operations

void CImageListWidget::SetModulePara(int w, int h, int iColMargin, int iRowMargin,
                                     bool bTitleVisible, bool bCheckVisible,
                                     bool bPageNumberVisible)
{
    m_pImageListView->SetModulePara(w, h, iColMargin, iRowMargin, bTitleVisible, bCheckVisible,
                                    bPageNumberVisible);
}

int CImageListWidget::AddModule(CGraphicsModule *pModule, int id)
{
    return m_pImageListView->AddModule(pModule, id);
}

int CImageListWidget::AddModule(QString strPath, int id)
{
    return m_pImageListView->AddModule(strPath, id);
}

int CImageListWidget::AddModule(QPixmap pixmap, int id)
{
    return m_pImageListView->AddModule(pixmap, id);
}

int CImageListWidget::AddModule(QImage image, int id)
{
    return m_pImageListView->AddModule(image, id);
}

int CImageListWidget::AddModules(QList<CGraphicsModule *> modules, int id)
{
    return m_pImageListView->AddModules(modules, id);
}

void CImageListWidget::AddModules(QStringList paths, int id)
{
    m_pImageListView->AddModules(paths, id);
}

CGraphicsModule *CImageListWidget::GetModuleByTileId(quint64 iTileId)
{
    return m_pImageListView->GetModuleByTileId(iTileId);
}

void CImageListWidget::ArrangeModules()
{
    m_pImageListView->ArrangeModules();
}

void CImageListWidget::RemoveOneModule(CGraphicsModule *g)
{
    m_pImageListView->RemoveOneModule(g);
}

void CImageListWidget::RemoveModule(QString strPath)
{
    m_pImageListView->RemoveModule(strPath);
}

void CImageListWidget::RemoveModuleByIndex(int iIndex)
{
    m_pImageListView->RemoveModuleByIndex(iIndex);
}

void CImageListWidget::ReSortByPageNumber()
{
    m_pImageListView->ReSortByPageNumber();
}

QStringList CImageListWidget::GetAllFileName()
{
    return m_pImageListView->GetAllFileName();
}

QList<CGraphicsModule *> CImageListWidget::GetAllModule()
{
    return m_pImageListView->GetAllModule();
}

QStringList CImageListWidget::GetAllSelectedFileName()
{
    return m_pImageListView->GetAllSelectedFileName();
}

QList<CGraphicsModule *> CImageListWidget::GetAllSelectedModule()
{
    return m_pImageListView->GetAllSelectedModule();
}

void CImageListWidget::SetEmptyModuleCount(int iCount)
{
    m_pImageListView->SetEmptyModuleCount(iCount);
}

void CImageListWidget::SetModuleImage(int iIndex, QString strPath)
{
    m_pImageListView->SetModuleImage(iIndex, strPath);
}

void CImageListWidget::SetModuleImage(int iIndex, QPixmap pixmap, QString strFileName)
{
    m_pImageListView->SetModuleImage(iIndex, pixmap, strFileName);
}

void CImageListWidget::SetModuleImage(int iIndex, QImage image, QString strFileName)
{
    m_pImageListView->SetModuleImage(iIndex, image, strFileName);
}

void CImageListWidget::SetModuleTitle(int iIndex, QString strTitle)
{
    m_pImageListView->SetModuleTitle(iIndex, strTitle);
}

void CImageListWidget::SetModuleChecktable(int iIndex, bool bCheckable)
{
    m_pImageListView->SetModuleChecktable(iIndex, bCheckable);
}

void CImageListWidget::SetModuleChecked(int iIndex, bool bChecked)
{
    m_pImageListView->SetModuleChecked(iIndex, bChecked);
}

void CImageListWidget::AdjustListViewToParent()
{
    m_pImageListView->AdjustSizeToParent();
}

void CImageListWidget::DeleteSelected()
{
    m_pImageListView->on_deleteSelected();
}

void CImageListWidget::GiveUpFileName(const QString &path)
{
    m_pImageListView->GiveUpFileName(path);
}

void CImageListWidget::SelectAll()
{
    m_pImageListView->SelectAll();
}

void CImageListWidget::SelectNone()
{
    m_pImageListView->SelectNone();
}

void CImageListWidget::ClearModules()
{
    m_pImageListView->ClearModules();
}

void CImageListWidget::RemoveSelectedModule()
{
    m_pImageListView->RemoveSelectedModule();
}
