#pragma once

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs {

/// The time_code that begins an MPEG group of pictures header (ISO/IEC 13818-2 table 6-11).
struct GroupTimeCode {
    explicit GroupTimeCode(bytes::BitReader& bits)
        : dropFrame(bits.flag()),
          hours(bits.read(5)),
          minutes(bits.read(6)),
          marker(bits.flag()),
          seconds(bits.read(6)),
          pictures(bits.read(6)) {}

    bool isInRange() const { return hours < 24 && minutes < 60 && seconds < 60 && pictures < 60; }
    unsigned int wholeSeconds() const { return hours * 3600 + minutes * 60 + seconds; }

    // In the order of the stream.
    bool dropFrame;
    unsigned int hours;
    unsigned int minutes;
    bool marker;
    unsigned int seconds;
    unsigned int pictures;
};

}  // namespace quarnel::codecs
