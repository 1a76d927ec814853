#pragma once

#include <array>
#include <opencv2/core.hpp>

// Memory for pictures that quickly follow each other: each piece serves again as soon as nobody
// looks at its picture any more. One thread takes it; the pictures may go anywhere.
class PictureMemory
{
public:
    // To be filled and then shared by copying; keeps its size, and so its pixels, from the last
    // time.
    cv::Mat &Take()
    {
        for (cv::Mat &picture : m_pictures)
            if (picture.empty() || CV_XADD(&picture.u->refcount, 0) == 1)
                return picture;
        m_pictures[0].release(); // whoever looks at it keeps it
        return m_pictures[0];
    }

private:
    // A frame can be there as it is and turned: one that is being filled, the newest, one each on
    // the screen and under way there, and one that somebody looks through.
    std::array<cv::Mat, 8> m_pictures;
};
