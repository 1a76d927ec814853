#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/pipeline/imagepro.h"
#include "capture/ui/list/image_list_widget.h"

#include <QApplication>
#include <QFile>
#include <QJsonArray>
#include <QLabel>
#include <QScopedValueRollback>

namespace
{

constexpr int kNameByDialog = 2; // "FileNameRule"
constexpr int kDialogPause = 500;

} // namespace

// A card rule begins a new run of cards: a first side that was waiting for its second is forgotten.
void VidorraQTMainWindow::CheckCardMergeMode()
{
    m_iCardRun = m_jsCurrentRule["CardMerge"].toBool() ? ++m_iLastCardRun : 0;
    ShowCardTip();
}

void VidorraQTMainWindow::ShowCardTip(const QString &strNews)
{
    if (m_iCardRun == 0) {
        RefreshCardMergeTooltip(true, "");
        return;
    }
    const bool hasFirst = m_cardPair.iCardRun == m_iCardRun && m_cardPair.side[0].pModule;
    RefreshCardMergeTooltip(false, strNews + (hasFirst ? tr("Please fix second side of the card")
                                                       : tr("Please fix first side of the card")));
}

// Called for each capture of a card rule, in the order in which they were pressed.
void VidorraQTMainWindow::OnCardMergeMode(CGraphicsModule *pModule, bool bIsMultiPage, int iCardRun)
{
    if (!pModule)
        return;
    if (m_cardPair.iCardRun != iCardRun || !m_cardPair.side[0].pModule) {
        m_cardPair = {iCardRun, {{pModule, bIsMultiPage}, {}}};
        // The operator may remove it and begin anew.
        connect(pModule, &QObject::destroyed, this, [this, pModule] {
            const QPointer<CGraphicsModule> &first = m_cardPair.side[0].pModule;
            // A widget tells of its end before it is gone from the pointers to it.
            if (m_cardPair.iCardRun == 0 || (first && first != pModule))
                return;
            m_cardPair = {};
            ShowCardTip();
        });
    } else {
        m_cardPair.side[1] = {pModule, bIsMultiPage};
        m_waitingCardPairs.append(m_cardPair);
        m_cardPair = {};
    }
    ShowCardTip();
    MergeWaitingCards();
}

// One after the other, since each may ask for a name.
void VidorraQTMainWindow::MergeWaitingCards()
{
    if (m_bMergingCards)
        return;
    const bool asks = Settings("MergeSavePath")["FileNameRule"].toInt() == kNameByDialog;
    if (asks && QApplication::activeModalWidget()) {
        QTimer::singleShot(kDialogPause, this, &VidorraQTMainWindow::MergeWaitingCards);
        return;
    }
    const QScopedValueRollback<bool> merging(m_bMergingCards, true);
    while (!m_waitingCardPairs.isEmpty()) {
        const CardPair pair = m_waitingCardPairs.first();
        const int number = ++m_iLastCardPair;
        if (QueueCardMerge(number, pair))
            m_mergingPairs[number] = pair;
        else
            RefreshCardMergeTooltip(false, tr("Merge Image Failed"));
        m_waitingCardPairs.removeFirst();
    }
}

bool VidorraQTMainWindow::QueueCardMerge(int iPair, const CardPair &pair)
{
    QStringList files;
    for (const CardSide &side : pair.side) {
        files.append(side.pModule ? side.pModule->GetFileName() : QString());
        if (!QFile::exists(files.last())) {
            v4Log(QString("File%1: %2 is not exist, card merge failed.")
                      .arg(QString::number(files.size()), files.last()),
                  "OnCardMergeMode", __LINE__);
            return false;
        }
    }
    const QJsonObject settings = Settings("MergeSavePath");
    QString name = GetMergedFileName(settings);
    if (name.isEmpty())
        return false;
    const QString barcode = CardBarcode(pair);
    if (!barcode.isEmpty())
        name = barcode;

    QJsonObject task;
    task["CustomFileName"] = name;
    task["MultiSrc"] = QJsonArray::fromStringList(files);
    task["MultiType"] = settings["CardMergeType"].toInt() == 1 ? 1 : 0;
    task["OutputMultiList"] = IsMergedCardForMultiPageList();
    task["SavePath"] = MergeFolder("MergeCardSavePath", "cards");
    task["MergeMargin"] = settings["tbMargin"].toInt();
    task["FileNameRule"] = 2; // "CustomFileName"
    task["MergeAsA4"] = settings["MergeAsA4"].toBool();
    task["FileType"] = 0;
    task["IsCardMerge"] = true;
    task["PairNumber"] = iPair; // comes back with the result
    return AddImageTask(cv::Mat(), task);
}

// The card's barcode, when cards are named by it and it can be a name. The second side counts only
// when the first has none.
QString VidorraQTMainWindow::CardBarcode(const CardPair &pair) const
{
    if (!Settings("BarcodeSetting")["BarcodeAsFileName"].toBool())
        return QString();
    for (const CardSide &side : pair.side) {
        QString text;
        if (side.pModule && side.pModule->GetBarcodeResult(text))
            return CSingleImageProThread::IsLegalFileName(text, 260) ? text : QString();
    }
    return QString();
}

bool VidorraQTMainWindow::IsMergedCardForMultiPageList() const
{
    const int list = Settings("MergeSavePath")["CardOutputList"].toInt();
    if (list == 0)
        return m_bIsMultiPageList;
    if (list != 1 && list != 2)
        v4Log(QString("Error: Unknown output list : %1").arg(list), "OnCardMergeMode", __LINE__);
    return list != 1;
}

void VidorraQTMainWindow::FinishCardPair(int iPair, bool bMerged)
{
    const CardPair pair = m_mergingPairs.take(iPair);
    if (!bMerged)
        return; // both sides stay, so that nothing is lost
    if (Settings("MergeSavePath")["RemoveSingleCard"].toBool())
        for (const CardSide &side : pair.side)
            if (side.pModule)
                ListOf(side.bIsMultiPage)->RemoveOneModule(side.pModule);
    ShowCardTip(tr("Merge Finished,"));
}

void VidorraQTMainWindow::RefreshCardMergeTooltip(bool bHide, QString strText)
{
    QLabel *label = m_pLabelCardMerge;
    if (bHide) {
        label->hide();
        return;
    }
    if (!strText.isEmpty())
        label->setText(strText);
    label->adjustSize();
    label->move((width() - label->width()) / 2, 2);
    label->show();
    label->raise();
}
