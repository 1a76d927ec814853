#pragma once

#include "capture/imaging/books/book_fit.h"

#include <vector>

namespace pagecam
{

// A line along which a side of the book may run: how far outwards of the present side its ends lie
// and how much it bends outwards between them, in pixels.
struct SideLine
{
    double first = 0, last = 0, bulge = 0;
    double speaks = 0; // for it

    double At(double way) const // from its first end (0) to the last (1), and beyond
    {
        const double bend = way > 0 && way < 1 ? 4 * bulge * way * (1 - way) : 0;
        return first + (last - first) * way + bend;
    }
};

struct SideChoice
{
    std::vector<RimPlace> places;
    std::vector<double> ways; // of each place, as in SideLine
    std::vector<SideLine> lines;
};

// Chooses one line for each side: those for which most speaks that a book can have together.
std::vector<SideLine> ChooseTogether(const BookFit &fit, const std::vector<SideChoice> &sides,
                                     double stiffness);

} // namespace pagecam
