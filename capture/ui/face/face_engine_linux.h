#pragma once

#include "capture/ui/face/face_engine.h"

#include <QJsonObject>
#include <QLibrary>
#include <QString>
#include <atomic>

// The engine on Linux: binds FaceEngine/libfacematch.so and LiveDetect/libduolive.so beside the
// program, where they are installed. Without them it answers with an error.
class CFaceEngineLinux : public CFaceEngine
{
public:
    // The folder that holds those two; empty for the program's own.
    explicit CFaceEngineLinux(QString strFolder = QString());
    ~CFaceEngineLinux() override;

    int Initialize() override;
    int Detect(cv::Mat picture, cv::Rect_<int> &rect, int &iFaceCount) override;
    int Detect(unsigned char *pData, int iWidth, int iHeight, int iChannels, cv::Rect_<int> &rect,
               int &iFaceCount) override; // not provided
    // Not provided either; they leave everything as it is and answer 0.
    int DetectMultiFaces(cv::Mat picture, cv::Rect_<int> *pRects, int &iFaceCount) override;
    int DetectMultiFaces(unsigned char *pData, int iWidth, int iHeight, int iChannels,
                         cv::Rect_<int> *pRects, int &iFaceCount) override;
    int Verify(cv::Mat picture1, cv::Mat picture2) override;
    bool IsReady() override;
    int InputData(const char *pData1, int iWidth1, int iHeight1, const char *pData2, int iWidth2,
                  int iHeight2) override;
    int LiveDetection(int iSeconds) override;
    int StopLivenessForce() override;
    int CheckFaceCover(cv::Mat &picture) override;
    int VerifyFaceFeature(QByteArray &feature1, QByteArray &feature2, int &iScore) override;
    int GetFeature(cv::Mat picture, QByteArray &feature) override;

    // Each loads one of the libraries, if it isn't loaded yet, or lets it go.
    int InitFaceVerifier();
    int InitLiveDetect();
    void ReleaseFaceVerifier();
    void ReleaseLiveDetect();
    void Release();
    bool FaceIsReady() const { return m_iFeatureLength > 0; }
    bool LiveIsReady() const { return m_bLiveIsReady; }

    // The engine writes its numbers as texts.
    static int JsonString2Int(QJsonObject *pObject, QString strKey, int iDefault);
    // The whole file in a new array, which the caller deletes; null when it can't be read.
    static void GetImageData(char *pPath, int &iSize, unsigned char *&pData);

private:
    using Bytes = unsigned char *;
    struct FaceFunctions
    {
        int (*FRInitAL)() = nullptr;
        int (*FRUnInitAL)() = nullptr;
        int (*GetSimilarity)(Bytes, int, Bytes, int, float *) = nullptr;
        int (*GetFeatureLength)() = nullptr;
        int (*GetFeaturesFromFile)(Bytes jpeg, int size, Bytes feature) = nullptr;
        int (*GetFeatureSimilarity)(Bytes, Bytes, float *score) = nullptr;
        int (*GetFeaturesFromFileWithRect)(Bytes, int, Bytes, int, int, int, int) = nullptr;
        int (*FRSetDetectionPara)(int, float, int) = nullptr;
        int (*FRSetDetectionType)(int) = nullptr;
        int (*FRDetection)(Bytes jpeg, int size, Bytes reply, int replySize) = nullptr;
    };
    struct LiveFunctions
    {
        int (*fcd_init_capture)(const char *name, int mode, int language) = nullptr;
        int (*fcd_open_camera)(void *window1, void *window2, int, int) = nullptr;
        int (*fcd_input_camera_data)(int format, const char *, int, int, const char *, int,
                                     int) = nullptr;
        int (*fcd_start_capture_picture_m)(int mode, int seconds, char **, int *, char **, int *,
                                           int *faceData) = nullptr;
        int (*fcd_start_capture_picture_p)(int, int, const char *, const char *, int *) = nullptr;
        int (*fcd_stop_capture_force)() = nullptr;
        int (*fcd_close_camera)() = nullptr;
        int (*fcd_uninit_capture)() = nullptr;
        int (*fcd_list_camera_device)(char *, int) = nullptr;
    };

    int Load(QLibrary &library, const QString &strPath);
    bool FindFaceFunctions();
    bool FindLiveFunctions();
    QByteArray BlankFeature();

    const QString m_strFolder;
    QLibrary m_liveLibrary;
    LiveFunctions m_live;
    std::atomic<bool> m_bLiveIsReady{false};
    QLibrary m_faceLibrary;
    FaceFunctions m_face;
    std::atomic<int> m_iFeatureLength{-1}; // bytes of a feature; -1 without the library
};
