#pragma once

#include <opencv2/core.hpp>

#include <memory>
#include <string>

namespace testkit
{

enum class Language
{
    English,
    Chinese
};

// Writes lines of text onto a picture of paper.
class Typesetter
{
public:
    // Throws when the font is not installed.
    Typesetter(Language language, double points, double dotsPerInch);
    ~Typesetter();

    int LineHeight() const;
    int WidthOf(const std::string &utf8) const;
    void Write(cv::Mat &paper, cv::Point baseline, const std::string &utf8,
               cv::Vec3b ink = {}) const;

private:
    struct Font;
    std::unique_ptr<Font> m_font;
};

} // namespace testkit
