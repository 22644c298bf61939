#pragma once

#include "plugins/support/Bytes.h"
#include "quarnel/display/MPEG2SurfaceDecoder.h"

namespace quarnel::plugins {

/// Gathers the slices of one coded picture, as a device wants them.
class SliceCollector {
public:
    using Slice = display::MPEG2CodedPicture::Slice;

    /// Slices that would bring the picture above this are dropped.
    static constexpr std::size_t kMostBytes = 5 << 20;

    void clear();
    /// `data` follows the start code that ends in `code`. A slice without a whole header is
    /// dropped.
    void add(ByteSpan data, std::uint8_t code, unsigned int column, unsigned int row,
             bool isTallPicture);
    /// Tells each slice how far it goes, in a frame or field of the given size in macroblocks.
    void finish(unsigned int columns, unsigned int rows);

    const std::vector<Slice>& slices() const { return _slices; }
    const Bytes& bytes() const { return _bytes; }

private:
    std::vector<Slice> _slices;
    Bytes _bytes;
};

}  // namespace quarnel::plugins
