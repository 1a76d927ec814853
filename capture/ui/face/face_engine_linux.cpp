/*
 * Binds two native libraries at run time and puts their C functions behind the engine's
 * operations. Initialize loads the face library first and the liveness library second; each half
 * counts as ready only after its functions were found and its start call returned 0. Face
 * operations encode a picture as JPEG, pass it through the function table and turn the reply into
 * a rectangle, a feature or a percentage. Liveness calls come from two other threads, one feeding
 * raw frames while the other waits for the decision, so those threads must have ended before the
 * libraries are released.
 */
#include "capture/ui/face/face_engine_linux.h"

#include "capture/imaging/files/jpeg_codec.h"

#include <QCoreApplication>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <opencv2/imgcodecs.hpp>

namespace
{

constexpr int kReplySize = 4096;
// Keeps library codes apart from the results of Verify: a code of 7 would read as 7 percent
// likeness, but becomes -993. GetFeature, VerifyFaceFeature and the liveness calls pass the codes
// on unshifted.
constexpr int kLibraryCodes = -1000; // is added to the libraries' own codes
constexpr int kModeOfCapture = 2;
constexpr int kModeOfImage = 2;
constexpr int kRawPixels = 2; // blue, green and red
constexpr int kFaceDataSize = 12;

// Takes the signature from the table's field; nothing compares it with the library's real one, so
// a wrong declaration shows up only when the function is called.
template <typename Function>
bool Find(QLibrary &library, const char *name, Function *&function)
{
    function = reinterpret_cast<Function *>(library.resolve(name));
    return function != nullptr;
}

// Empty for an empty picture or a failed encoding, which the callers answer with FACE_BAD_INPUT.
// The encoder's buffer is copied and then freed here; freeing null, when nothing was encoded, does
// no harm.
QByteArray ToJpeg(const cv::Mat &picture)
{
    unsigned char *data = nullptr;
    unsigned long size = 0;
    QByteArray jpeg;
    if (!picture.empty() && CSaveImageAsJPG().SaveImage(&data, &size, picture, 96, 96, 90))
        jpeg = QByteArray(reinterpret_cast<char *>(data), int(size));
    free(data);
    return jpeg;
}

// The non-const data() detaches a shared array first, so what a library writes doesn't reach other
// copies. The pointer holds only until the array is changed or destroyed.
unsigned char *Raw(QByteArray &data)
{
    return reinterpret_cast<unsigned char *>(data.data());
}

// The engine's scores lie between 0 and 1.
int Percent(float score)
{
    // Rounds to the nearest whole: 0.756 gives 75.6 + 0.5 = 76.1, hence 76. NaN and infinity
    // become 0, because converting them to int is undefined.
    return std::isfinite(score) ? int(score * 100 + 0.5) : 0;
}

} // namespace

// The folder is fixed here, so with an empty strFolder the QCoreApplication must exist before the
// engine does.
CFaceEngineLinux::CFaceEngineLinux(QString strFolder)
    : m_strFolder(strFolder.isEmpty() ? QCoreApplication::applicationDirPath() : strFolder)
{
}

CFaceEngineLinux::~CFaceEngineLinux()
{
    // The order matters: a liveness thread may still be inside a library function, and Release
    // unloads that code.
    StopLiveDetection();
    Release();
}

// ---- The libraries

int CFaceEngineLinux::Initialize()
{
    // When the face library fails, the liveness library isn't tried. When only the second fails,
    // the face operations already work, and another call tries just the missing half.
    const int result = InitFaceVerifier();
    return result != 0 ? result : InitLiveDetect();
}

bool CFaceEngineLinux::IsReady()
{
    return FaceIsReady() && LiveIsReady();
}

int CFaceEngineLinux::Load(QLibrary &library, const QString &strPath)
{
    // Without this test the path would start at the root of the file system.
    if (m_strFolder.isEmpty())
        return FACE_NO_LIBRARY;
    library.setFileName(m_strFolder + "/" + strPath);
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    library.setLoadHints(QLibrary::ResolveAllSymbolsHint); // they end a program that binds deeply
#else
    // Resolving all symbols makes a missing dependency fail here and not in the middle of a later
    // call. Deep binding lets the library prefer its own symbols to those of the same name in the
    // program.
    library.setLoadHints(QLibrary::ResolveAllSymbolsHint | QLibrary::DeepBindHint);
#endif
    return library.load() ? 0 : int(FACE_NO_LIBRARY);
}

bool CFaceEngineLinux::FindFaceFunctions()
{
    // The chain stops at the first missing name and leaves the later pointers null; the caller
    // then drops the whole library.
    QLibrary &library = m_faceLibrary;
    return Find(library, "FRInitAL", m_face.FRInitAL) &&
           Find(library, "FRUnInitAL", m_face.FRUnInitAL) &&
           Find(library, "GetSimilarity", m_face.GetSimilarity) &&
           Find(library, "GetFeatureLength", m_face.GetFeatureLength) &&
           Find(library, "GetFeaturesFromFile", m_face.GetFeaturesFromFile) &&
           Find(library, "GetFeatureSimilarity", m_face.GetFeatureSimilarity) &&
           Find(library, "GetFeaturesFromFileWithRect", m_face.GetFeaturesFromFileWithRect) &&
           Find(library, "FRSetDetectionPara", m_face.FRSetDetectionPara) &&
           Find(library, "FRSetDetectionType", m_face.FRSetDetectionType) &&
           Find(library, "FRDetection", m_face.FRDetection);
}

int CFaceEngineLinux::InitFaceVerifier()
{
    if (FaceIsReady())
        return 0;
    int result = Load(m_faceLibrary, "FaceEngine/libfacematch.so");
    if (result != 0)
        return result;
    if (!FindFaceFunctions()) {
        result = FACE_LIBRARY_INCOMPLETE;
    } else if (const int code = m_face.FRInitAL()) {
        result = code + kLibraryCodes;
    } else {
        // A positive length doubles as the sign of readiness, so it is stored only after the
        // functions were found and FRInitAL succeeded. A library that reports 0 or less is
        // released again.
        m_iFeatureLength = m_face.GetFeatureLength();
        result = FaceIsReady() ? 0 : int(FACE_NOT_READY);
    }
    if (result != 0)
        ReleaseFaceVerifier();
    return result;
}

void CFaceEngineLinux::ReleaseFaceVerifier()
{
    // Also serves a start that failed halfway, hence the test of the pointer. The library must be
    // told before it is unloaded, and the table is cleared because its addresses die with the
    // library. A second call finds null and does nothing more.
    if (m_face.FRUnInitAL)
        m_face.FRUnInitAL();
    m_iFeatureLength = -1;
    m_face = FaceFunctions();
    m_faceLibrary.unload();
}

bool CFaceEngineLinux::FindLiveFunctions()
{
    QLibrary &library = m_liveLibrary;
    return Find(library, "fcd_init_capture", m_live.fcd_init_capture) &&
           Find(library, "fcd_open_camera", m_live.fcd_open_camera) &&
           Find(library, "fcd_input_camera_data", m_live.fcd_input_camera_data) &&
           Find(library, "fcd_start_capture_picture_m", m_live.fcd_start_capture_picture_m) &&
           Find(library, "fcd_start_capture_picture_p", m_live.fcd_start_capture_picture_p) &&
           Find(library, "fcd_stop_capture_force", m_live.fcd_stop_capture_force) &&
           Find(library, "fcd_close_camera", m_live.fcd_close_camera) &&
           Find(library, "fcd_uninit_capture", m_live.fcd_uninit_capture) &&
           Find(library, "fcd_list_camera_device", m_live.fcd_list_camera_device);
}

int CFaceEngineLinux::InitLiveDetect()
{
    if (LiveIsReady())
        return 0;
    int result = Load(m_liveLibrary, "LiveDetect/libduolive.so");
    if (result != 0)
        return result;
    if (!FindLiveFunctions())
        result = FACE_LIBRARY_INCOMPLETE;
    else if (const int code = m_live.fcd_init_capture(nullptr, kModeOfCapture, 0))
        result = code + kLibraryCodes;
    if (result != 0) {
        ReleaseLiveDetect();
        return result;
    }
    // Without windows and cameras of its own: it gets its frames from here.
    m_live.fcd_open_camera(nullptr, nullptr, -1, -1);
    // Set last, so that a thread that sees true finds the table filled and the library started.
    m_bLiveIsReady = true;
    return 0;
}

void CFaceEngineLinux::ReleaseLiveDetect()
{
    // Cleared first, to turn away new calls before the pointers vanish. It doesn't wait for a call
    // that is already inside the library; the liveness threads have to be stopped beforehand.
    m_bLiveIsReady = false;
    if (m_live.fcd_close_camera)
        m_live.fcd_close_camera();
    if (m_live.fcd_uninit_capture)
        m_live.fcd_uninit_capture();
    m_live = LiveFunctions();
    m_liveLibrary.unload();
}

void CFaceEngineLinux::Release()
{
    ReleaseFaceVerifier();
    ReleaseLiveDetect();
}

// ---- Faces

int CFaceEngineLinux::Detect(cv::Mat picture, cv::Rect_<int> &rect, int &iFaceCount)
{
    // The count is reset before any check, while rect changes only when a face of positive size is
    // found.
    iFaceCount = 0;
    if (!FaceIsReady())
        return FACE_NOT_READY;
    QByteArray jpeg = ToJpeg(picture);
    if (jpeg.isEmpty())
        return FACE_BAD_INPUT;
    QByteArray reply(kReplySize + 1, '\0'); // ends even when the engine fills it
    if (const int code = m_face.FRDetection(Raw(jpeg), jpeg.size(), Raw(reply), kReplySize))
        return code + kLibraryCodes;
    // constData() makes the parser take the text up to the first zero byte; the whole array would
    // add the zeros behind the reply, which aren't valid JSON. A reply cut off at the buffer's end
    // doesn't parse and ends as FACE_BAD_REPLY.
    QJsonObject object = QJsonDocument::fromJson(reply.constData()).object();
    if (object.isEmpty())
        return FACE_BAD_REPLY;
    const QJsonArray faces = object["faceRect"].toArray();
    if (JsonString2Int(&object, "hasface", 0) <= 0 || faces.isEmpty())
        return FACE_BAD_INPUT;

    // Counts all entries, including those the loop skips for their size.
    iFaceCount = faces.size();
    qint64 largest = 0;
    for (const QJsonValue &value : faces) {
        QJsonObject face = value.toObject();
        const int width = JsonString2Int(&face, "width", 0);
        const int height = JsonString2Int(&face, "height", 0);
        // The area is computed in 64 bits, as 50000 by 50000 would overflow an int. Of 100 by 120
        // (12000) and 90 by 140 (12600) the second wins; between equal areas the earlier one
        // stays.
        if (width < 1 || height < 1 || qint64(width) * height <= largest)
            continue;
        largest = qint64(width) * height;
        rect =
            cv::Rect(JsonString2Int(&face, "x", 0), JsonString2Int(&face, "y", 0), width, height);
    }
    return largest > 0 ? 0 : int(FACE_BAD_INPUT);
}

int CFaceEngineLinux::Detect(unsigned char *, int, int, int, cv::Rect_<int> &, int &)
{
    // Leaves the rectangle and the count as they were, so the caller must look at the result.
    return FACE_LIBRARY_INCOMPLETE;
}

int CFaceEngineLinux::DetectMultiFaces(cv::Mat, cv::Rect_<int> *, int &)
{
    return 0;
}

int CFaceEngineLinux::DetectMultiFaces(unsigned char *, int, int, int, cv::Rect_<int> *, int &)
{
    return 0;
}

int CFaceEngineLinux::CheckFaceCover(cv::Mat &)
{
    return 0; // this engine can't tell
}

// As long as the engine says; empty when it doesn't.
QByteArray CFaceEngineLinux::BlankFeature()
{
    // Calls through the table, so FaceIsReady must have been tested before.
    return QByteArray(std::max(0, m_face.GetFeatureLength()), '\0');
}

int CFaceEngineLinux::Verify(cv::Mat picture1, cv::Mat picture2)
{
    if (!FaceIsReady())
        return FACE_NOT_READY;
    QByteArray jpeg1 = ToJpeg(picture1), jpeg2 = ToJpeg(picture2);
    if (jpeg1.isEmpty() || jpeg2.isEmpty())
        return FACE_BAD_INPUT;
    // The library is given no size for these buffers and writes a whole feature, so they must have
    // its full length beforehand.
    QByteArray feature1 = BlankFeature(), feature2 = BlankFeature();
    if (feature1.isEmpty() || feature2.isEmpty())
        return FACE_NOT_READY;
    float score = 0;
    int code = m_face.GetFeaturesFromFile(Raw(jpeg1), jpeg1.size(), Raw(feature1));
    if (code == 0)
        code = m_face.GetFeaturesFromFile(Raw(jpeg2), jpeg2.size(), Raw(feature2));
    if (code == 0)
        code = m_face.GetFeatureSimilarity(Raw(feature1), Raw(feature2), &score);
    // The first failing step skips the others and gives a shifted code, such as 3 - 1000 = -997;
    // otherwise a score of 0.874 comes back as 87.
    return code != 0 ? code + kLibraryCodes : Percent(score);
}

int CFaceEngineLinux::GetFeature(cv::Mat picture, QByteArray &feature)
{
    if (!FaceIsReady())
        return FACE_NOT_READY;
    // Not the encoder of the other operations: stored features were made this way.
    std::vector<unsigned char> jpeg;
    try {
        if (picture.empty() || !cv::imencode(".jpg", picture, jpeg))
            return FACE_BAD_INPUT;
    } catch (const cv::Exception &) { // not a picture of 1, 3 or 4 channels
        return FACE_BAD_INPUT;
    }
    // From here on the caller's array is replaced; the returns above leave it untouched. A failed
    // extraction clears it, so that no partly written feature gets stored.
    feature = BlankFeature();
    if (feature.isEmpty())
        return FACE_NOT_READY;
    const int code = m_face.GetFeaturesFromFile(jpeg.data(), int(jpeg.size()), Raw(feature));
    if (code != 0)
        feature.clear();
    return code;
}

int CFaceEngineLinux::VerifyFaceFeature(QByteArray &feature1, QByteArray &feature2, int &iScore)
{
    if (!FaceIsReady())
        return FACE_NOT_READY;
    // The engine reads as many bytes as its features have.
    const int length = m_face.GetFeatureLength();
    if (length < 1 || feature1.size() != length || feature2.size() != length)
        return FACE_BAD_INPUT;
    float score = 0;
    const int code = m_face.GetFeatureSimilarity(Raw(feature1), Raw(feature2), &score);
    // Written after a failure too, as 0 unless the library set a score, so it counts only when the
    // result is 0.
    iScore = Percent(score);
    return code;
}

// ---- Liveness

int CFaceEngineLinux::InputData(const char *pData1, int iWidth1, int iHeight1, const char *pData2,
                                int iWidth2, int iHeight2)
{
    if (!LiveIsReady())
        return FACE_NO_LIVENESS;
    if (!pData1 || !pData2 || iWidth1 <= 0 || iHeight1 <= 0 || iWidth2 <= 0 || iHeight2 <= 0)
        return FACE_BAD_INPUT;
    // The library learns only width and height, so each buffer must hold three bytes per pixel
    // without gaps between rows: 640 by 480 means 921600 bytes.
    return m_live.fcd_input_camera_data(kRawPixels, pData1, iWidth1, iHeight1, pData2, iWidth2,
                                        iHeight2);
}

int CFaceEngineLinux::LiveDetection(int iSeconds)
{
    if (!LiveIsReady())
        return FACE_NO_LIVENESS;
    if (iSeconds < 1)
        return FACE_BAD_INPUT;
    // Blocks the calling thread until the library decides, the seconds run out or
    // StopLivenessForce is called from another thread. The library fills these outputs, but only
    // its result is used.
    char *picture1 = nullptr, *picture2 = nullptr; // stay the library's
    int size1 = 0, size2 = 0, faceData[kFaceDataSize] = {};
    return m_live.fcd_start_capture_picture_m(kModeOfImage, iSeconds, &picture1, &size1, &picture2,
                                              &size2, faceData);
}

int CFaceEngineLinux::StopLivenessForce()
{
    return LiveIsReady() ? m_live.fcd_stop_capture_force() : int(FACE_NO_LIVENESS);
}

// ---- Small tools

int CFaceEngineLinux::JsonString2Int(QJsonObject *pObject, QString strKey, int iDefault)
{
    if (!pObject)
        return iDefault;
    const QJsonValue value = pObject->value(strKey);
    // The text "120" gives 120. The number 120 isn't a text, so it takes the way over the fallback
    // "120". A missing key gives iDefault, but a text that is no whole number gives 0, whatever
    // the default.
    return value.toString(QString::number(value.toInt(iDefault))).toInt();
}

void CFaceEngineLinux::GetImageData(char *pPath, int &iSize, unsigned char *&pData)
{
    pData = nullptr;
    iSize = 0;
    QFile file(QFile::decodeName(pPath));
    if (!file.open(QIODevice::ReadOnly))
        return;
    const QByteArray content = file.readAll();
    // An empty file gives size 0 but a pointer that isn't null, which needs delete[] as well.
    pData = new unsigned char[size_t(content.size())];
    std::copy(content.begin(), content.end(), pData);
    iSize = content.size();
}
