#include "capture/ui/last_act.h"

#include <gtest/gtest.h>

namespace
{

struct Workshop
{
    ~Workshop() { fputs("The tools are gone. ", stderr); }
};

void EndSuddenly(bool actsTwice)
{
    const LastAct lastAct([=] {
        fputs("All is saved.", stderr);
        if (actsTwice)
            exit(0);
    });
    static Workshop workshop; // made after it, as many things are
    exit(0);
}

} // namespace

TEST(LastAct, ComesBeforeAnythingIsDestroyedAndIsTheLast)
{
    for (const bool actsTwice : {false, true})
        EXPECT_EXIT(EndSuddenly(actsTwice), testing::ExitedWithCode(1), "^All is saved.$");
}

TEST(LastAct, IsLeftOutWhereTheProgramEndsInGoodOrder)
{
    const auto end = [] {
        {
            const LastAct lastAct([] { fputs("Too late.", stderr); });
        }
        exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "^$");
}
