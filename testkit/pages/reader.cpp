#include "testkit/pages/reader.h"

#include "testkit/pages/unicode.h"

#include <opencv2/imgcodecs.hpp>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <numeric>

#include <unistd.h>

namespace testkit
{

namespace
{

std::u32string WithoutSpaces(const std::string &utf8)
{
    std::u32string text = ToCodePoints(utf8);
    text.erase(std::remove_if(text.begin(), text.end(), [](char32_t c) { return c <= ' '; }),
               text.end());
    return text;
}

size_t EditDistance(const std::u32string &a, const std::u32string &b)
{
    std::vector<size_t> row(b.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (size_t i = 0; i < a.size(); i++) {
        size_t diagonal = row[0];
        row[0] = i + 1;
        for (size_t j = 0; j < b.size(); j++) {
            const size_t replaced = diagonal + (a[i] != b[j]);
            diagonal = row[j + 1];
            row[j + 1] = std::min({replaced, row[j] + 1, diagonal + 1});
        }
    }
    return row.back();
}

} // namespace

std::string ReadText(const cv::Mat &picture, Language language)
{
    char path[] = "/tmp/page-XXXXXX.png";
    const int descriptor = mkstemps(path, 4);
    if (descriptor < 0)
        return {};
    close(descriptor);
    cv::imwrite(path, picture);

    const std::string command =
        std::string("OMP_THREAD_LIMIT=1 tesseract ") + path + " - --dpi 200 --psm 6 -l " +
        (language == Language::English ? "eng" : "chi_sim") + " 2>/dev/null";
    std::string text;
    const std::unique_ptr<FILE, int (*)(FILE *)> output(popen(command.c_str(), "r"), pclose);
    char buffer[4096];
    while (output && fgets(buffer, sizeof buffer, output.get()))
        text += buffer;
    unlink(path);
    return text;
}

double CharacterErrors(const std::vector<std::string> &truth, const std::string &read)
{
    const std::u32string expected =
        WithoutSpaces(std::accumulate(truth.begin(), truth.end(), std::string()));
    return static_cast<double>(EditDistance(expected, WithoutSpaces(read))) /
           static_cast<double>(std::max<size_t>(1, expected.size()));
}

} // namespace testkit
