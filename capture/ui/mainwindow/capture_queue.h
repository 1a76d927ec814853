#pragma once

#include "capture/pipeline/task_records.h"

#include <deque>
#include <optional>

// One accepted capture.
struct Capture
{
    int iGroup = -1; // of its tiles, in the list that it belongs to
    bool bMultiPage = false;
    int iCardRun = 0; // captures of one run are sides of identity cards; 0: no card
    OneTaskPicture pictures;
};

// The captures under way, in the order in which they were pressed. They are processed side by side
// and may finish in any order, but page numbers and card sides must follow the operator's hand: so
// finished captures wait here for the slower ones before them.
class CaptureQueue
{
public:
    void Add(int iGroup, bool bMultiPage, int iCardRun);

    // False when the pictures belong to no capture of this queue.
    bool Finish(const OneTaskPicture &pictures);

    // The oldest capture, once it has finished.
    std::optional<Capture> TakeNext();

    bool IsEmpty() const { return m_captures.empty(); }
    size_t Size() const { return m_captures.size(); }

private:
    struct Entry
    {
        Capture capture;
        bool bFinished = false;
    };
    std::deque<Entry> m_captures;
};
