#pragma once

// Reads the linear barcodes and QR codes of a picture.
//
// The picture's rows follow each other without gaps, 1 channel gray or 3 channels blue, green, red.
// For code k, lengths[2k] and lengths[2k + 1] take the lengths of its symbology's name and of its
// text; the text buffer takes name 0, text 0, name 1, text 1, ... and a closing zero. Codes that
// don't fit into either are left out. Answers the number of codes told.
extern "C" int ZXingBarcode(const unsigned char *pixels, int width, int height, int channels,
                            char *text, int textSize, int *lengths, int maximumCodes);
