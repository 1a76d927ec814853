#include "capture/base/settings.h"
#include "capture/camera/manager/video_manager_base.h"
#include "capture/ui/face/face_engine_linux.h"
#include "capture/ui/face/tests/stand_ins.h"
#include "testkit/camera/simulated_camera.h"
#include "testkit/temporary_folder.h"

#include <QDir>
#include <QTest>
#include <gmock/gmock.h>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

namespace
{

// The engine with the stand-ins for its libraries, which answer what a test writes into their
// records.
class FaceEngine : public testing::Test
{
protected:
    class Engine : public CFaceEngineLinux
    {
    public:
        using CFaceEngineLinux::CFaceEngineLinux;
        static void SetInstance(QSharedPointer<CFaceEngine> engine) { pFaceEngine = engine; }
    };

    FaceEngine()
    {
        *face = {0, 16, 0, "", 0, 0, 0};
        *live = {0, 0, 3, 0, 0, 0, 0, 0};
        engine = Install(folder, "facematch", "duolive");
        Engine::SetInstance(engine);
    }
    ~FaceEngine() override { Engine::SetInstance({}); }

    // An engine that finds these stand-ins in its two libraries' places; none for an empty name.
    static QSharedPointer<CFaceEngine> Install(const TemporaryFolder &folder, const QString &face,
                                               const QString &live)
    {
        const QDir place(QString::fromStdString(folder.Path()));
        EXPECT_TRUE(place.mkpath("FaceEngine") && place.mkpath("LiveDetect"));
        for (const auto &[name, path] : {std::pair(face, "FaceEngine/libfacematch.so"),
                                         std::pair(live, "LiveDetect/libduolive.so")})
            EXPECT_TRUE(name.isEmpty() ||
                        QFile::link(STAND_INS "/lib" + name + ".so", place.filePath(path)));
        return QSharedPointer<CFaceEngine>(new Engine(place.path()));
    }

    template <typename Record>
    static Record *RecordOf(const QString &library, const char *name)
    {
        auto *record = QLibrary::resolve(STAND_INS "/lib" + library + ".so", name);
        EXPECT_TRUE(record);
        return reinterpret_cast<Record *>(record);
    }

    FaceStandIn *face = RecordOf<FaceStandIn>("facematch", "faceStandIn");
    LiveStandIn *live = RecordOf<LiveStandIn>("duolive", "liveStandIn");
    TemporaryFolder folder;
    QSharedPointer<CFaceEngine> engine;
    cv::Mat picture{120, 160, CV_8UC3, cv::Scalar(90, 120, 200)};
    cv::Rect rect;
    int count = -1;
};

TEST_F(FaceEngine, SaysWhatKeepsItFromStarting)
{
    EXPECT_EQ(FACE_NOT_READY, engine->Detect(picture, rect, count));
    EXPECT_EQ(FACE_NO_LIVENESS, engine->LiveDetection(1));
    face->initResult = -103;
    EXPECT_EQ(-1103, engine->Initialize());
    face->initResult = 0;
    face->featureLength = -104;
    EXPECT_EQ(FACE_NOT_READY, engine->Initialize());
    face->featureLength = 16;
    EXPECT_EQ(0, engine->Initialize());
    EXPECT_TRUE(engine->IsReady());

    TemporaryFolder folders[3];
    EXPECT_EQ(FACE_NO_LIBRARY, Install(folders[0], "", "duolive")->Initialize());
    EXPECT_EQ(FACE_NO_LIBRARY, Install(folders[1], "facematch", "")->Initialize());
    EXPECT_EQ(FACE_LIBRARY_INCOMPLETE, Install(folders[2], "duolive", "duolive")->Initialize());
}

// The libraries themselves, where the application finds them: in its own folder.
TEST(InstalledFaceEngine, FindsAndComparesFacesWithoutLiveness)
{
    cv::Mat group = cv::imread("/usr/share/visp-images-data/ViSP-images/faces/"
                               "1280px-Solvay_conference_1927.png");
    ASSERT_FALSE(group.empty());
    cv::resize(group, group, {}, 2, 2, cv::INTER_CUBIC); // smaller faces can't be compared
    CFaceEngineLinux engine;
    EXPECT_EQ(-1101, engine.Initialize());
    EXPECT_FALSE(engine.IsReady());

    cv::Mat people[2];
    for (cv::Mat &person : people) {
        cv::Rect face;
        int count = 0;
        ASSERT_EQ(0, engine.Detect(group, face, count));
        EXPECT_GE(count, 27);
        const cv::Point room(face.width / 2, face.height / 2);
        person = group(cv::Rect(face.tl() - room, face.br() + room)).clone();
        group(face).setTo(0); // the next largest comes next
    }
    EXPECT_EQ(100, engine.Verify(people[0], people[0]));
    EXPECT_LT(engine.Verify(people[0], people[1]), 62); // from there on they would pass as one
    EXPECT_GE(engine.Verify(people[0], people[1]), 0);
}

TEST_F(FaceEngine, FindsTheLargestFace)
{
    ASSERT_EQ(0, engine->Initialize());
    face->reply = R"({"hasface":"2","faceRect":[
        {"x":"10","y":"20","width":"50","height":"60"},
        {"x":"100","y":"0","width":"80","height":"80"}]})";
    EXPECT_EQ(0, engine->Detect(picture, rect, count));
    EXPECT_EQ(2, count);
    EXPECT_EQ(cv::Rect(100, 0, 80, 80), rect);
    EXPECT_EQ(FACE_BAD_INPUT, engine->Detect(cv::Mat(), rect, count));
    face->reply = R"({"hasface":"0","faceRect":[]})";
    EXPECT_EQ(FACE_BAD_INPUT, engine->Detect(picture, rect, count));
    EXPECT_EQ(0, count);
    const std::string endless(10000, '[');
    face->reply = endless.c_str();
    EXPECT_EQ(FACE_BAD_REPLY, engine->Detect(picture, rect, count));
    face->detectionResult = -7;
    EXPECT_EQ(-1007, engine->Detect(picture, rect, count));
}

TEST_F(FaceEngine, ComparesFacesInPercent)
{
    ASSERT_EQ(0, engine->Initialize());
    face->score = 0.8765F;
    EXPECT_EQ(88, engine->Verify(picture, picture));
    QByteArray feature;
    int score = -1;
    ASSERT_EQ(0, engine->GetFeature(picture, feature));
    EXPECT_EQ(QByteArray(16, 7), feature);
    EXPECT_EQ(0, engine->VerifyFaceFeature(feature, feature, score));
    EXPECT_EQ(88, score);

    QByteArray cut = feature.left(15);
    EXPECT_EQ(FACE_BAD_INPUT, engine->VerifyFaceFeature(feature, cut, score));
    face->featureResult = -3;
    EXPECT_EQ(-1003, engine->Verify(picture, picture));
    EXPECT_EQ(-3, engine->GetFeature(picture, feature));
    EXPECT_TRUE(feature.isEmpty());
    face->featureLength = -103;
    EXPECT_EQ(FACE_NOT_READY, engine->Verify(picture, picture));
    EXPECT_EQ(FACE_NOT_READY, engine->GetFeature(picture, feature));
}

class LiveCheck : public FaceEngine
{
protected:
    LiveCheck()
    {
        SimulatedCameraOptions portrait;
        portrait.vid = "1E4E";
        portrait.pid = "0109";
        portrait.port = "2";
        desk.PlugIn();
        second = &desk.PlugIn(portrait);
        CVideoManagerBase::GetInstance()->CheckDevice(true);
        EXPECT_EQ(0, engine->Initialize());
        face->reply = kOneFace;
    }

    int Start(int seconds) { return engine->StartLiveDetection(SLOT_DOC, SLOT_POR, seconds); }
    bool IsDeskClosed()
    {
        const auto cameras = CVideoManagerBase::GetInstance();
        return cameras->GetDeviceStatus(SLOT_DOC) != SLOT_OPEN &&
               cameras->GetDeviceStatus(SLOT_POR) != SLOT_OPEN;
    }

    static constexpr const char *kOneFace =
        R"({"hasface":"1","faceRect":[{"x":"200","y":"100","width":"100","height":"150"}]})";
    SimulatedDesk desk;
    SimulatedCamera *second = nullptr;
    cv::Mat passed;
};

TEST_F(LiveCheck, GivesThePictureOfALivingPerson)
{
    EXPECT_EQ(FACE_NO_LIVENESS, engine->IsLive());
    EXPECT_EQ(-1, engine->CostTime());
    face->reply = R"({"hasface":"2","faceRect":[{"width":"9","height":"9"},{"width":"9"}]})";
    ASSERT_EQ(0, Start(20));
    EXPECT_EQ(FACE_ALREADY_RUNNING, Start(20));
    QTest::qWait(200);
    EXPECT_EQ(0, live->frames); // two people: nobody is checked
    EXPECT_EQ(1, engine->IsLive(true, passed));

    face->reply = kOneFace;
    ASSERT_TRUE(QTest::qWaitFor([&] { return engine->IsLive(true, passed) != 1; }, 20000));
    EXPECT_EQ(0, engine->IsLive());
    EXPECT_EQ(cv::Size(140, 210), passed.size());
    EXPECT_EQ(640, live->width);
    EXPECT_GE(engine->CostTime(), 0);
    EXPECT_TRUE(IsDeskClosed());
}

TEST_F(LiveCheck, EndsWhenItIsTold)
{
    live->neededFrames = 1000000;
    ASSERT_EQ(0, Start(20));
    engine->StopLiveDetection(); // before the engine can have begun
    EXPECT_EQ(2, engine->IsLive());
    ASSERT_EQ(0, Start(20));
    engine.reset();
    Engine::SetInstance({}); // the engine goes while it works
    EXPECT_TRUE(IsDeskClosed());
}

TEST_F(LiveCheck, ReportsCamerasAndEnginesThatRefuse)
{
    live->inputResult = -101;
    live->neededFrames = 1000000;
    ASSERT_EQ(0, Start(20));
    EXPECT_TRUE(QTest::qWaitFor([&] { return engine->IsLive(false, passed) == FACE_INPUT_REFUSED; },
                                20000));
    engine->StopLiveDetection();
    second->RefuseStreaming(1000);
    EXPECT_EQ(CAMERA_NOT_STARTED, Start(1));
    EXPECT_TRUE(IsDeskClosed());
}

} // namespace
