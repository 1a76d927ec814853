#pragma once

#include "capture/imaging/basics/straight_line.h"
#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet.h"

#include <opencv2/core.hpp>

#include <array>
#include <vector>

struct SheetCandidate
{
    double score = 0;
    Sheet sheet;
};

// All rectangles whose sides run in one direction or across it, on the given lines.
class SheetGrid
{
public:
    SheetGrid(const std::vector<StraightLine> &lines, double direction, cv::Size picture);
    // One for each direction in which many lines run.
    static std::vector<SheetGrid> OfAll(const std::vector<StraightLine> &lines, cv::Size picture);

    // Each writes the candidate when it knows a better one: the sheet that the map tells, which may
    // run out of the picture; and one that is clear all around and lies beside the known ones.
    void FindMapped(const PageMap &map, SheetCandidate &best) const;
    void FindBeside(const std::vector<Sheet> &known, SheetCandidate &best) const;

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
        bool IsClearSide(size_t line, size_t from, size_t to) const;

        std::vector<StraightLine> outside; // two that lie beyond the picture, where no edge is
        std::vector<const StraightLine *> lines;    // and those two at the end
        std::vector<std::vector<double>> crossings; // of each line with each crossing one
        std::vector<Side> sides;
    };

    // The numbers of two lines across the direction and of two along it.
    using Four = std::array<size_t, 4>;

    template <typename Judge>
    void ForEach(const Judge &judge) const;
    static Side JudgeSide(const StraightLine &line, double from, double to);
    double ScoreOf(const Four &four) const;
    bool IsClear(const Four &four) const;
    Sheet SheetBetween(const Four &four) const;

    Parallels m_across, m_along;
};
