#include "quarnel/codecs/mpeg2/audio/AudioDecoder.h"

#include "core/src/codecs/mpeg2/audio/LayerIIDecoder.h"
#include "core/src/codecs/mpeg2/audio/LayerIIIDecoder.h"
#include "quarnel/base/Audio.h"

namespace quarnel::codecs::mpeg2 {
namespace {

unsigned int bodyLength(const AudioFrameHeader& header) {
    return header.getSideInformationLength() + header.getMainDataLength();
}

/// Whether a header lies at the read position, or too little to tell.
bool mayBeAtHeader(const Buffer& buffer) {
    return buffer.getLength() < AudioFrameHeader::kLength || AudioFrameHeader().peek(buffer);
}

bool skipStraySyncByte(Buffer& buffer) {
    unsigned char byte = 0;
    return buffer.read(&byte, 1) == 1 && byte == 0xFF;
}

/// Whether another frame may follow the next `length` bytes. Leaves the read position as it is.
bool endsAtFrameBoundary(Buffer& buffer, unsigned int length) {
    const unsigned int start = buffer.getReadOffset();
    buffer.seek(length, true);
    const bool isFollowed =
        mayBeAtHeader(buffer) || (skipStraySyncByte(buffer) && mayBeAtHeader(buffer));
    buffer.seek(start);
    return isFollowed;
}

}  // namespace

AudioDecoder::AudioDecoder() = default;
AudioDecoder::~AudioDecoder() = default;

bool AudioDecoder::initialize() {
    _initialized = true;
    return true;
}

bool AudioDecoder::read(Buffer& data, unsigned int length) {
    return _initialized && _buffer.write(data, length) >= 0;
}

bool AudioDecoder::read(const unsigned char* data, unsigned int length) {
    return _initialized && data && _buffer.write(data, length) >= 0;
}

bool AudioDecoder::decode(Audio& audio) {
    AudioFrameHeader header;
    while (_initialized && findWholeFrame(header)) {
        _buffer.seek(header.getCrcLength(), true);
        AudioFrameDecoder& decoder = decoderFor(header);
        if (!decoder.setFrame(_buffer, bodyLength(header)) || !decoder.decode(header)) continue;

        std::int16_t samples[AudioFrameDecoder::kMaxOutputCount];
        const unsigned int count = decoder.getOutputCount();
        decoder.copyOutput(samples, count);
        audio.clear();
        audio.setNumberOfChannels(header.getChannels());
        audio.setSampleRate(header.getSampleRate());
        return audio.write(reinterpret_cast<const unsigned char*>(samples),
                           count * sizeof *samples);
    }
    return false;
}

void AudioDecoder::reset() {
    _buffer.clear();
    _layerIIDecoder.reset();
    _layerIIIDecoder.reset();
}

// Leaves the read position behind the header; or before it, while its frame is incomplete.
bool AudioDecoder::findWholeFrame(AudioFrameHeader& header) {
    _buffer.clearReadBytes();
    while (header.find(_buffer)) {
        const unsigned int length = header.getCrcLength() + bodyLength(header);
        if (_buffer.getLength() < length) {
            _buffer.seek(AudioFrameHeader::kLength, false);
            return false;
        }
        if (endsAtFrameBoundary(_buffer, length)) return true;
        _buffer.seek(AudioFrameHeader::kLength - 1, false);  // the sync was a chance pattern
    }
    return false;
}

AudioFrameDecoder& AudioDecoder::decoderFor(const AudioFrameHeader& header) {
    if (header.layer == AudioFrameHeader::kLayerII) {
        _layerIIIDecoder.reset();
        if (!_layerIIDecoder) _layerIIDecoder = std::make_unique<LayerIIDecoder>();
        return *_layerIIDecoder;
    }
    _layerIIDecoder.reset();
    if (!_layerIIIDecoder) _layerIIIDecoder = std::make_unique<LayerIIIDecoder>();
    return *_layerIIIDecoder;
}

}  // namespace quarnel::codecs::mpeg2
