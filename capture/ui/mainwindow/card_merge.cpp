#include "capture/ui/mainwindow/card_merge.h"

#include "capture/base/log.h"
#include "capture/base/pictures_folder.h"
#include "capture/pipeline/output_name.h"
#include "capture/ui/list/image_list_widget.h"
#include "capture/ui/mainwindow/captures.h"
#include "capture/ui/mainwindow/configuration.h"
#include "capture/ui/mainwindow/list_panel.h"
#include "capture/ui/mainwindow/merges.h"
#include "capture/ui/tell.h"

#include <QApplication>
#include <QFile>
#include <QScopedValueRollback>

CardMerge::CardMerge(const Configuration &config, ListPanel &lists, Captures &captures,
                     QWidget &window)
    : m_config(config), m_lists(lists), m_captures(captures), m_window(window)
{
    connect(&captures, &Captures::CardSideShown, this, &CardMerge::AddSide);
}

void CardMerge::BeginRun(bool bIsForCards)
{
    m_iRun = bIsForCards ? ++m_iLastRun : 0;
    ShowTip();
}

void CardMerge::ContinueRun(int iRun)
{
    if (m_iRun == 0 || iRun == 0)
        return;
    m_iRun = iRun;
    ShowTip();
}

void CardMerge::ShowTip(const QString &strNews)
{
    if (m_iRun == 0) {
        emit Message(QString());
        return;
    }
    const bool hasFirst = m_pair.iRun == m_iRun && m_pair.side[0].pModule;
    emit Message(strNews + (hasFirst ? tr("Please fix second side of the card")
                                     : tr("Please fix first side of the card")));
}

void CardMerge::AddSide(CGraphicsModule *pModule, bool bPages, int iRun)
{
    if (!pModule || !pModule->HasFile()) // the operator captures that side again
        return;
    if (m_pair.iRun != iRun || !m_pair.side[0].pModule) {
        const quint64 tile = pModule->GetTileId();
        m_pair = {iRun, tile, {{pModule, bPages}, {}}};
        // The operator may remove it and begin anew.
        connect(pModule, &QObject::destroyed, this, [this, tile] {
            if (m_pair.iFirstTile != tile)
                return;
            m_pair = {};
            ShowTip();
        });
    } else {
        m_pair.side[1] = {pModule, bPages};
        m_waiting.append(m_pair);
        m_pair = {};
    }
    ShowTip();
    MergeWaiting();
}

// One after the other, since each may ask for a name.
void CardMerge::MergeWaiting()
{
    if (m_bMerging)
        return;
    const bool asks = Section<MergeSettings>(m_config.Settings()).nameRule == CUSTOM_NAME;
    if (asks && QApplication::activeModalWidget()) {
        AfterOtherDialogs(this, [this] { MergeWaiting(); });
        return;
    }
    const QScopedValueRollback<bool> merging(m_bMerging, true);
    while (!m_waiting.isEmpty()) {
        const Pair pair = m_waiting.first();
        const int number = ++m_iLastPair;
        if (Queue(number, pair))
            m_merging[number] = pair;
        else
            emit Message(tr("Merge Image Failed"));
        m_waiting.removeFirst();
    }
}

bool CardMerge::Queue(int iPair, const Pair &pair)
{
    MergeOrder order;
    for (const Side &side : pair.side) {
        order.sources.append(side.pModule ? side.pModule->GetFileName() : QString());
        if (!QFile::exists(order.sources.last())) {
            LogError(QString("File%1: %2 is not exist, card merge failed.")
                         .arg(QString::number(order.sources.size()), order.sources.last()));
            return false;
        }
    }
    const auto settings = Section<MergeSettings>(m_config.Settings());
    order.folder = kCardFolder.In(settings, GetImageRootDir);
    order.nameRule = CUSTOM_NAME;
    order.customName = Barcode(pair);
    if (order.customName->isEmpty() && !Merges::TakeNaming(settings, order, m_window))
        return false;
    order.kind = settings.cardMergeType == 1 ? MERGE_LEFT_RIGHT : MERGE_TOP_BOTTOM;
    order.forPageList = GoesToPages();
    order.margin = settings.topBottomMargin;
    order.asA4 = settings.asA4.value_or(false);
    order.mark.isCard = true;
    order.mark.cardPair = iPair;
    return m_captures.Add(order);
}

// The first of the card's barcodes that can be a name, when cards are named by them. The second
// side counts only when the first has none.
QString CardMerge::Barcode(const Pair &pair) const
{
    if (!Section<BarcodeSettings>(m_config.Settings()).nameFiles)
        return QString();
    for (const Side &side : pair.side) {
        QString text;
        if (side.pModule && side.pModule->GetBarcodeResult(text))
            return UsableNames(text.split('\n')).value(0);
    }
    return QString();
}

bool CardMerge::GoesToPages() const
{
    const int list = Section<MergeSettings>(m_config.Settings()).cardOutputList;
    if (list == 0)
        return m_lists.ShowsPages();
    if (list != 1 && list != 2)
        LogError(QString("Unknown output list : %1").arg(list));
    return list != 1;
}

void CardMerge::Finish(const MergeMark &mark, bool bMerged)
{
    const Pair pair = m_merging.take(mark.cardPair.value_or(0));
    if (!bMerged)
        return; // both sides stay, so that nothing is lost
    if (Section<MergeSettings>(m_config.Settings()).removeSingleCards)
        for (const Side &side : pair.side)
            if (side.pModule)
                m_lists.Of(side.bPages)->RemoveOneModule(side.pModule);
    ShowTip(tr("Merge Finished,"));
}
