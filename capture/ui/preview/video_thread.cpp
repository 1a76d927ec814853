#include "capture/ui/preview/video_thread.h"

#include "capture/base/log.h"
#include "capture/base/rules/languages.h"
#include "capture/base/settings.h"
#include "capture/base/style.h"
#include "capture/camera/manager/video_manager_base.h"
#include "capture/pipeline/guarded.h"

#include <QElapsedTimer>
#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <sys/time.h>

namespace
{

constexpr int kWaitForFrame = 100;       // ms; also the longest that Stop waits for a silent camera
constexpr int kPatienceForFirst = 12000; // ms; some cameras take that long to start
constexpr int kPatienceForNext = 5000;
constexpr int kOldestForCapture = 1000;

bool IsSame(const timeval &a, const timeval &b)
{
    return a.tv_sec == b.tv_sec && a.tv_usec == b.tv_usec;
}

// By the clock that people set: should somebody do so just now, one frame is missing.
bool IsOld(const timeval &taken)
{
    timeval now, age;
    gettimeofday(&now, nullptr);
    timersub(&now, &taken, &age);
    return age.tv_sec >= 1;
}

// Qt shows the pixels themselves, and lets go of them when it is done.
QImage ShareWithQt(const cv::Mat &picture)
{
    auto *share = new cv::Mat(picture);
    return QImage(
        share->data, share->cols, share->rows, int(share->step), QImage::Format_RGB32,
        [](void *pointer) { delete static_cast<cv::Mat *>(pointer); }, share);
}

// Clockwise. A view that turns the picture itself takes many times longer.
void Turn(const cv::Mat &picture, int angle, cv::Mat &turned)
{
    cv::rotate(picture, turned,
               angle == 90    ? cv::ROTATE_90_CLOCKWISE
               : angle == 180 ? cv::ROTATE_180
                              : cv::ROTATE_90_COUNTERCLOCKWISE);
}

QTransform ToFrame(QSize picture, int angle, QSize frame)
{
    const QSize turnedFrame = angle % 180 == 0 ? frame : frame.transposed();
    return QTransform()
        .translate(frame.width() / 2.0, frame.height() / 2.0)
        .rotate(-angle)
        .scale(double(turnedFrame.width()) / picture.width(),
               double(turnedFrame.height()) / picture.height())
        .translate(-picture.width() / 2.0, -picture.height() / 2.0);
}

} // namespace

CVideoThread::CVideoThread(int iDeviceIdx)
    : m_pVideoManager(CVideoManagerBase::GetInstance()), m_iDeviceIdx(iDeviceIdx)
{
    if (!m_pVideoManager)
        LogError("No Video Instance, Exit");
    else
        CheckDevice();
}

CVideoThread::~CVideoThread()
{
    Stop();
}

void CVideoThread::Start()
{
    if (isRunning())
        return;
    {
        QMutexLocker locker(&m_lockFrame); // nobody may take the last run's frame for this one's
        m_picture = QImage();
        m_bStarting = true;
        ForgetFrame();
    }
    ++m_iRun;
    m_iStatus = PREVIEW_OPEN;
    m_strMessageEnding = LanguageOf(g_iLanguage).pictureEnding;
    m_bRunning = true;
    start();
}

void CVideoThread::Stop()
{
    m_bRunning = false;
    wait();
    CloseAllDevice();
}

void CVideoThread::CloseAllDevice()
{
    for (int slot = 0; m_pVideoManager && slot < SLOT_COUNT; ++slot)
        m_pVideoManager->CloseDevice(slot, true);
}

void CVideoThread::ResetVideo(int iDeviceIdx)
{
    m_iDeviceIdx = iDeviceIdx;
}

cv::Mat CVideoThread::GetBuffer(QSize *pChosenSize)
{
    cv::Mat whole;
    Guarded("GetBuffer", [&] {
        QMutexLocker locker(&m_lockFrame);
        const ImageBuffer frame = m_frame;
        if (pChosenSize)
            *pChosenSize = m_chosenSize;
        locker.unlock();
        whole = DecodeFrame(frame);
    });
    return whole;
}

bool CVideoThread::IsStarting()
{
    QMutexLocker locker(&m_lockFrame);
    return m_bStarting && isRunning();
}

void CVideoThread::ExpectNewFrames()
{
    QMutexLocker locker(&m_lockFrame);
    m_bStarting = true;
}

cv::Mat CVideoThread::GetReducedFrame(int &reduction)
{
    QMutexLocker locker(&m_lockFrame);
    reduction = m_iFrameReduction;
    return m_reducedFrame;
}

bool CVideoThread::HasStalled()
{
    QMutexLocker locker(&m_lockFrame);
    return m_frame.length > 0 && m_sinceFrame.hasExpired(kOldestForCapture);
}

bool CVideoThread::GetPixmap(QPixmap &pixmap, Place *pPlace)
{
    m_lockFrame.lock();
    QImage picture = m_picture;
    const Place place = m_place;
    m_lockFrame.unlock();
    if (picture.isNull())
        return false;
    if (pPlace)
        *pPlace = place;
    pixmap = QPixmap::fromImage(std::move(picture));
    return true;
}

// Never smaller than on the screen.
void CVideoThread::SetView(double scale, int angle)
{
    int reduction = 8;
    while (reduction > 1 && reduction * scale > 1)
        reduction /= 2;
    m_iAngle = angle;
    m_iReduction = reduction;
}

// ---- What the cameras offer

bool CVideoThread::CheckDevice()
{
    if (!m_pVideoManager)
        return false;
    m_pVideoManager->CheckDevice(true);
    int statuses[SLOT_COUNT];
    m_pVideoManager->GetDeviceStatus(statuses);
    const bool found = std::any_of(std::begin(statuses), std::end(statuses),
                                   [](int status) { return status != SLOT_EMPTY; });
    return found && GetResolutions();
}

bool CVideoThread::GetResolutions()
{
    if (!m_pVideoManager)
        return false;
    for (int slot = 0; slot < SLOT_COUNT; ++slot) {
        m_resolutions[slot].clear();
        for (const tagResolution &size : m_pVideoManager->GetSizesOfVideoType(slot))
            InsertToResolutionList(size, m_resolutions[slot], true);
    }
    return true;
}

bool CVideoThread::GetResolution(int iDeviceIdx, int iResIdx, int &iWidth, int &iHeight)
{
    if (!m_pVideoManager || iDeviceIdx < 0 || iDeviceIdx >= SLOT_COUNT)
        return false;
    if (m_resolutions[iDeviceIdx].isEmpty())
        GetResolutions();
    const QList<tagResolution> &list = m_resolutions[iDeviceIdx];
    if (iResIdx < 0 || iResIdx >= list.size())
        return false;
    iWidth = list[iResIdx].m_iWidth;
    iHeight = list[iResIdx].m_iHeight;
    return true;
}

void CVideoThread::SetResolution(int iDeviceIdx, int iWidth, int iHeight)
{
    if (iDeviceIdx < 0 || iDeviceIdx >= SLOT_COUNT)
        return;
    QMutexLocker locker(&m_lockFrame);
    m_wantedSizes[iDeviceIdx] = QSize(iWidth, iHeight);
    m_bStarting = m_bStarting || iDeviceIdx == m_iDeviceIdx;
}

bool CVideoThread::HasSameResolution(int iWidth, int iHeight, QList<tagResolution> &list)
{
    return std::any_of(list.cbegin(), list.cend(), [=](const tagResolution &size) {
        return size.m_iWidth == iWidth && size.m_iHeight == iHeight;
    });
}

// By area, and for equal areas by width; equal ones stay in the order in which they come.
void CVideoThread::InsertToResolutionList(tagResolution resolution, QList<tagResolution> &list,
                                          bool bDescending)
{
    const auto smaller = [](const tagResolution &a, const tagResolution &b) {
        const int areaA = a.m_iWidth * a.m_iHeight, areaB = b.m_iWidth * b.m_iHeight;
        return areaA != areaB ? areaA < areaB : a.m_iWidth < b.m_iWidth;
    };
    const auto place = std::find_if(list.begin(), list.end(), [&](const tagResolution &entry) {
        return bDescending ? smaller(entry, resolution) : smaller(resolution, entry);
    });
    list.insert(place, resolution);
}

int CVideoThread::GetDeviceCount()
{
    return m_pVideoManager ? m_pVideoManager->GetDeviceCount() : 0;
}

void CVideoThread::ConfigCameraFilter(int iDeviceIdx)
{
    if (m_pVideoManager)
        m_pVideoManager->ConfigCameraFilter(iDeviceIdx);
}

// ---- The frame thread

void CVideoThread::run()
{
    if (!m_pVideoManager)
        return;
    const int status = ShowCamera(m_iDeviceIdx);
    m_iStatus = status;
    CloseAllDevice();
    Report([this, status] { emit sg_threadFinished(status); });
}

// Whether there was a new size to be set.
bool CVideoThread::ApplyResolution(int slot)
{
    m_lockFrame.lock();
    const QSize size = std::exchange(m_wantedSizes[slot], QSize());
    m_lockFrame.unlock();
    int width = size.width(), height = size.height();
    return size.isValid() && m_pVideoManager->SetResolution(slot, width, height, false) == 0;
}

int CVideoThread::ShowCamera(int slot)
{
    ApplyResolution(slot);
    const int result = m_pVideoManager->OpenDevice(slot);
    int status = result == 0                  ? PREVIEW_OPEN
                 : result == CAMERA_NOT_FOUND ? PREVIEW_NOT_FOUND
                                              : PREVIEW_OPEN_ERROR;
    if (status == PREVIEW_OPEN) {
        const int type = m_pVideoManager->GetDeviceType(slot);
        Report([this, slot, type] { emit sg_deviceOpened(slot, type); });
        status = ShowFrames(slot);
        m_pVideoManager->CloseDevice(slot, false);
        if (status != PREVIEW_OPEN) { // has somebody pulled the plug?
            m_pVideoManager->CheckDevice(true);
            if (m_pVideoManager->GetDeviceStatus(slot) == SLOT_EMPTY)
                status = PREVIEW_NOT_FOUND;
        }
    }
    if (status != PREVIEW_OPEN)
        ShowStatusPicture(status == PREVIEW_NOT_FOUND ? "DEVICE_NOT_FOUND" : "DEVICE_OPEN_ERROR");
    return status;
}

int CVideoThread::ShowFrames(int slot)
{
    ImageBuffer buffer;    // one for the whole run: it keeps its memory
    tagResolution size;    // chosen for what is in it
    timeval last = {0, 0}; // when the newest frame was taken
    bool showsOpening = false;
    QElapsedTimer silence; // runs on when somebody sets the clock
    silence.start();

    while (m_bRunning) {
        if (ApplyResolution(slot))
            silence.restart();
        m_pVideoManager->WaitForFrame(slot, last, kWaitForFrame);
        timeval taken = {0, 0};
        if (!m_pVideoManager->GetFrameTime(slot, taken)) {
            LogError("the camera has stopped");
            return PREVIEW_OPEN_ERROR;
        }
        const bool isStarting = IsSame(taken, timeval{0, 0});
        // Any other time is a new frame, also an earlier one: clocks are set back.
        if (!isStarting && !IsSame(taken, last) &&
            m_pVideoManager->GetFrameData(slot, buffer, size) && buffer.length > 0) {
            last = buffer.timestamp;
            silence.restart();
            Guarded("Publish", [&] { Publish(buffer, {size.m_iWidth, size.m_iHeight}); });
            continue;
        }
        if (silence.elapsed() >= (isStarting ? kPatienceForFirst : kPatienceForNext)) {
            QMutexLocker locker(&m_lockFrame);
            ForgetFrame();
            return PREVIEW_OPEN_ERROR;
        }
        if (isStarting && !showsOpening) {
            ShowStatusPicture("DEVICE_OPENING");
            showsOpening = true;
        }
    }
    return PREVIEW_OPEN;
}

// A damaged frame is simply left out, and so is one that grew old on its way, since the program
// couldn't run: another page may lie there by now. Takes the frame's bytes and gives old memory
// back for them.
void CVideoThread::Publish(ImageBuffer &frame, QSize chosenSize)
{
    const int reduction = m_iReduction, angle = m_iAngle;
    cv::Mat &memory = m_memory.Take();
    const cv::Size size = DecodeForScreen(frame, reduction, memory);
    if (size.empty())
        return;
    const cv::Mat reduced = memory;
    cv::Mat shown = reduced;
    if (angle != 0) {
        cv::Mat &turned = m_memory.Take();
        Turn(reduced, angle, turned);
        shown = turned;
    }
    if (IsOld(frame.timestamp))
        return;
    m_lockFrame.lock();
    m_frame.Swap(frame);
    m_chosenSize = chosenSize;
    m_bStarting = m_wantedSizes[m_iDeviceIdx].isValid(); // then others are on their way
    m_reducedFrame = reduced;
    m_iFrameReduction = reduction;
    m_sinceFrame.start();
    m_lockFrame.unlock();
    const QSize frameSize(size.width, size.height);
    ShowPicture(ShareWithQt(shown),
                {frameSize, ToFrame({shown.cols, shown.rows}, angle, frameSize)});
    emit newFrame();
}

void CVideoThread::ForgetFrame()
{
    m_frame.length = 0;
    m_reducedFrame.release();
}

// Upright, however the view is turned.
void CVideoThread::ShowStatusPicture(const char *name)
{
    const QImage picture(SkinPicture(name + m_strMessageEnding));
    const int angle = m_iAngle;
    const QSize frame = angle % 180 == 0 ? picture.size() : picture.size().transposed();
    ShowPicture(picture, {frame, ToFrame(picture.size(), angle, frame)});
}

void CVideoThread::ShowPicture(QImage picture, const Place &place)
{
    m_lockFrame.lock();
    std::swap(m_picture, picture);
    m_place = place;
    m_lockFrame.unlock();
    emit newPixmap();
}

// Emits on the interface's thread, unless the next run has started by then: it would take the
// report for its own.
void CVideoThread::Report(std::function<void()> emitSignal)
{
    const int run = m_iRun;
    QMetaObject::invokeMethod(
        this,
        [this, run, emitSignal] {
            if (run == m_iRun)
                emitSignal();
        },
        Qt::QueuedConnection);
}
