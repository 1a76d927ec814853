#include "capture/ui/preview/auto_cut_thread.h"

#include "capture/imaging/pages/page_search.h"
#include "capture/pipeline/guarded.h"
#include "capture/ui/preview/newest_signal.h"
#include "capture/ui/preview/video_thread.h"

#include <opencv2/imgproc.hpp>

namespace
{

constexpr int kLookInterval = 100;    // ms
constexpr int kSearchInterval = 2000; // while nothing moves: a change may be too faint to notice
// The sides of the squares of the frame whose average brightness tells whether something has moved:
// the sensor's noise is gone there, and a page that moved by a few pixels still shows.
constexpr int kSquare = 32;
constexpr double kSameBrightness = 3;

// Every other row of pixels will do.
cv::Mat AverageSquares(const cv::Mat &picture, int side)
{
    const cv::Size squares = picture.size() / side;
    if (squares.empty())
        return {};
    const cv::Mat rows(squares.height * side / 2, squares.width * side, picture.type(),
                       picture.data, picture.step * 2);
    cv::Mat averages;
    cv::resize(rows, averages, squares, 0, 0, cv::INTER_AREA);
    return averages;
}

bool LooksTheSame(const cv::Mat &a, const cv::Mat &b)
{
    return !a.empty() && a.size() == b.size() && cv::norm(a, b, cv::NORM_INF) <= kSameBrightness;
}

} // namespace

CCaltAutoCutRectThread::CCaltAutoCutRectThread()
{
    moveToThread(&m_thread);
    m_thread.start();
}

CCaltAutoCutRectThread::~CCaltAutoCutRectThread()
{
    m_bEnabled = false;
    m_thread.quit();
    m_thread.wait();
}

void CCaltAutoCutRectThread::Watch(CVideoThread *pVideoThread)
{
    m_pVideoThread = pVideoThread;
    ConnectNewest(pVideoThread, &CVideoThread::newFrame, this,
                  &CCaltAutoCutRectThread::detectCutRect);
}

void CCaltAutoCutRectThread::SetEnabled(bool bEnable)
{
    m_bSearchAnyway = true;
    m_bEnabled = bEnable;
}

void CCaltAutoCutRectThread::GetAutoCutList(QList<cv::RotatedRect> &list)
{
    QMutexLocker locker(&m_lock);
    list = m_rects;
}

// Whether something has moved since the last search.
bool CCaltAutoCutRectThread::IsSearchDue()
{
    int reduction = 1;
    const cv::Mat frame = m_pVideoThread->GetReducedFrame(reduction);
    if (frame.empty())
        return false;
    const cv::Mat averages = AverageSquares(frame, kSquare / reduction);
    const bool isDue = m_bSearchAnyway.exchange(false) ||
                       m_sinceSearch.hasExpired(kSearchInterval) ||
                       !LooksTheSame(averages, m_searched);
    if (isDue) {
        m_searched = averages;
        m_sinceSearch.start();
    }
    return isDue;
}

// The whole frame is searched, as a capture does: only then is the outline what a capture cuts out
// also where a page is hard to find.
void CCaltAutoCutRectThread::detectCutRect()
{
    if (!m_bEnabled || !m_pVideoThread ||
        (!m_bSearchAnyway && !m_sinceLook.hasExpired(kLookInterval)))
        return;
    m_sinceLook.start();
    if (!IsSearchDue())
        return;
    const cv::Mat frame = m_pVideoThread->GetBuffer();
    if (frame.empty())
        return;
    std::optional<FoundPage> page;
    Guarded("GetCutRect", [&] { return (page = PageSearch::Find(frame)).has_value(); });
    m_lock.lock();
    m_rects.clear();
    if (page)
        m_rects.append(page->box);
    m_lock.unlock();
    emit SendAutoCutRectChangedMsg();
}
