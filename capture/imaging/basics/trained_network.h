#pragma once

#include <opencv2/dnn.hpp>

#include <mutex>
#include <vector>

// Makes a file a part of the program, from its name to the name with "End".
#define EMBED_FILE(name, path)                                                                     \
    extern "C" const uchar name[], name##End[];                                                    \
    __asm__(".pushsection .rodata\n"                                                               \
            ".global " #name ", " #name "End\n" #name ": .incbin \"" path "\"\n" #name "End:\n"    \
            ".popsection\n")

// A network that such a file holds. Any thread may run it. Networks keep what they are working on:
// each call takes one of its own, and gives it back.
class TrainedNetwork
{
public:
    TrainedNetwork(const uchar *file, const uchar *end) : m_file(file), m_end(end) {}
    cv::Mat Run(const cv::Mat &input);

private:
    cv::dnn::Net Take();

    const uchar *const m_file, *const m_end;
    std::mutex m_mutex;
    std::vector<cv::dnn::Net> m_idle;
};
