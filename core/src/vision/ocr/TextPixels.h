#pragma once

#include <vector>

namespace quarnel {
class Image;
}

namespace quarnel::vision::ocr {

/// A part of a frame, which may reach beyond it. It counts rows from the top of the picture, which
/// may be the last one in memory.
struct Region {
    unsigned int x;
    unsigned int y;
    unsigned int width;
    unsigned int height;

    bool isInside(const Image& frame) const;
    /// Three times the intensity of its pixels, row after row: that of a packed one is the mean of
    /// its first three bytes. The region must lie inside the frame.
    std::vector<unsigned short> getSums(const Image& frame) const;
};

/// Which pixels look like text: those at least `threshold` bright, out of 255, or as dark.
struct TextPixels {
    unsigned int threshold;
    bool isBright;
};

/// The number of text pixels in each column; none at all for a region that leaves the frame.
std::vector<unsigned int> colsumThreshold(const Image& frame, const Region& region,
                                          const TextPixels& text);

/// The first column with text, or the last column without any. `extent` becomes the distance from
/// there to the last column with text. Both are 0 for a region that leaves the frame.
unsigned int findFieldStart(unsigned int& extent, const Image& frame, const Region& region,
                            const TextPixels& text);

}  // namespace quarnel::vision::ocr
