#pragma once

#include "capture/imaging/books/book_shape.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// A place on the book's outline, in pixels of the picture that is searched.
struct RimPlace
{
    double along, down;
    cv::Point2d at, outwards;
};

// How far outwards of the place the region ends. False when that is further than the reach.
bool FindRim(const cv::Mat &region, const RimPlace &place, int reach, int &outwards);

// Bends the shape of a book step by step until it agrees with what is seen in a picture.
class BookFit
{
public:
    BookFit(const BookShape &start, cv::Size picture) : m_shape(start), m_picture(picture) {}

    const BookShape &Shape() const { return m_shape; }
    std::vector<RimPlace> Outline() const;
    // The same, also beyond the corners; of the upper or lower edge, or of the left or right one.
    RimPlace AcrossPages(double along, double down) const;
    RimPlace DownSide(double along, double down) const;

    // What is seen, since the last step. A place of the outline belongs that many pixels further
    // outwards; of two places in one row of the book, the second belongs that many pixels lower;
    // the spine belongs that many pixels further to the right.
    void PullRim(const RimPlace &place, double outwards, double weight);
    void PullRow(double first, double second, double down, double lower, double weight);
    void PullSpine(double right, double weight);
    // The stiffer, the flatter the pages and the less tilted the camera.
    void Step(double stiffness = 1);

    // How far that place moves outwards when each part of the shape grows by one.
    BookShape::Parts SlopeOf(const RimPlace &place) const
    {
        return SlopeAt(place.along, place.down, place.outwards);
    }
    // What speaks for a usual shape: a step solves normal * change = right.
    using Normal = cv::Matx<double, BookShape::Count, BookShape::Count>;
    void ExpectUsualShape(double stiffness, Normal &normal, BookShape::Parts &right) const;

private:
    RimPlace PlaceAt(double along, double down, cv::Point2d way, bool isTurned) const;
    cv::Point2d Pixel(const BookShape &shape, double along, double down) const;
    // How far the place moves in that direction when each part of the shape grows by one.
    BookShape::Parts SlopeAt(double along, double down, cv::Point2d direction) const;
    void Pull(const BookShape::Parts &slope, double by, double weight);

    BookShape m_shape;
    const cv::Size m_picture;
    Normal m_normal;
    BookShape::Parts m_right;
};

} // namespace pagecam
