#pragma once

#include "capture/imaging/page_map.h"
#include "capture/imaging/sheet_search.h"
#include "capture/imaging/straight_line.h"

#include <opencv2/core.hpp>

#include <array>
#include <functional>
#include <vector>

struct SheetCandidate
{
    double score = 0;
    bool isClear = false; // all around
    Sheet sheet;
};

// All rectangles whose sides run in one direction or across it, on the given lines.
class SheetGrid
{
public:
    SheetGrid(const std::vector<StraightLine> &lines, double direction, cv::Size picture);

    // Both write the candidate when they know a better one: the first a sheet that lies in the
    // picture, beside the known ones; the second one that runs out of it over one edge.
    void FindWhole(const std::vector<Sheet> &known, SheetCandidate &best) const;
    void FindCutOff(SheetCandidate &best) const;
    // One that is clear all around, and is what is meant.
    void FindClear(const std::function<bool(const Sheet &)> &isMeant, SheetCandidate &best) const;
    // One that lies where the map tells it, and may run out of the picture over any edges.
    void FindMapped(const PageMap &map, SheetCandidate &best) const;

private:
    // Part of a line that may be the side of a sheet.
    struct Side
    {
        float length = 0;
        float seen = 0;   // of its edge
        float beyond = 0; // what its edge goes on for beyond its ends
        float score = 0;
    };

    // Lines that run alike, and every part of them between two lines that cross them.
    struct Parallels
    {
        Parallels(const std::vector<StraightLine> &all, double direction, cv::Size picture);
        Parallels(Parallels &&) = default; // a copy would point to the lines of the original
        void CrossWith(const Parallels &others);
        void JudgeSides();
        const Side &SideOf(size_t line, size_t from, size_t to) const;
        // Those a little further out than a side.
        std::vector<size_t> LinesBeyond(size_t side, size_t opposite, const Parallels &others,
                                        size_t crossing) const;
        bool IsClearSide(size_t line, size_t from, size_t to, double contrast) const;
        bool IsStep(size_t line, size_t from, size_t to) const; // from surface to surface
        bool IsClearAllAlong(size_t line, size_t from, size_t to) const;

        std::vector<StraightLine> outside; // two that lie beyond the picture, where no edge is
        std::vector<const StraightLine *> lines;    // and those two at the end
        std::vector<std::vector<double>> crossings; // of each line with each crossing one
        std::vector<Side> sides;
    };

    // The numbers of two lines across the direction and of two along it.
    using Four = std::array<size_t, 4>;

    // Those that lie in the picture.
    void ForEachWhole(const std::function<void(const Four &)> &judge) const;
    static Side JudgeSide(const StraightLine &line, double from, double to);
    Four WithFrame(const Four &inner) const;
    double ScoreOf(const Four &four) const;
    double MappedScoreOf(const Four &four, const PageMap &map, double toBeat) const;
    bool IsClear(const Four &four, double contrast) const;
    bool HasOwnSurface(const Four &four) const;
    bool LiesBeside(const std::vector<Sheet> &known, const Four &four) const;
    Sheet SheetBetween(const Four &four) const;

    Parallels m_across, m_along;
};
