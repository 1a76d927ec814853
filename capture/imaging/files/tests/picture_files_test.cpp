#include "capture/imaging/files/bmp_writer.h"
#include "capture/imaging/files/jpeg_codec.h"
#include "capture/imaging/files/multi_page_tiff.h"
#include "capture/imaging/files/save_as_tiff.h"
#include "testkit/full_disk.h"
#include "testkit/temporary_folder.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

#include <functional>
#include <random>

namespace
{

cv::Mat ColourPicture()
{
    cv::Mat coarse(4, 6, CV_8UC3), picture;
    cv::RNG(5).fill(coarse, cv::RNG::UNIFORM, 0, 255);
    cv::resize(coarse, picture, {420, 300}, 0, 0, cv::INTER_CUBIC);
    return picture;
}

cv::Mat Decode(std::string jpeg)
{
    return CSaveImageAsJPG().DecodeImage(reinterpret_cast<unsigned char *>(jpeg.data()),
                                         jpeg.size());
}

void WriteOldFile(const std::string &path)
{
    std::ofstream(path) << "old";
}

} // namespace

TEST(Jpeg, KeepsColoursAndStatesItsResolution)
{
    const TemporaryFolder folder;
    const std::string path = folder / "page.jpg";
    CSaveImageAsJPG jpeg;
    ASSERT_TRUE(jpeg.SaveImage(path.c_str(), ColourPicture(), 300, 200, 90));
    EXPECT_EQ(jpeg.GetFileName(), path);

    const std::string stream = ReadWhole(path);
    EXPECT_EQ(stream.substr(6, 4), "JFIF");
    EXPECT_EQ(stream.substr(13, 5), std::string("\x01\x01\x2c\x00\xc8", 5)); // inch, 300, 200
    EXPECT_GT(cv::PSNR(Decode(stream), ColourPicture()), 35);
    EXPECT_GT(cv::PSNR(cv::imread(path), ColourPicture()), 35);
}

TEST(Jpeg, FramesThatWereCutOffAreLeftOut)
{
    const TemporaryFolder folder;
    const std::string path = folder / "frame.jpg";
    ASSERT_TRUE(CSaveImageAsJPG().SaveImage(path.c_str(), ColourPicture(), 96, 96, 90));
    const std::string frame = ReadWhole(path);
    for (const double part : {0.3, 0.9, 0.99})
        EXPECT_TRUE(Decode(frame.substr(0, size_t(double(frame.size()) * part))).empty()) << part;
    EXPECT_FALSE(Decode(frame.substr(0, frame.size() - 2)).empty())
        << "only the end mark is missing";
    EXPECT_FALSE(Decode(frame + std::string(100, '\0')).empty()) << "cameras fill up their frames";
}

TEST(Jpeg, GrayStaysGrayAlsoInMemory)
{
    const cv::Mat gray = ColourPicture().reshape(1)(cv::Rect(10, 10, 200, 100)); // rows with gaps
    unsigned char *buffer = nullptr;
    unsigned long size = 0;
    ASSERT_TRUE(CSaveImageAsJPG().SaveImage(&buffer, &size, gray, 96, 96, 100));
    const cv::Mat decoded = CSaveImageAsJPG().DecodeImage(buffer, size);
    free(buffer);
    EXPECT_EQ(decoded.type(), CV_8UC1);
    EXPECT_GT(cv::PSNR(decoded, gray), 30);
}

TEST(Jpeg, RefusedPicturesLeaveTheOldFile)
{
    const TemporaryFolder folder;
    const std::string path = folder / "page.jpg";
    WriteOldFile(path);
    CSaveImageAsJPG jpeg;
    for (const cv::Mat &picture : {cv::Mat(), cv::Mat(10, 10, CV_8UC4), cv::Mat(10, 10, CV_8UC2),
                                   cv::Mat(1, 65501, CV_8U), cv::Mat(10, 10, CV_16U)})
        EXPECT_FALSE(jpeg.SaveImage(path.c_str(), picture, 200, 200, 90)) << picture.size();
    EXPECT_FALSE(jpeg.SaveImage((folder / "none/page.jpg").c_str(), ColourPicture(), 1, 1, 90));
    EXPECT_EQ(jpeg.GetFileName(), "");
    EXPECT_EQ(ReadWhole(path), "old");
    EXPECT_EQ(folder.Count(), 1u);
}

TEST(Jpeg, DamagedStreamsAreNoDanger)
{
    const TemporaryFolder folder;
    const std::string path = folder / "page.jpg";
    ASSERT_TRUE(CSaveImageAsJPG().SaveImage(path.c_str(), ColourPicture(), 200, 200, 80));
    const std::string stream = ReadWhole(path);

    std::mt19937 random(3);
    for (int i = 0; i < 400; i++) {
        std::string damaged = stream.substr(0, random() % stream.size());
        for (int j = 0; j < i % 5 && !damaged.empty(); j++)
            damaged[random() % damaged.size()] = static_cast<char>(random());
        Decode(damaged);
    }
    std::string hugeHeader = stream;
    const size_t frame = stream.find("\xff\xc0");
    hugeHeader.replace(frame + 5, 4, "\xff\x00\xff\x00", 4);
    EXPECT_TRUE(Decode(hugeHeader).empty());
    EXPECT_TRUE(Decode("").empty());
    EXPECT_TRUE(Decode("no picture at all").empty());
    EXPECT_EQ(Decode(stream).size(), ColourPicture().size());
}

TEST(PictureFiles, TheEndingDecides)
{
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "a.png");
    const std::pair<const char *, bool> cases[] = {
        {"page.png", true},    {"page.bmp", true}, {"page", false},
        {"a.png/page", false}, {"page.", false},   {"page.unknown", false},
    };
    for (const auto &[name, isWritten] : cases) {
        EXPECT_EQ(CFileIO().WriteImage((folder / name).c_str(), ColourPicture()), isWritten)
            << name;
        EXPECT_EQ(std::filesystem::exists(folder / name), isWritten) << name;
    }
    EXPECT_FALSE(CFileIO().WriteImage(nullptr, ColourPicture()));
    EXPECT_EQ(cv::norm(CFileIO().ReadImage((folder / "page.png").c_str()), ColourPicture()), 0);
    EXPECT_TRUE(CFileIO().ReadImage(nullptr).empty());
    EXPECT_TRUE(CFileIO().ReadImage((folder / "none.png").c_str()).empty());
}

TEST(PictureFiles, LongChinesePathsAreNoDanger)
{
    const TemporaryFolder folder;
    std::string path = folder.Path();
    for (int i = 0; i < 5; i++) {
        path += "/";
        for (int j = 0; j < 40; j++)
            path += "页";
        std::filesystem::create_directory(path);
    }
    ASSERT_GT(path.size(), 560u);
    EXPECT_TRUE(CSaveImageAsJPG().SaveImage((path + "/a.jpg").c_str(), ColourPicture(), 1, 1, 90));
    EXPECT_TRUE(CFileIO().WriteImage((path + "/a.png").c_str(), ColourPicture()));
    EXPECT_TRUE(CMultiPageTiff().AppendingImage((path + "/a.tif").c_str(), ColourPicture(), 0));

    char buffer[8] = "1234567";
    DPCvtChar("a long path", buffer, 5);
    EXPECT_STREQ(buffer, "a lo");
    EXPECT_STREQ(buffer + 5, "67");
}

TEST(PictureFiles, AFullDiskIsReportedAndCostsNoOldFile)
{
    using Writer = std::function<bool(const char *)>;
    const std::pair<const char *, Writer> writers[] = {
        {"a.jpg",
         [](auto path) { return CSaveImageAsJPG().SaveImage(path, ColourPicture(), 1, 1, 90); }},
        {"a.png", [](auto path) { return CFileIO().WriteImage(path, ColourPicture()); }},
        {"a.bmp",
         [](auto path) { return CSaveImageAsBMP().SaveImage(path, ColourPicture(), 0, 0); }},
        {"a.tif",
         [](auto path) {
             CMultiPageTiff tiff;
             return tiff.Create(path, 1) && tiff.AppendingImage(path, ColourPicture(), 0);
         }},
        {"b.tif",
         [](auto path) {
             CSaveAsTiff tiff;
             return tiff.Initialize(path) && tiff.AddImage(ColourPicture().reshape(1)) == 0;
         }},
    };
    const TemporaryFolder folder;
    for (const auto &[name, write] : writers) {
        const std::string path = folder / name;
        WriteOldFile(path);
        {
            const FullDisk fullDisk;
            EXPECT_FALSE(write(path.c_str())) << name;
        }
        EXPECT_EQ(ReadWhole(path), "old") << name;
        EXPECT_TRUE(write(path.c_str())) << name;
        EXPECT_FALSE(cv::imread(path).empty()) << name;
    }
    EXPECT_EQ(folder.Count(), std::size(writers));
}
