#pragma once

#include "capture/base/rules/output_rule.h"

#include <QStringList>

enum MergeKind
{
    MERGE_NONE = -1, // a capture
    MERGE_TOP_BOTTOM = 0,
    MERGE_LEFT_RIGHT = 1,
    MERGE_PDF = 2,
    MERGE_TIF = 3,
    MERGE_OFD = 4
};

// What is told of a merge at its end, so that its sender knows it again.
struct MergeMark : JsonRecord
{
    bool isCard = false; // both sides of one
    std::optional<int> cardPair;
    std::optional<QString> failure; // why there is no merged file, if the operator can mend it

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("IsCardMerge", self.isCard);
        member("PairNumber", self.cardPair);
        member("Failure", self.failure);
    }
};

// Which saved pictures are joined into one new file, and how.
struct MergeOrder : OutputRule
{
    int kind = MERGE_NONE;
    QStringList sources;
    bool forPageList = false; // the list that gets the new tile
    int margin = 0;           // pixels between two pictures
    bool asA4 = false;        // both sides of a card on a sheet of paper
    MergeMark mark;

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        OutputRule::List(self, member);
        member("MultiType", self.kind);
        member("MultiSrc", self.sources);
        member("OutputMultiList", self.forPageList);
        member("MergeMargin", self.margin);
        member("MergeAsA4", self.asA4);
        MergeMark::List(self.mark, member);
    }
};

// An order that is none for a merge is one for a capture.
inline bool IsMerge(const QJsonObject &order)
{
    return FromJson<MergeOrder>(order).kind > MERGE_NONE;
}
