#pragma once

#include "quarnel/codecs/jpeg2000/Header.h"

namespace quarnel::codecs::jpeg2000 {

constexpr unsigned char kMarkerPrefix = 0xFF;

/// False for a marker that stands alone. ISO/IEC 15444-1 A.1.3 reserves 0x30 to 0x3F for such.
constexpr bool hasSegment(unsigned char code) {
    return code != Header::SOC && code != Header::EPH && code != Header::SOD &&
           code != Header::EOC && (code & 0xF0) != 0x30;
}

}  // namespace quarnel::codecs::jpeg2000
