#include "face/detect/panscan/my_resize.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace
{

// Where a destination pixel lies between two source pixels: weight / 1024 of the way to the next.
struct Place
{
    int source, weight;
};

std::vector<Place> Places(int sourceSize, int size)
{
    const int64_t ratio = (int64_t(sourceSize) * 32768 + size / 2) / size;
    std::vector<Place> places(size);
    for (int i = 0; i < size; i++) {
        const int64_t place = (ratio * (2 * i + 1) - 32768) / 2; // pixel centres on each other
        if (place < 0)
            places[i] = {0, 0};
        else if ((place >> 15) >= sourceSize - 1)
            places[i] = {sourceSize - 1, 0};
        else
            places[i] = {int(place >> 15), int(place & 32767) >> 5};
    }
    return places;
}

// One source row at the destination's width, times 1024.
class WideRow
{
public:
    explicit WideRow(size_t width) : m_values(width) {}

    const int *Values() const { return m_values.data(); }
    int Source() const { return m_source; }

    void Take(const GrayPlane &plane, int row, const std::vector<Place> &columns)
    {
        if (m_source == row)
            return;
        m_source = row;
        const uint8_t *pixels = plane.pixels + static_cast<ptrdiff_t>(plane.step) * row;
        for (size_t i = 0; i < columns.size(); i++) {
            const auto [source, weight] = columns[i];
            const int next = weight > 0 ? pixels[source + 1] : 0;
            m_values[i] = pixels[source] * (1024 - weight) + next * weight;
        }
    }

private:
    std::vector<int> m_values;
    int m_source = -1;
};

} // namespace

void myResize(const GrayPlane &source, uint8_t *destination, int width, int height, int step)
{
    const std::vector<Place> columns = Places(source.width, width);
    const std::vector<Place> rows = Places(source.height, height);
    WideRow upper(width), lower(width);
    for (int y = 0; y < height; y++) {
        const auto [row, weight] = rows[y];
        if (lower.Source() == row)
            std::swap(upper, lower);
        upper.Take(source, row, columns);
        if (weight > 0)
            lower.Take(source, row + 1, columns);
        const int *top = upper.Values();
        const int *bottom = weight > 0 ? lower.Values() : top;
        uint8_t *out = destination + static_cast<ptrdiff_t>(step) * y;
        for (int x = 0; x < width; x++)
            out[x] = static_cast<uint8_t>(
                (top[x] * 1024 + (bottom[x] - top[x]) * weight + 524288) >> 20);
    }
}

void myFlip(const GrayPlane &source, uint8_t *destination)
{
    for (int y = 0; y < source.height; y++) {
        const ptrdiff_t row = static_cast<ptrdiff_t>(source.step) * y;
        std::reverse_copy(source.pixels + row, source.pixels + row + source.width,
                          destination + row);
    }
}
