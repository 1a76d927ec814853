#include "capture/ui/mainwindow/capture_queue.h"

void CaptureQueue::Add(int iGroup, bool bMultiPage, int iCardRun)
{
    m_captures.push_back({{iGroup, bMultiPage, iCardRun, {}}, false});
}

bool CaptureQueue::Finish(const OneTaskPicture &pictures)
{
    for (Entry &entry : m_captures) {
        // The two lists number their groups independently.
        if (entry.bFinished || entry.capture.iGroup != pictures.iId ||
            entry.capture.bMultiPage != pictures.bMultipage)
            continue;
        entry.capture.pictures = pictures;
        entry.bFinished = true;
        return true;
    }
    return false;
}

std::optional<Capture> CaptureQueue::TakeNext()
{
    if (m_captures.empty() || !m_captures.front().bFinished)
        return std::nullopt;
    Capture capture = m_captures.front().capture;
    m_captures.pop_front();
    return capture;
}
