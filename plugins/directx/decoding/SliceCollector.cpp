/*
 * Packs the slices of a picture into one run of bytes, each with its start code restored, and
 * records where each begins. `add` takes them in stream order and `finish` then derives their
 * lengths in macroblocks, until `clear` starts the next picture.
 */
#include "plugins/directx/decoding/SliceCollector.h"

#include "libs/bytes/BitReader.h"

namespace quarnel::plugins {

void SliceCollector::clear() {
    _slices.clear();
    _bytes.clear();
}

// ISO/IEC 13818-2, 6.2.4.
void SliceCollector::add(ByteSpan data, std::uint8_t code, unsigned int column, unsigned int row,
                         bool isTallPicture) {
    constexpr std::size_t kCodeLength = kStartCodeLength + 1;
    if (_bytes.size() + kCodeLength + data.size() > kMostBytes) return;

    bytes::BitReader header(data);
    if (isTallPicture) header.skip(3);  // slice_vertical_position_extension
    const unsigned int quantizerScaleCode = header.read(5);
    while (header.flag()) header.skip(8);  // intra_slice and extra_information_slice
    // Tested before anything is stored, so a dropped slice leaves neither an entry nor bytes.
    if (!header.ok()) return;

    _slices.push_back({.column = column,
                       .row = row,
                       .macroblocks = 0,
                       .offset = static_cast<unsigned int>(_bytes.size()),
                       .length = static_cast<unsigned int>(kCodeLength + data.size()),
                       .headerBits = static_cast<unsigned int>(8 * kCodeLength + header.position()),
                       .quantizerScaleCode = quantizerScaleCode});
    append(_bytes, kStartCode);
    _bytes.push_back(code);
    append(_bytes, data);
}

void SliceCollector::finish(unsigned int columns, unsigned int rows) {
    // Works backwards, as a slice reaches to the start of the next. With 45 columns and 30 rows,
    // one starting at row 29, column 0 gets 1350 - 1305 = 45.
    unsigned int end = columns * rows;
    for (auto slice = _slices.rbegin(); slice != _slices.rend(); ++slice) {
        const unsigned int start = slice->row * columns + slice->column;
        // The positions of damaged slices may go back.
        slice->macroblocks = end > start ? end - start : 0;
        end = start;
    }
}

}  // namespace quarnel::plugins
