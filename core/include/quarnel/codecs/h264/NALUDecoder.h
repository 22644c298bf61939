#pragma once

#include <cstdint>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/DirectionEnum.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::codecs::h264 {

/// Cuts an H.264 Annex B byte stream into NAL units, forwards or backwards.
///
/// `read` a chunk and call `decode` until it returns false; then `read` the next. After the last
/// chunk, `flush` and `decode` once more. Empty units and those with the forbidden bit are skipped.
/// In reverse, the bytes behind the last start code of the stream are not known to be a whole unit
/// and are not reported.
class QUARNEL_API NALUDecoder {
public:
    using DirectionEnum = codecs::DirectionEnum;

    NALUDecoder();
    ~NALUDecoder();

    /// A change of direction also resets.
    void setDirection(DirectionEnum direction);
    DirectionEnum getDirection() const;
    /// The stream offset of the first chunk's start or, in reverse, of its end.
    void setBaseOffset(std::uint64_t offset);
    /// Forgets the input and the end of the stream, but not the direction or the base offset.
    void reset();

    /// False when `decode` has not yet returned false for the chunk before.
    bool read(const unsigned char* data, unsigned int length);
    /// Takes `length` bytes out of `data`; false also when it holds fewer.
    bool read(Buffer& data, unsigned int length);
    /// Marks the end of the input. Refused as `read` is.
    bool flush();

    /// False when more input is needed. `offset` is that of the unit's start code, with the zero
    /// byte before it if there is one.
    bool decode(NALU& unit, std::uint64_t& offset);
    bool decode(NALU& unit);

private:
    class Scanner;
    std::unique_ptr<Scanner> _scanner;
};

}  // namespace quarnel::codecs::h264
