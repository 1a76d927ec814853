#include "capture/base/cipher_keys.h"
#include "capture/camera/discovery/camera_kinds.h"
#include "capture/camera/profile/device_license_manager.h"
#include "testkit/temporary_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::FieldsAre;
using testing::Pair;

namespace
{

const char kTable[] = R"({"products":[
    {"vid":"0ABC","pid":"12EF","deviceType":"DOC","defaultValues":[3264,2448,1],
     "fakeResolutions":[[4000,3000],[1,2,3],"x",[640,480]]},
    {"vid":"0ABC","pid":"12EF","deviceType":"POR"},
    {"vid":"0001","pid":"0001","deviceType":"ADV"},
    {"vid":"0001","pid":"0001","fakeResolutions":[[800,600]],"defaultValues":[1,2,3]},
    {"vid":"0002","pid":"0002","fakeResolutions":7,"defaultValues":[1,2]},
    {"vid":"0002","pid":"0002","fakeResolutions":[[800,600]]},
    17, {"vid":3,"pid":null}],
  "solutions":[
    {"solutionTypeName":"A","parameters":{"brightness":[-64,64,1,0,0],"sharpness":[0,6,1,3,0]}},
    {"solutionTypeName":"B","parameters":{"brightness":[-64,64,1,0,9],"sharpness":[0,7,1,3,0]}},
    {"solutionTypeName":"A","parameters":{"brightness":[-64,64,1,0,0]}},
    {"solutionTypeName":"C","parameters":5}, null],
  "solutionDictionary":[{"ID":16,"name":"A"},{"ID":16,"name":"Later"},{"ID":"17","name":"B"}]})";

tagHardwareSolutionParameter Control(const std::string &name, int minimum, int maximum, int step,
                                     int defaultValue)
{
    return {name, minimum, maximum, defaultValue, step, 0};
}

class DeviceProfile : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(0, profile.SetLicenseContent(kTable)); }

    std::string Content()
    {
        std::string text;
        profile.GetLicenseContent(text, false);
        return text;
    }

    CDeviceLicenseManager profile;
};

} // namespace

TEST_F(DeviceProfile, SurvivesItsFile)
{
    const TemporaryFolder folder;
    const std::string path = folder / "new/license.vd";
    ASSERT_EQ(0, profile.SaveLicense(path, ProfileFileKey()));
    EXPECT_EQ(std::string::npos, ReadWhole(path).find("products"));
    CDeviceLicenseManager read;
    EXPECT_EQ(0, read.LoadLicense(path, ProfileFileKey()));
    std::string text;
    read.GetLicenseContent(text, false);
    EXPECT_EQ(Content(), text);

    EXPECT_EQ(-20995, read.LoadLicense(path, "otherkey"));
    EXPECT_EQ(-20999, read.LoadLicense(folder / "none", ProfileFileKey()));
    std::ofstream(folder / "empty").flush();
    EXPECT_EQ(-20998, read.LoadLicense(folder / "empty", ProfileFileKey()));
    EXPECT_EQ(-20993, CDeviceLicenseManager().SaveLicense(path, ProfileFileKey()));
    EXPECT_EQ(-20993, profile.SaveLicense("/proc/none/license.vd", ProfileFileKey()));
}

TEST_F(DeviceProfile, RefusesOtherTexts)
{
    const std::string before = Content();
    for (const char *text : {"", "{", "{\"products\":[],\"solutions\":[]} x"}) {
        EXPECT_EQ(-20995, profile.SetLicenseContent(text));
        EXPECT_EQ(before, Content());
    }
    for (const char *text : {"[]", "{\"products\":[]}", "{\"solutions\":[]}"}) {
        EXPECT_EQ(-20995, profile.SetLicenseContent(text));
        std::string type = "as it was";
        EXPECT_FALSE(profile.GetProductType("0ABC", "12EF", type));
        EXPECT_EQ("as it was", type);
    }
}

TEST_F(DeviceProfile, AnswersForProducts)
{
    std::string type;
    tagResolution size;
    std::vector<tagResolution> extra;
    ASSERT_TRUE(profile.SearchProduct("0abc", "12ef", type, size, extra));
    EXPECT_EQ("DOC", type);
    EXPECT_THAT(size, FieldsAre(3264, 2448, 1, true));
    EXPECT_THAT(extra,
                ElementsAre(FieldsAre(4000, 3000, 200, true), FieldsAre(640, 480, 200, true)));

    EXPECT_TRUE(profile.GetProductType("0001", "0001", type));
    EXPECT_EQ("ADV", type);
    EXPECT_TRUE(profile.GetProductDefaultValue("0001", "0001", size));      // from the second entry
    EXPECT_FALSE(profile.GetProductFakeResolutions("0001", "0001", extra)); // the first has none
    EXPECT_TRUE(extra.empty());
    EXPECT_TRUE(profile.GetProductFakeResolutions("0002", "0002", extra)); // the first is broken
    EXPECT_FALSE(profile.GetProductDefaultValue("0002", "0002", size));
    EXPECT_FALSE(profile.GetProductType(" 0ABC", "12EF", type));
}

// A profile hides every camera that it doesn't list, so the one to start from lists them all.
TEST_F(DeviceProfile, ListsEveryBuiltInCamera)
{
    ASSERT_EQ(0, profile.SetLicenseContent(ReadWhole(DEVICE_PROFILE)));
    for (const CameraKind *kind : {&kDocumentKind, &kPorKind, &kAdvKind, &kPorIrKind, &kAdvIrKind})
        for (const CameraKind::Product &product : kind->products)
            for (const char *pid : product.pids) {
                SCOPED_TRACE(testing::Message() << product.vid << ":" << pid);
                std::string type;
                tagResolution size;
                std::vector<tagResolution> extra;
                EXPECT_TRUE(profile.SearchProduct(product.vid, pid, type, size, extra));
                EXPECT_EQ(kind->profileName, type);
            }
}

TEST_F(DeviceProfile, ChangesProducts)
{
    CDeviceLicenseManager fresh;
    std::string text;
    tagResolution size{3264, 2448, 1};
    std::vector<tagResolution> none, unusable = {{0, 1, 1}, {1, 1, 0}}, extra = {{800, 600, 1}};
    EXPECT_EQ(0, fresh.AddProduct("0aBc", "1", "DOC", size, extra));
    EXPECT_EQ(-20989, fresh.AddProductFakeResolution("0ABC", "1", {800, 600, 5}));
    EXPECT_EQ(0, fresh.AddProductFakeResolution("0ABC", "1", {640, 480, 5}));
    EXPECT_EQ(-13, fresh.SetProductDefaultValue("0002", "2", {1, 1, 0}));
    EXPECT_EQ(-20988, fresh.AddProduct("0003", "3", "ADV", size, unusable));
    EXPECT_EQ(0, fresh.AddProduct("0004", "4", "ADV", size, none));
    fresh.GetProducts(text, false);
    EXPECT_EQ(R"([{"vid":"0aBc","pid":"1","defaultValues":[3264,2448,1],)"
              R"("fakeResolutions":[[800,600],[640,480]],"deviceType":"DOC"},)"
              R"({"vid":"0003","pid":"3","defaultValues":[3264,2448,1]},)"
              R"({"vid":"0004","pid":"4","defaultValues":[3264,2448,1],"deviceType":"ADV"}])",
              text);

    EXPECT_EQ(-20995, fresh.SetProducts("[]"));
    EXPECT_EQ(-20995, fresh.SetProducts("{}"));
    EXPECT_EQ(0, fresh.SetProducts("[1]"));
    EXPECT_EQ(0, fresh.SetProducts("[2]"));
    EXPECT_EQ(0, fresh.SetHardwareSolutions("[1]"));
    EXPECT_EQ(0, fresh.SetHardwareSolutions("[1]"));
    fresh.GetLicenseContent(text, false);
    EXPECT_EQ(R"({"products":[2],"solutions":[1,1]})", text);
}

TEST_F(DeviceProfile, NarrowsSolutionsDownByTheirControls)
{
    std::vector<std::string> names;
    EXPECT_TRUE(profile.SearchHardwareSolution(Control("brightness", -64, 64, 1, 0), names, names));
    EXPECT_THAT(names, ElementsAre("A", "B"));
    EXPECT_TRUE(profile.SearchHardwareSolution(Control("sharpness", 0, 7, 1, 3), names, names));
    EXPECT_THAT(names, ElementsAre("B"));
    EXPECT_FALSE(profile.SearchHardwareSolution(Control("sharpness", 0, 6, 1, 3), names, names));
    EXPECT_TRUE(names.empty()); // so that the next control searches all of them again

    std::string name;
    EXPECT_TRUE(profile.SearchHardwareSolution({Control("sharpness", 0, 7, 1, 3)}, name));
    EXPECT_EQ("B", name);
    EXPECT_FALSE(profile.SearchHardwareSolution({Control("hue", 0, 7, 1, 3)}, name));
    EXPECT_EQ("", name);
    std::vector<std::vector<tagHardwareSolutionParameter>> sets;
    EXPECT_TRUE(profile.SearchHardwareSolution("A", sets));
    EXPECT_EQ(2u, sets.size());
    EXPECT_FALSE(profile.SearchHardwareSolution("a", sets));

    EXPECT_EQ(-20992, profile.AddHardwareSolution("B", {Control("sharpness", 0, 7, 1, 3)}));
    EXPECT_EQ(-20991, profile.AddHardwareSolution("b", {Control("sharpness", 0, 7, 1, 3)}));
    EXPECT_EQ(0, profile.AddHardwareSolution("D", {Control("hue", 0, 7, 1, 3)}));
    EXPECT_TRUE(profile.SearchHardwareSolution({Control("hue", 0, 7, 1, 3)}, name));
}

TEST_F(DeviceProfile, NumbersSolutions)
{
    EXPECT_EQ(16, profile.GetHardwareSolutionID("a"));
    EXPECT_EQ(-1, profile.GetHardwareSolutionID("B")); // its number is a text
    EXPECT_EQ("A", profile.GetHardwareSolutionName(16));
    EXPECT_EQ(-20992, profile.AddHardwareSolutionToDictionary(16, "X"));
    EXPECT_EQ(-20992, profile.AddHardwareSolutionToDictionary(5, "LATER"));
    EXPECT_EQ(0, profile.AddHardwareSolutionToDictionary(5, "X"));
    std::map<int, std::string> names = {{5, "mine"}};
    profile.GetHardwareSolutionDictionary(names);
    EXPECT_THAT(names, ElementsAre(Pair(5, "mine"), Pair(16, "A")));
}

TEST_F(DeviceProfile, TakesTheNumbersFromAnEnumeration)
{
    const TemporaryFolder folder;
    const std::string source = folder / "types.h";
    const std::string lines = "#pragma once\n// not this one: }\nenum E_VIDEO_DEVICE_TYPE {\n"
                              "    VDT_NONE = -1,\n    CHIP_A,\n    CHIP_B = 5,\n\n"
                              "    /* some\n       more, */\n    CHIP_C, // spare\n"
                              "    CHIP_D = 0x10,\n    A = B = 3,\n    CHIP_E // last\n};\n";
    std::string windows = lines;
    for (size_t at = 0; (at = windows.find('\n', at)) != std::string::npos; at += 2)
        windows.insert(at, "\r");
    for (const std::string &text : {lines, windows}) {
        std::ofstream(source) << text;
        ASSERT_EQ(0, profile.GenerateHardwareSolutionDictionary(source));
        std::map<int, std::string> names;
        profile.GetHardwareSolutionDictionary(names);
        EXPECT_THAT(names, ElementsAre(Pair(0, "CHIP_A"), Pair(5, "CHIP_B"), Pair(6, "CHIP_C"),
                                       Pair(16, "CHIP_D"), Pair(17, "CHIP_E")));
    }
    const std::string before = Content();
    for (const char *text : {"enum Other { A, B };", "enum E_VIDEO_DEVICE_TYPE { }", "}{"}) {
        std::ofstream(source) << text;
        EXPECT_EQ(-20987, profile.GenerateHardwareSolutionDictionary(source));
    }
    EXPECT_EQ(-2994, profile.GenerateHardwareSolutionDictionary(folder / "none"));
    EXPECT_EQ(before, Content());
}
