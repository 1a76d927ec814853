#pragma once

#include "capture/ui/list/image_list_view.h"

#include <QScrollArea>
#include <QScrollBar>

// One of the main window's two lists: the tiles with a scroll bar that shows itself while the mouse
// is over them.
class CImageListWidget : public QScrollArea
{
    Q_OBJECT

public:
    explicit CImageListWidget(QWidget *parent = nullptr);

    // These do what the view's operations of the same names do.
    void SetModulePara(int w, int h, int iColMargin, int iRowMargin, bool bTitleVisible,
                       bool bCheckVisible, bool bPageNumberVisible);
    int AddModule(CGraphicsModule *pModule, int id);
    int AddModule(QString strPath, int id);
    int AddModule(QPixmap pixmap, int id);
    int AddModule(QImage image, int id);
    int AddModules(QList<CGraphicsModule *> modules, int id);
    void AddModules(QStringList paths, int id);
    void AddModules(QString strFolder, int id); // every file in it
    CGraphicsModule *GetModuleByTileId(quint64 iTileId);
    void ArrangeModules();
    void RemoveOneModule(CGraphicsModule *g);
    void RemoveModule(QString strPath);
    void RemoveModuleByIndex(int iIndex);
    void ReSortByPageNumber();
    QStringList GetAllFileName();
    QList<CGraphicsModule *> GetAllModule();
    QStringList GetAllSelectedFileName();
    QList<CGraphicsModule *> GetAllSelectedModule();
    void SetEmptyModuleCount(int iCount);
    void SetModuleImage(int iIndex, QString strPath);
    void SetModuleImage(int iIndex, QPixmap pixmap, QString strFileName);
    void SetModuleImage(int iIndex, QImage image, QString strFileName);
    void SetModuleTitle(int iIndex, QString strTitle);
    void SetModuleChecktable(int iIndex, bool bCheckable);
    void SetModuleChecked(int iIndex, bool bChecked);
    void AdjustListViewToParent();
    void DeleteSelected();

public slots:
    void GiveUpFileName(const QString &path);
    void SelectAll();
    void SelectNone();
    void ClearModules();
    void RemoveSelectedModule();

signals:
    void sg_newModuleAdded(CGraphicsModule *p);

protected:
    void enterEvent(QEvent *event) override;
    void leaveEvent(QEvent *event) override;

private slots:
    void SetListScrollBarMax(int iScrollBarMax);

private:
    void SetupUI();
    void CreateConnects();

    CImageListView *m_pImageListView = nullptr;
    QScrollBar *m_pScrollBar = nullptr;
};
