#include "capture/imaging/codes/bar_layouts.h"

#include <algorithm>

namespace
{

// Adds all rows of so many widths with that sum, each from 1 to 4 modules.
void AddPartitions(int elements, int modules, Widths begun, Alphabet &all)
{
    if (elements == 0 && modules == 0)
        all.push_back(begun);
    if (elements == 0)
        return;
    begun.push_back(0);
    for (int width = 1; width <= std::min(4, modules); width++) {
        begun.back() = width;
        AddPartitions(elements - 1, modules - width, begun, all);
    }
}

Alphabet Partitions(int elements, int modules)
{
    Alphabet all;
    AddPartitions(elements, modules, {}, all);
    return all;
}

// The bars of each character fill an even number of modules.
Alphabet Code128Characters()
{
    Alphabet all = Partitions(6, 11);
    all.erase(std::remove_if(all.begin(), all.end(),
                             [](const Widths &widths) {
                                 return static_cast<int>(widths[0] + widths[2] + widths[4]) % 2;
                             }),
              all.end());
    return all;
}

struct WideOnes
{
    int bars, spaces;
};

// All rows of narrow and wide elements with as many wide ones as a case says.
Alphabet NarrowAndWide(int elements, const std::vector<WideOnes> &cases, double ratio)
{
    Alphabet all;
    for (int bits = 0; bits < 1 << elements; bits++) {
        WideOnes wide{0, 0};
        Widths widths;
        for (int i = 0; i < elements; i++) {
            const int isWide = bits >> i & 1;
            (i % 2 ? wide.spaces : wide.bars) += isWide;
            widths.push_back(isWide ? ratio : 1);
        }
        if (std::any_of(cases.begin(), cases.end(), [&](const WideOnes &c) {
                return c.bars == wide.bars && c.spaces == wide.spaces;
            }))
            all.push_back(widths);
    }
    return all;
}

void Add(Layout &layout, int times, const Alphabet &alphabet)
{
    layout.insert(layout.end(), static_cast<size_t>(times), &alphabet);
}

void AddSpaced(Layout &layout, int times, const Alphabet &alphabet)
{
    static const Alphabet space{{1}};
    for (int i = 0; i < times; i++) {
        if (i > 0)
            layout.push_back(&space);
        layout.push_back(&alphabet);
    }
}

// EAN and UPC: every row of four widths that fills seven modules is a digit.
void AddProducts(int bars, std::vector<Layout> &layouts)
{
    static const Alphabet digits = Partitions(4, 7), guard{{1, 1, 1}}, middle{{1, 1, 1, 1, 1}},
                          shortEnd{{1, 1, 1, 1, 1, 1}};
    if (bars == 30 || bars == 22) { // EAN-13 and UPC-A, EAN-8
        const int half = bars == 30 ? 6 : 4;
        Layout layout{&guard};
        Add(layout, half, digits);
        layout.push_back(&middle);
        Add(layout, half, digits);
        layout.push_back(&guard);
        layouts.push_back(layout);
    }
    if (bars == 17) { // UPC-E
        Layout layout{&guard};
        Add(layout, 6, digits);
        layout.push_back(&shortEnd);
        layouts.push_back(layout);
    }
}

void AddCode128And93(int bars, std::vector<Layout> &layouts)
{
    static const Alphabet code128 = Code128Characters(), lastOf128{{2}}, code93 = Partitions(6, 9),
                          lastOf93{{1}};
    if (bars % 3 != 1 || bars < 10)
        return;
    Layout layout;
    Add(layout, bars / 3, code128);
    layout.push_back(&lastOf128);
    layouts.push_back(layout);
    layout.clear();
    Add(layout, bars / 3, code93);
    layout.push_back(&lastOf93);
    layouts.push_back(layout);
}

// Wide elements are two to three times as wide as narrow ones.
struct NarrowAndWideCodes
{
    explicit NarrowAndWideCodes(double ratio)
        : code39(NarrowAndWide(9, {{2, 1}, {0, 3}}, ratio)),
          codabar(NarrowAndWide(7, {{1, 1}, {3, 0}, {1, 2}}, ratio)),
          digitPairs(NarrowAndWide(10, {{2, 2}}, ratio)),
          lastOfInterleaved{{ratio, 1, 1}}
    {
    }

    void AddLayouts(int bars, std::vector<Layout> &layouts) const
    {
        static const Alphabet firstOfInterleaved{{1, 1, 1, 1}};
        Layout layout;
        if (bars % 5 == 0 && bars >= 15) {
            AddSpaced(layout, bars / 5, code39);
            layouts.push_back(layout);
        }
        if (bars % 4 == 0 && bars >= 16) {
            layout.clear();
            AddSpaced(layout, bars / 4, codabar);
            layouts.push_back(layout);
        }
        if (bars % 5 == 4 && bars >= 14) { // Interleaved 2 of 5
            layout = {&firstOfInterleaved};
            Add(layout, bars / 5, digitPairs);
            layout.push_back(&lastOfInterleaved);
            layouts.push_back(layout);
        }
    }

    Alphabet code39, codabar, digitPairs, lastOfInterleaved;
};

} // namespace

std::vector<Layout> LayoutsOf(int bars)
{
    static const NarrowAndWideCodes codes[] = {NarrowAndWideCodes(2), NarrowAndWideCodes(2.5),
                                               NarrowAndWideCodes(3)};
    std::vector<Layout> layouts;
    AddProducts(bars, layouts);
    AddCode128And93(bars, layouts);
    for (const NarrowAndWideCodes &ofRatio : codes)
        ofRatio.AddLayouts(bars, layouts);
    return layouts;
}
