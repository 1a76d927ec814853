#include "capture/ui/preview/auto_cut_thread.h"

#include "capture/imaging/page_search.h"
#include "capture/pipeline/guarded.h"
#include "capture/ui/preview/newest_signal.h"
#include "capture/ui/preview/video_thread.h"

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

void CCaltAutoCutRectThread::GetAutoCutList(QList<cv::RotatedRect> &list)
{
    QMutexLocker locker(&m_lock);
    list = m_rects;
}

void CCaltAutoCutRectThread::detectCutRect()
{
    if (!m_bEnabled || !m_pVideoThread)
        return;
    const cv::Mat frame = m_pVideoThread->GetBuffer();
    if (frame.empty())
        return;
    cv::RotatedRect rect;
    const bool found = Guarded("GetCutRect", [&] { return PageSearch::Find(frame, rect); });
    m_lock.lock();
    m_rects.clear();
    if (found)
        m_rects.append(rect);
    m_lock.unlock();
    emit SendAutoCutRectChangedMsg();
}
