#pragma once

#include <cstddef>

// MJPEG cameras may leave out the Huffman tables of their frames and mean the default ones.

// One segment with the four default tables of ITU-T T.81, Annex K.3.
constexpr size_t kDefaultHuffmanSize = 420;
extern const unsigned char kDefaultHuffmanSegment[kDefaultHuffmanSize];

// Whether the frame defines a table before its scan begins, as far as its first 2 KiB tell.
bool HasHuffmanTable(const unsigned char *frame, size_t length);
