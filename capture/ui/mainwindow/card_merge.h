#pragma once

#include "capture/base/rules/merge_order.h"

#include <QHash>
#include <QList>
#include <QObject>
#include <QPointer>

class Captures;
class CGraphicsModule;
class Configuration;
class ListPanel;

// Joins the two sides of identity cards into one picture. A run lasts from one choice of a card
// rule to the next choice of a rule; its captures are a first side, a second side, a first side,
// ...
class CardMerge : public QObject
{
    Q_OBJECT

public:
    CardMerge(const Configuration &config, ListPanel &lists, Captures &captures, QWidget &window);

    void BeginRun(bool bIsForCards); // a first side that was waiting for its second is forgotten
    int GetRun() const { return m_iRun; } // 0: the current rule is none for cards
    void ContinueRun(int iRun);           // the same rule was chosen again

    // For each capture of a run, in the order in which they were pressed.
    void AddSide(CGraphicsModule *pModule, bool bPages, int iRun);
    void Finish(const MergeMark &mark, bool bMerged);

signals:
    void Message(QString strText); // which side is next; empty: none

private:
    struct Side
    {
        QPointer<CGraphicsModule> pModule;
        bool bPages = false; // the list that it lies in
    };
    struct Pair
    {
        int iRun = 0;
        quint64 iFirstTile = 0; // 0: none
        Side side[2];
    };

    void ShowTip(const QString &strNews = QString());
    void MergeWaiting();
    bool Queue(int iPair, const Pair &pair);
    QString Barcode(const Pair &pair) const;
    bool GoesToPages() const;

    const Configuration &m_config;
    ListPanel &m_lists;
    Captures &m_captures;
    QWidget &m_window;

    int m_iRun = 0;
    int m_iLastRun = 0;
    int m_iLastPair = 0;
    Pair m_pair; // the one being captured
    QList<Pair> m_waiting;
    QHash<int, Pair> m_merging; // by their number
    bool m_bMerging = false;
};
