#include "capture/ui/buttons_box.h"

#include <QShortcutEvent>
#include <QSignalSpy>
#include <gtest/gtest.h>

namespace
{

QJsonArray Rules(std::initializer_list<const char *> names)
{
    QJsonArray rules;
    for (const char *name : names)
        rules.append(QJsonObject{{"name", name}, {"BtnID", rules.size()}, {"show", false}});
    return rules;
}

} // namespace

TEST(ButtonsBox, ChecksOneButtonAndTellsItsRule)
{
    CButtonsBox box(nullptr, Rules({"White", "Book", "Card"}), 8);
    QSignalSpy clicked(&box, &CButtonsBox::sg_clicked);
    EXPECT_EQ(box.GetCurrentCheckedButton(7), 7);

    box.ClickButtonById(0);
    box.ClickButtonById(2);
    ASSERT_EQ(clicked.size(), 2);
    EXPECT_EQ(clicked[1][0].toJsonObject()["name"], "Card");
    EXPECT_EQ(clicked[1][1].toInt(), 2);
    EXPECT_EQ(box.GetCurrentCheckedButton(7), 2);

    box.ClickButtonById(5);
    EXPECT_EQ(clicked.size(), 2);
    EXPECT_EQ(box.GetCurrentCheckedButton(7), 7);
}

TEST(ButtonsBox, ChangesOneRuleAndGivesAllBack)
{
    CButtonsBox box(nullptr, Rules({"White", "Book"}), 1);
    box.RefreshButton(-1, {{"name", "nobody"}});
    box.RefreshButton(2, {{"name", "nobody"}});
    box.RefreshButton(1, {{"name", "Pages & more"}});
    QJsonArray rules;
    box.GetButtonsData(rules);
    ASSERT_EQ(rules.size(), 2);
    EXPECT_EQ(rules[0].toObject()["name"], "White");
    EXPECT_EQ(rules[1].toObject()["name"], "Pages & more");
}

// A new array replaces all buttons; their short-cuts must not stay behind and become ambiguous.
TEST(ButtonsBox, ShortCutsSelectTheButtonsOfTheNewestRules)
{
    CButtonsBox box(nullptr, Rules({"White", "Book"}), 8);
    box.SetShortCut();
    box.RefreshButtonsData(Rules({"Card", "Original", "Color"}));
    box.SetShortCut();
    QStringList keys;
    for (const QToolButton *button : box.findChildren<QToolButton *>())
        if (!button->isHidden())
            keys.append(button->shortcut().toString());
    EXPECT_EQ(keys, QStringList({"Ctrl+1", "Ctrl+2", "Ctrl+3"}));
}

// A capture may follow the short-cut at once, and has to follow the new rule.
TEST(ButtonsBox, ShortCutSelectsWithoutDelay)
{
    CButtonsBox box(nullptr, Rules({"White", "Book"}), 8);
    box.SetShortCut();
    QSignalSpy clicked(&box, &CButtonsBox::sg_clicked);
    QToolButton *book = box.findChildren<QToolButton *>().last();
    QShortcutEvent shortCut(book->shortcut(), 1);
    QCoreApplication::sendEvent(book, &shortCut);
    EXPECT_EQ(clicked.size(), 1);
    EXPECT_EQ(box.GetCurrentCheckedButton(-1), 1);
}
