/*
 * Finds and parses frame headers and derives the lengths of a frame's parts from them. find slides
 * over the buffer and lets peek test each place; peek unpacks the fields and ends with isValid.
 * The getters look up tables by the parsed indexes, which are sure to be in bounds only for a
 * header that isValid accepts.
 */
#include "core/src/codecs/mpeg2/audio/AudioFrameHeader.h"

#include "libs/bytes/BitReader.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr unsigned int kSync = 0x7FF;

// By bit rate index; 0 is the free format.
constexpr unsigned int kLayerIIRates[] = {0,   32,  48,  56,  64,  80,  96, 112,
                                          128, 160, 192, 224, 256, 320, 384};
constexpr unsigned int kLayerIIIRates[] = {0,   32,  40,  48,  56,  64,  80, 96,
                                           112, 128, 160, 192, 224, 256, 320};
constexpr unsigned int kHalfRateRates[] = {0,  8,  16, 24,  32,  40,  48, 56,
                                           64, 80, 96, 112, 128, 144, 160};

constexpr unsigned int kSampleRates[] = {44100, 48000, 32000};

}  // namespace

bool AudioFrameHeader::find(Buffer& buffer) {
    while (buffer.getLength() >= kLength) {
        if (peek(buffer)) return buffer.seek(kLength, true);
        // Moving by one byte, not four, finds headers at any alignment. A header cut off by the
        // end of the data stays for the next call.
        buffer.seek(1, true);
    }
    return false;
}

bool AudioFrameHeader::peek(const Buffer& buffer) {
    valid = false;
    std::uint8_t stored[kLength];
    if (buffer.peek(stored, kLength) != int{kLength}) return false;
    bytes::BitReader bits(stored);
    // Without a sync the fields keep the values of an earlier peek, but valid is false.
    if (bits.read(11) != kSync) return false;

    version = static_cast<Version>(bits.read(2));
    layer = static_cast<Layer>(bits.read(2));
    protectionBit = bits.read(1);
    bitRateIndex = bits.read(4);
    samplingFrequency = bits.read(2);
    paddingBit = bits.read(1);
    privateBit = bits.read(1);
    mode = static_cast<Mode>(bits.read(2));
    modeExtension = bits.read(2);
    rightsFlag = bits.read(1);
    homeFlag = bits.read(1);
    emphasis = bits.read(2);
    valid = isValid();
    return valid;
}

bool AudioFrameHeader::isValid() const {
    if (version != kMpeg1 && version != kMpeg2) return false;
    // Turns down index 15, for which the rate tables have no entry.
    if (bitRateIndex >= std::size(kHalfRateRates)) return false;
    if (samplingFrequency >= std::size(kSampleRates)) return false;
    if (layer != kLayerII) return layer == kLayerIII;
    // ISO/IEC 11172-3 allows some rates in some modes only, which not every encoder heeds.
    return bitRateIndex != 0;
}

unsigned int AudioFrameHeader::getBitRate() const {
    if (isLowSamplingFrequency()) return kHalfRateRates[bitRateIndex];
    return (layer == kLayerII ? kLayerIIRates : kLayerIIIRates)[bitRateIndex];
}

unsigned int AudioFrameHeader::getSampleRate() const {
    return kSampleRates[samplingFrequency] / (isLowSamplingFrequency() ? 2 : 1);
}

unsigned int AudioFrameHeader::getSideInformationLength() const {
    if (layer != kLayerIII) return 0;
    if (isLowSamplingFrequency()) return getChannels() == 1 ? 9 : 17;
    return getChannels() == 1 ? 17 : 32;
}

unsigned int AudioFrameHeader::getMainDataLength() const {
    const unsigned int samples = layer == kLayerIII && isLowSamplingFrequency() ? 576 : 1152;
    // At 128 kbit/s and 44100 Hz, 144 * 128000 / 44100 gives 417, plus any padding byte. In layer
    // III, stereo without padding or checksum then has 417 - 36 = 381 bytes of main data.
    const unsigned int frame = samples / 8 * getBitRate() * 1000 / getSampleRate() + paddingBit;
    const unsigned int before = kLength + getCrcLength() + getSideInformationLength();
    // In the free format the rate is 0, so frame is at most 1 and the bare subtraction would wrap.
    return frame > before ? frame - before : 0;
}

}  // namespace quarnel::codecs::mpeg2
