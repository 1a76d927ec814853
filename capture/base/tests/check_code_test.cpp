#include "capture/base/ztool.h"
#include "testkit/temporary_folder.h"

#include <QImage>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>

namespace
{

class CheckCodeTest : public testing::Test
{
protected:
    void SetContent(const QByteArray &content) { ASSERT_TRUE(ZTool::WriteFile(m_path, content)); }
    QByteArray Content() const
    {
        QByteArray content;
        ZTool::ReadFile(m_path, content);
        return content;
    }

    TemporaryFolder m_folder;
    const QString m_path = QString::fromStdString(m_folder / "page.jpg");
};

} // namespace

TEST_F(CheckCodeTest, NoticesEveryChangedByte)
{
    const QByteArray content = ZTool::GenerateRandomString(300);
    SetContent(content);
    EXPECT_FALSE(ZTool::CheckFileTamperProof(m_path));
    ASSERT_TRUE(ZTool::MakeFileTamperProof(m_path));
    const QByteArray marked = Content();
    ASSERT_EQ(marked.size(), 342);
    EXPECT_TRUE(marked.startsWith(content + "   "));
    EXPECT_EQ(marked.mid(307, 32), ZTool::MakeCheckCode(content));
    EXPECT_TRUE(ZTool::CheckFileTamperProof(m_path));

    for (int i = 0; i < marked.size(); ++i) {
        QByteArray changed = marked;
        changed[i] = static_cast<char>(changed[i] ^ 1);
        SetContent(changed);
        const bool isFiller = i >= 303 && i < 307;
        EXPECT_EQ(ZTool::CheckFileTamperProof(m_path), isFiller) << "byte " << i;
    }
}

TEST_F(CheckCodeTest, MarkedPicturesStillOpen)
{
    QImage picture(30, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    for (const char *format : {"jpg", "png", "bmp"}) {
        ASSERT_TRUE(picture.save(m_path, format));
        ASSERT_TRUE(ZTool::MakeFileTamperProof(m_path));
        ASSERT_TRUE(ZTool::MakeFileTamperProof(m_path)); // the second covers the first
        EXPECT_TRUE(ZTool::CheckFileTamperProof(m_path));
        EXPECT_EQ(QImage(m_path, format).size(), picture.size()) << format;
    }
}

TEST_F(CheckCodeTest, RefusesWhatIsNoMarkedFile)
{
    EXPECT_FALSE(ZTool::MakeFileTamperProof(m_path));
    EXPECT_EQ(m_folder.Count(), 0u);
    SetContent("");
    EXPECT_FALSE(ZTool::MakeFileTamperProof(m_path));
    EXPECT_EQ(ZTool::GetFileMd5(m_path), "");
    SetContent("   1234" + ZTool::MakeCheckCode("x") + "   ");
    EXPECT_FALSE(ZTool::CheckFileTamperProof(m_path));
    EXPECT_EQ(ZTool::GetFileMd5(m_path), QString(ZTool::GetMd5(Content())));
}

TEST_F(CheckCodeTest, FullDiskLeavesThePicture)
{
    SetContent(QByteArray(1000, 'p'));
    const auto oldHandler = signal(SIGXFSZ, SIG_IGN);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    const rlimit limit{1020, old.rlim_max}; // room for a part of the trailer
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_FALSE(ZTool::MakeFileTamperProof(m_path));
    setrlimit(RLIMIT_FSIZE, &old);
    signal(SIGXFSZ, oldHandler);
    EXPECT_EQ(Content(), QByteArray(1000, 'p'));
}
