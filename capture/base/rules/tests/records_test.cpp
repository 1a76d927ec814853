#include "capture/base/rules/capture_rule.h"
#include "capture/base/rules/press.h"
#include "capture/base/rules/shared_settings.h"

#include <gtest/gtest.h>

// What an old user's file holds besides, and what somebody wrote by hand, survives.
TEST(Records, KeepWhatTheyDoNotKnow)
{
    const QJsonObject stored{{"BtnID", 3},
                             {"tamper", QJsonArray{1, 2}},
                             {"default_resolution", QJsonValue()},
                             {"JpgQuality", "high"}};
    auto rule = FromJson<CaptureRule>(stored);
    EXPECT_EQ(rule.id, 3);
    EXPECT_EQ(rule.jpegQuality, 90);
    rule.name = "Letters";
    const QJsonObject written = ToJson(rule);
    EXPECT_EQ(written["tamper"], stored["tamper"]);
    EXPECT_EQ(written["default_resolution"], QJsonValue());
    EXPECT_EQ(written["name"], "Letters");
    EXPECT_FALSE(written.contains("CustomFileName")) << "no rule is stored with one";
}

TEST(Records, ReadASwitchInAllItsForms)
{
    for (const QJsonValue &on : {QJsonValue(1), QJsonValue("1"), QJsonValue(true)})
        EXPECT_TRUE(FromJson<MarkingSettings>({{"tamper_proof", on}}).tamperProof.isOn);
    for (const QJsonValue &off : {QJsonValue(0), QJsonValue("0"), QJsonValue("x"), QJsonValue()})
        EXPECT_FALSE(FromJson<MarkingSettings>({{"tamper_proof", off}}).tamperProof.isOn);
}

// Half a rectangle would cut somewhere.
TEST(Records, TakeACutRectangleWholeOrNotAtAll)
{
    const auto read = [](const QJsonArray &values) {
        return FromJson<Press>({{"CutRect", values}}).cutRectangle;
    };
    ASSERT_TRUE(read({10, 20.5, 30, 40, -5}));
    EXPECT_EQ(read({10, 20.5, 30, 40, -5})->y, 20.5f);
    EXPECT_FALSE(read({10, 20, 30, 40}));
    EXPECT_FALSE(read({10, 20, "30", 40, 0}));
}
