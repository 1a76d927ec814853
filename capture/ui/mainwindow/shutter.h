#pragma once

#include <QCoreApplication>
#include <QSize>
#include <QString>
#include <opencv2/core.hpp>

class CVideoFrame;
class QWidget;
struct CaptureOrder;
struct FrameSize;

// A frame of the camera, and the size that was chosen for it, which may be larger.
struct Shot
{
    cv::Mat frame;
    QSize chosenSize;
};

// Takes one picture: the preview's newest frame with everything that the operator sees on the
// preview, or a picture file in its place. Tells the operator why there is none.
class Shutter
{
    Q_DECLARE_TR_FUNCTIONS(Shutter)

public:
    Shutter(CVideoFrame &preview, QWidget &window) : m_preview(preview), m_window(window) {}

    // A frame that is at hand already is taken as it is.
    bool TakeFrame(int iDevice, CaptureOrder &order, Shot &shot);
    bool ReadFile(int iDevice, CaptureOrder &order, cv::Mat &frame);

    QString AskForInputFile(); // an existing one; empty when the operator thinks better of it

    // Captures and merges keep their distance from each other; true when enough time has passed
    // since the last. One clock for the whole process.
    static bool MinimumTimePassed(int iMilliseconds);
    static bool IsTooEarly(int iMilliseconds); // for the next one; changes nothing
    static constexpr int kMinimumSpacing = 600;

private:
    bool DescribePreview(const FrameSize &size, CaptureOrder &order);

    CVideoFrame &m_preview;
    QWidget &m_window;
    QString m_strLastInput;
};
