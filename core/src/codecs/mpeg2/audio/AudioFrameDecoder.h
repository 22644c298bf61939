#pragma once

#include <span>
#include <vector>

#include "core/src/codecs/mpeg2/audio/AudioFrameHeader.h"
#include "core/src/codecs/mpeg2/audio/SynthesisFilter.h"

namespace quarnel::codecs::mpeg2 {

/// Decodes the frames of one layer. The layers differ in how they code the subband samples, and
/// share the synthesis that turns those into sound.
class AudioFrameDecoder {
public:
    static constexpr unsigned int kMaxOutputCount = 2 * 1152;

    virtual ~AudioFrameDecoder() = default;

    /// Takes a frame's bytes after the header and the checksum.
    bool setFrame(Buffer& source, unsigned int size);
    bool setFrame(const std::uint8_t* data, int size);

    bool decode(const AudioFrameHeader& header);

    /// The samples of the last frame, with the channels interleaved.
    unsigned int getOutputCount() const { return _outputCount; }
    bool copyOutput(std::int16_t* destination, int count) const;

protected:
    static constexpr unsigned int kMaxChannels = 2;

    /// Calls `synthesize` for each time slot of each channel.
    virtual bool decodeSubbands(const AudioFrameHeader& header,
                                std::span<const std::uint8_t> frame) = 0;

    void synthesize(unsigned int channel, unsigned int slot, const SubbandSamples& samples);

private:
    std::vector<std::uint8_t> _input;
    SynthesisFilter _filters[kMaxChannels];
    unsigned int _channels = 0;
    std::int16_t _output[kMaxOutputCount] = {};
    unsigned int _outputCount = 0;
};

}  // namespace quarnel::codecs::mpeg2
