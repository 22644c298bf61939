#pragma once

#include <memory>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/codecs/AudioDecoder.h"

namespace quarnel::plugins {
class AACStream;
}

namespace quarnel::thirdparty::mainconcept::mpeg4 {

/// Decodes AAC into 16-bit little-endian PCM, one frame a `decode`, with the channels in the order
/// of a WAV file. Damaged frames are passed over. For one thread at a time.
///
/// Settings take effect at the first `decode` of input, and at the first after a `reset`.
class QUARNEL_API AACDecoder : public codecs::AudioDecoder {
public:
    /// The most bytes of PCM that one `decode` gives.
    static constexpr unsigned int FRAME_BUFFER_LENGTH = 65536;

    /// Applies to streams with more channels only.
    enum DownmixEnum : unsigned int {
        DOWNMIX_NONE = 0,
        DOWNMIX_MONO = 1,
        DOWNMIX_STEREO = 2,
        DOWNMIX_5_1 = 3,
    };

    enum AudioObjectTypeEnum : unsigned int { AAC_MAIN = 0, AAC_LC = 1 };

    AACDecoder();
    ~AACDecoder() override;

    bool isInitialized() const override { return _initialized; }
    bool initialize() override;

    /// Refused, with `data` left unread, until `decode` has returned false for the chunk before.
    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;
    bool decode(Audio& audio) override;
    void reset() override;

    DownmixEnum getDownmixing() const { return _downmixing; }
    void setDownmixing(DownmixEnum downmixing) { _downmixing = downmixing; }

    /// True at first. Without it, a high-efficiency stream comes at the rate of its core.
    bool getHEDecodingEnabled() const { return _heDecoding; }
    void setHEDecodingEnabled(bool enabled) { _heDecoding = enabled; }

    /// The stream has ADTS headers, as is assumed at first.
    void useStreamHeaders() { _usesHeaders = true; }
    /// The stream has no headers, so each `read` must hold whole raw data blocks. 0 channels stand
    /// for a stream that describes them itself.
    void setStreamProperties(AudioObjectTypeEnum objectType, unsigned int sampleRate,
                             unsigned int channels);

private:
    bool _initialized = false;
    bool _inputPending = false;
    DownmixEnum _downmixing = DOWNMIX_NONE;
    bool _heDecoding = true;
    bool _usesHeaders = true;
    AudioObjectTypeEnum _objectType = AAC_LC;
    unsigned int _sampleRate = 0;
    unsigned int _channels = 0;
    std::vector<unsigned char> _input;  ///< Until the next `decode`.
    std::unique_ptr<plugins::AACStream> _stream;
};

}  // namespace quarnel::thirdparty::mainconcept::mpeg4
