#pragma once

#include "capture/imaging/codes/zbar_scan.h"

#include <memory>

// The outside barcode library: libZXingBarcode.so in the program's own folder. It is looked for at
// each recognition, so that it can be put there or taken away at any time. Reads nothing when it
// isn't there.
class OutsideReader
{
public:
    OutsideReader();

    bool IsThere() const { return m_read != nullptr; }
    std::vector<ScannedCode> Read(const cv::Mat &image) const;

private:
    using ReadCodes = int (*)(const unsigned char *pixels, int width, int height, int channels,
                              char *text, int textSize, int *lengths, int maximumCodes);
    struct CloseLibrary
    {
        void operator()(void *library) const;
    };

    std::unique_ptr<void, CloseLibrary> m_library;
    ReadCodes m_read = nullptr;
};
