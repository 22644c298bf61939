#pragma once

#include <cstdint>

#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::mpeg2 {

/// The four bytes that begin an audio frame (ISO/IEC 11172-3, 2.4.1.3).
struct AudioFrameHeader {
    static constexpr unsigned int kLength = 4;

    enum Version : std::uint8_t { kMpeg2Point5 = 0, kMpeg2 = 2, kMpeg1 = 3 };
    enum Layer : std::uint8_t { kLayerIII = 1, kLayerII = 2, kLayerI = 3 };
    enum Mode : std::uint8_t { kStereo, kJointStereo, kDualChannel, kSingleChannel };

    /// Consumes bytes up to the end of the next valid header. Keeps the last three without one.
    bool find(Buffer& buffer);
    /// Whether a valid header lies at the read position, which stays.
    bool peek(const Buffer& buffer);
    /// Whether the fields describe a frame that can be decoded. What follows holds only then.
    bool isValid() const;

    bool isLowSamplingFrequency() const { return version != kMpeg1; }
    unsigned int getBitRate() const;     ///< In kbit/s.
    unsigned int getSampleRate() const;  ///< In Hz.
    unsigned int getChannels() const { return mode == kSingleChannel ? 1 : 2; }
    /// In layer II, the first subband whose samples both channels share.
    unsigned int getJointStereoBound() const { return 4 * (modeExtension + 1); }

    // The parts that follow the header, in order and in bytes.
    unsigned int getCrcLength() const { return protectionBit ? 0 : 2; }
    unsigned int getSideInformationLength() const;
    unsigned int getMainDataLength() const;

    bool valid = false;
    Version version = kMpeg1;
    Layer layer = kLayerI;
    std::uint8_t protectionBit = 1;
    std::uint8_t bitRateIndex = 0;
    std::uint8_t samplingFrequency = 0;
    std::uint8_t paddingBit = 0;
    std::uint8_t privateBit = 0;
    Mode mode = kStereo;
    std::uint8_t modeExtension = 0;
    std::uint8_t rightsFlag = 0;
    std::uint8_t homeFlag = 0;
    std::uint8_t emphasis = 0;
};

}  // namespace quarnel::codecs::mpeg2
