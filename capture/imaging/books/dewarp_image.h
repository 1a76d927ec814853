#pragma once

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/books/reference_curves.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// Flattens a photographed open book, so that its text lines run straight, and splits it into its
// two pages. Make one on the stack for each picture, on any thread; the source's pixels are never
// changed.
class CDewarpImage
{
public:
    CDewarpImage() = default;
    virtual ~CDewarpImage() = default;

    // The whole spread as one picture. The margin (pixels) is trimmed off both sides. Binarizing
    // wins over removing the background. False when there is any doubt that both pages (or a single
    // sheet) would come out whole and straight: the destination is then untouched and the caller
    // keeps the photograph.
    bool DewarpImage(cv::Mat source, cv::Mat &destination, int margin, bool removeBackground,
                     bool binarize);
    // Left page, right page; or one picture when no spine was found. Empty after a failure.
    bool DewarpImage(cv::Mat source, std::vector<cv::Mat> &pages, int margin, bool removeBackground,
                     bool binarize);

    // ---- Flattening. A page edge is the column of the spine, -1 when there is none.
    bool Dewarp2Page(cv::Mat source, cv::Mat &destination, int &pageEdge, int margin, bool unused);

    // ---- The spine and the curves of a photographed page by themselves. No operation of the
    // application asks for them.
    cv::Mat RectifyImage(cv::Mat picture);                      // deskewed copy
    void RectifyImage(cv::Mat &picture, cv::RotatedRect &rect); // into a matrix of its own
    bool DetectDirectrix(cv::Mat band, cv::RotatedRect &rect);  // the line of the spine
    bool DetectVerticalLine(cv::Mat picture, int firstColumn, int lastColumn, int &spine);
    bool DetectHorizontalLine(cv::Mat picture, std::vector<SRefCurve> &curves);
    void GroupCurves(std::vector<SRefCurve> &curves, std::vector<CurveGroup> &groups, int minSpan);
    void FilterCurves(std::vector<CurveGroup> &groups, float ratio);
    bool DetectTextLine(cv::Mat picture, std::vector<SRefCurve> &curves, int pageEdge);

    // ---- Clean-up of the flattened picture.
    void DetectKeyInfo(cv::Mat &picture, cv::Mat &content, cv::Mat &noise, int pageEdge,
                       float ratio, int offset);
    // These two need no more than the page edge; callers pass the numbers all the same.
    void Binarize(cv::Mat &picture, int pageEdge, float ratio, int offset);
    void RemoveBackground(cv::Mat &picture, int &pageEdge, float ratio, int offset);
    void RepairBlackArea(cv::Mat &picture, int &pageEdge, float ratio); // not used here
    void FillMatRect(cv::Mat &picture, cv::Rect rect, int value);

    // ---- The shared polynomials, under this class's name.
    double PolynomialFunction(const std::vector<double> &coefficients, double x)
    {
        return ::PolynomialFunction(coefficients, x);
    }
    double PolynomialDerivative(const std::vector<double> &coefficients, double x)
    {
        return ::PolynomialDerivative(coefficients, x);
    }
    template <typename Point>
    bool FitPolynomial(const std::vector<Point> &points, std::vector<double> &coefficients,
                       int degree, float maxOutlierRatio)
    {
        return ::FitPolynomial(points, coefficients, degree, maxOutlierRatio);
    }

private:
    const int m_iMaxBlockSize = 64; // sides of a character's box, in pixels
    const int m_iMinBlockSize = 12;
    const int m_iBgOffset = 20; // how much darker than the paper ink is
};

} // namespace pagecam
