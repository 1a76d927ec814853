#include "capture/ui/last_act.h"

#include <gtest/gtest.h>

namespace
{

struct Workshop
{
    ~Workshop() { fputs("The tools are gone. ", stderr); }
};

void EndSuddenly(bool asksSomebody)
{
    static int calls = 0;
    const LastAct lastAct([=] {
        if (++calls == 1 && asksSomebody) {
            fputs("A question. ", stderr);
            exit(0);
        }
        fputs("All is saved.", stderr);
    });
    static Workshop workshop; // made after it, as many things are
    exit(0);
}

} // namespace

TEST(LastAct, ComesBeforeAnythingIsDestroyedAndIsTheLast)
{
    EXPECT_EXIT(EndSuddenly(false), testing::ExitedWithCode(1), "^All is saved.$");
}

TEST(LastAct, GoesOnWhenItIsInterrupted)
{
    EXPECT_EXIT(EndSuddenly(true), testing::ExitedWithCode(1), "^A question. All is saved.$");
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
