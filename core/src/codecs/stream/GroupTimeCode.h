#pragma once

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs {

/// Pictures a second, by frame_rate_code (ISO/IEC 13818-2 table 6-4). 0 for a reserved one.
constexpr double kFrameRates[16] = {0,  24000 / 1001.0, 24, 25, 30000 / 1001.0, 30,
                                    50, 60000 / 1001.0, 60};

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
    /// The time that has passed at `frameRate`. No profile has a sequence extension that changes
    /// the coded rate, and encoders that write one all the same go on counting as if it did not.
    double elapsedSeconds(double codedFrameRate, double frameRate) const {
        return (wholeSeconds() + pictures / codedFrameRate) * (codedFrameRate / frameRate);
    }

    // In the order of the stream.
    bool dropFrame;
    unsigned int hours;
    unsigned int minutes;
    bool marker;
    unsigned int seconds;
    unsigned int pictures;
};

}  // namespace quarnel::codecs
