/*
 * Reads a group header: the time code first, then the closed and broken-link flags. The fields are
 * set even when it returns false for short data or a missing marker.
 */
#include "quarnel/codecs/mpeg2/video/GOP.h"

#include "core/src/codecs/stream/GroupTimeCode.h"
#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {

using bytes::BitReader;

bool GOP::parseHeader(std::span<const unsigned char> unit) {
    BitReader bits(unit);
    const GroupTimeCode time(bits);
    _dropFrame = time.dropFrame;
    _hours = time.hours;
    _minutes = time.minutes;
    _seconds = time.seconds;
    _pictures = time.pictures;
    _closed = bits.flag();
    _brokenLink = bits.flag();
    return bits.ok() && time.marker;
}

}  // namespace quarnel::codecs::mpeg2
