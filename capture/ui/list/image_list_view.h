#pragma once

#include "capture/ui/list/graphics_module.h"

#include <QImage>
#include <QJsonObject>
#include <QList>
#include <QListView>
#include <QPixmap>
#include <QStringList>

// The tiles of one task: first a placeholder, then the finished pictures in its place.
struct GraphicsModuleList
{
    int id = -1; // 1 to 65534
    QList<CGraphicsModule *> modules;
};

// The surface on which the tiles of a list lie in a grid. Owns its tiles and keeps the page numbers
// of the multi-page list: the checked tiles carry 1, 2, 3 and so on. Interface's thread only.
//
// Several changes in a row are laid out once, when control returns to the event loop;
// ArrangeModules does it at once.
class CImageListView : public QListView
{
    Q_OBJECT

public:
    explicit CImageListView(QWidget *parent);
    ~CImageListView() override;

    void SetModulePara(int w, int h, int iColMargin, int iRowMargin, bool bTitleVisible,
                       bool bCheckVisible, bool bPageNumberVisible);
    void SetModuleWidth(int w) { m_iModuleWidth = w; }
    void SetModuleHeight(int h) { m_iModuleHeight = h; }
    void SetModuleColMargin(int iMargin) { m_iColMargin = iMargin; }
    void SetModuleRowMargin(int iMargin) { m_iRowMargin = iMargin; }
    void SetTitleVisible(bool bVisible) { m_bTitleVisible = bVisible; }
    void SetCheckVisible(bool bVisible) { m_bCheckVisible = bVisible; }
    void SetPageNumberVisible(bool bVisible) { m_bPageNumberVisible = bVisible; }

    // With id -1 a new group at the end; otherwise the group's tiles are replaced, or a new group
    // is added when the group has gone meanwhile. Answers the group's id; -1 for no tiles.
    int AddModules(QList<CGraphicsModule *> modules, int id);
    int AddModules(QStringList paths, int id);
    int AddModule(CGraphicsModule *pModule, int id);
    int AddModule(QString strPath, int id);
    int AddModule(QPixmap pixmap, int id);
    int AddModule(QImage image, int id);
    static bool IsImageFile(QString strPath);

    int GetTotalModuleCount() const;
    CGraphicsModule *GetModuleByIndex(int iIndex);       // as they lie in the grid
    CGraphicsModule *GetModuleByTileId(quint64 iTileId); // null when the tile has gone
    CGraphicsModule *GetModuleByPageNumber(int iPageNumber);
    void ArrangeModules();
    void AdjustSizeToParent();

    // Another picture has this name from now on: the one before was taken away.
    void GiveUpFileName(const QString &path);

    void SelectAll();
    void SelectNone();
    QStringList GetAllFileName(); // of the checked tiles, in the order of the list
    QList<CGraphicsModule *> GetAllModule();
    QStringList GetAllSelectedFileName(); // of the checked tiles, in the order of a merge
    QList<CGraphicsModule *> GetAllSelectedModule();
    void ReSortByPageNumber();

    void RemoveSelectedModule(); // their files stay, also in the next three
    void RemoveModule(QString strPath);
    void RemoveModuleByIndex(int iIndex);
    void ClearModules();
    void SetEmptyModuleCount(int iCount); // frames that an empty list shows

    void SetModuleImage(int iIndex, QString strPath);
    void SetModuleImage(int iIndex, QPixmap pixmap, QString strFileName);
    void SetModuleImage(int iIndex, QImage image, QString strFileName);
    void SetModuleTitle(int iIndex, QString strTitle);
    void SetModuleChecktable(int iIndex, bool bCheckable);
    void SetModuleChecked(int iIndex, bool bChecked);

public slots:
    void RemoveOneModule(CGraphicsModule *g); // its file stays
    void on_changePageNumber(CGraphicsModule *g, QJsonObject jsData);
    void on_deleteSelected(); // with their files, after a question

signals:
    // New tiles lie below the window's edge: by how much the tiles are higher than it.
    void SendHeightCreatedMsg(int iThisHeight);
    void sg_newModule(CGraphicsModule *p);

protected:
    void moveEvent(QMoveEvent *event) override;

private slots:
    void SetModulePageNumer(CGraphicsModule *g);
    void CancelModulePageNumer(CGraphicsModule *g);

private:
    int NewGroupId();
    int FindGroup(int id) const; // position in m_groups, -1 when there is none
    void PrepareModule(CGraphicsModule *pModule);
    void Dispose(CGraphicsModule *pModule);
    void RemoveEmptyGroups();
    QList<CGraphicsModule *> AllModules() const;    // in the order of the list
    QList<CGraphicsModule *> ModulesInGrid() const; // empty frames last
    void ShowModulesInSight();
    void ArrangeLater();

    QList<GraphicsModuleList> m_groups;
    int m_iLastGroupId = 0;
    int m_iModuleWidth = 150;
    int m_iModuleHeight = 210;
    int m_iColMargin = 2;
    int m_iRowMargin = 2;
    bool m_bTitleVisible = false;
    bool m_bCheckVisible = false;
    bool m_bPageNumberVisible = false;
    int m_iNextPageNumber = 1;
    int m_iEmptyCount = 0; // the first tiles of the first group are that many empty frames
    bool m_bSelectingNone = false;
    bool m_bArrangePending = false;
    bool m_bModulesAdded = false; // since the last layout
};
