#pragma once

#include <cstddef>
#include <cstdint>

#include "quarnel/base/Size.h"

namespace quarnel {

class Image;

/// What a camera sends.
struct FrameFormat {
    std::uint32_t pixelFormat = 0;  ///< A V4L2 code.
    Size size;
    unsigned int stride = 0;  ///< Of the packed or luma rows.

    /// From the first byte of a frame to its last.
    std::size_t length() const;
};

/// Whether an `Image` can have this size, as subsampled chroma needs an even one.
bool fitsImage(std::uint32_t pixelFormat, const Size& size);

/// Makes `image` show a frame. Where the layout allows, it wraps `data`.
bool showFrame(Image& image, unsigned char* data, const FrameFormat& format);

}  // namespace quarnel
