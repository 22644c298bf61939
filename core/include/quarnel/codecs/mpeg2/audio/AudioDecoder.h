#pragma once

#include <cstdint>
#include <memory>

#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/AudioDecoder.h"

namespace quarnel::codecs::mpeg2 {

struct AudioFrameHeader;
class AudioFrameDecoder;

/// Decodes layers II and III of MPEG-1 audio (ISO/IEC 11172-3) and of its half-rate extension
/// (ISO/IEC 13818-3). Layer I, MPEG-2.5 and free-format streams give no output. Checksums are not
/// verified. For one thread at a time.
class QUARNEL_API AudioDecoder : public codecs::AudioDecoder {
public:
    AudioDecoder();
    ~AudioDecoder() override;

    bool isInitialized() const override { return _initialized; }
    bool initialize() override;

    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;

    /// Replaces the samples, channel count and sample rate of `audio` by those of the next frame:
    /// signed 16-bit values in the host's byte order, left before right. Frames that cannot be
    /// decoded are passed over, and so is junk, with the frame that it directly follows.
    bool decode(Audio& audio) override;

    void reset() override;

private:
    bool findWholeFrame(AudioFrameHeader& header);
    AudioFrameDecoder& decoderFor(const AudioFrameHeader& header);

    bool _initialized = false;
    Buffer _buffer;
    std::uint64_t _bytesPassedOver = 0;  ///< Since the last frame.
    std::unique_ptr<AudioFrameDecoder> _layerIIDecoder;
    std::unique_ptr<AudioFrameDecoder> _layerIIIDecoder;
};

}  // namespace quarnel::codecs::mpeg2
