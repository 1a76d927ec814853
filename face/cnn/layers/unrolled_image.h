#pragma once

#include "face/cnn/layers/convolution_layer.h"

#include <algorithm>
#include <vector>

// The images of a blob as a matrix: a column for each output position of each image, a row for each
// cell of the kernel in each channel. It is never made whole; Gather writes a strip of it.
template <typename Dtype>
class UnrolledImage
{
public:
    UnrolledImage(const Dtype *images, int imageSize, int channels, int height, int width,
                  const Window &window)
        : m_images(images),
          m_imageSize(imageSize),
          m_channels(channels),
          m_height(height),
          m_width(width),
          m_window(window)
    {
        // Without a neighbourhood the whole plane is one long row.
        const Window &w = m_window;
        if (w.kernel_h == 1 && w.kernel_w == 1 && w.stride_h == 1 && w.stride_w == 1 &&
            w.pad_h == 0 && w.pad_w == 0) {
            m_width *= m_height;
            m_height = 1;
        }
        m_outputWidth = m_window.OutputWidth(m_width);
        m_outputs = m_outputWidth * m_window.OutputHeight(m_height);
    }

    int Rows() const { return m_channels * m_window.kernel_h * m_window.kernel_w; }
    int ColumnsOfAnImage() const { return m_outputs; }

    // Columns [begin, end) of all images, counted through. Rows of the strip are `step` apart.
    void Gather(int begin, int end, Dtype *strip, ptrdiff_t step) const
    {
        for (int column = begin; column < end;) {
            const int place = column % m_outputs;
            const int x = place % m_outputWidth;
            const int length = std::min(end - column, m_outputWidth - x);
            const Dtype *image =
                m_images + static_cast<ptrdiff_t>(column / m_outputs) * m_imageSize;
            GatherRun(image, place / m_outputWidth, x, length, strip + (column - begin), step);
            column += length;
        }
    }

private:
    // `length` neighbours in one row of output positions.
    void GatherRun(const Dtype *image, int outputY, int outputX, int length, Dtype *strip,
                   ptrdiff_t step) const
    {
        const int top = outputY * m_window.stride_h - m_window.pad_h;
        const int left = outputX * m_window.stride_w - m_window.pad_w;
        for (int c = 0; c < m_channels; ++c, image += static_cast<ptrdiff_t>(m_height) * m_width)
            for (int y = top; y < top + m_window.kernel_h; ++y)
                for (int x = left; x < left + m_window.kernel_w; ++x, strip += step) {
                    if (y < 0 || y >= m_height)
                        std::fill_n(strip, length, Dtype(0));
                    else
                        CopyRow(image + static_cast<ptrdiff_t>(y) * m_width, x, length, strip);
                }
    }

    // row[x], row[x + stride], ...: zeros outside the row.
    void CopyRow(const Dtype *row, int x, int length, Dtype *strip) const
    {
        const int stride = m_window.stride_w;
        const int first = x >= 0 ? 0 : std::min(length, (-x + stride - 1) / stride);
        const int end = x >= m_width
                            ? first
                            : std::max(first, std::min(length, (m_width - 1 - x) / stride + 1));
        for (int i = 0; i < first; ++i)
            strip[i] = 0;
        if (stride == 1)
            for (int i = first; i < end; ++i)
                strip[i] = row[x + i];
        else
            for (int i = first; i < end; ++i)
                strip[i] = row[x + i * stride];
        for (int i = end; i < length; ++i)
            strip[i] = 0;
    }

    const Dtype *m_images;
    int m_imageSize;
    int m_channels, m_height, m_width;
    int m_outputWidth, m_outputs;
    Window m_window;
};
