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

/// Whether a frame of the same kind follows the next `length` bytes, which must be at hand with
/// its header. Leaves the read position as it is.
bool isFollowedByItsLike(const AudioFrameHeader& header, Buffer& buffer, unsigned int length) {
    AudioFrameHeader next;
    buffer.seek(length, true);
    const bool isHeader = next.peek(buffer);
    buffer.seek(length, false);
    return isHeader && next.bitRateIndex != 0 && next.version == header.version &&
           next.layer == header.layer && next.samplingFrequency == header.samplingFrequency;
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
    _bytesPassedOver = 0;
    _layerIIDecoder.reset();
    _layerIIIDecoder.reset();
}

// Leaves the read position behind the header; or before it, while its frame is incomplete.
bool AudioDecoder::findWholeFrame(AudioFrameHeader& header) {
    // Amid more foreign bytes than this, such as frames in the free format, a header is too likely
    // to be a chance pattern to be believed without the next one.
    constexpr std::uint64_t kMostStrayBytes = 16;

    _buffer.clearReadBytes();
    for (;; ++_bytesPassedOver) {
        const unsigned int unread = _buffer.getLength();
        const bool found = header.find(_buffer);
        _bytesPassedOver += unread - _buffer.getLength() - (found ? AudioFrameHeader::kLength : 0);
        if (!found) return false;

        const bool isInDoubt = _bytesPassedOver > kMostStrayBytes;
        const unsigned int length = header.getCrcLength() + bodyLength(header);
        if (_buffer.getLength() < length + (isInDoubt ? AudioFrameHeader::kLength : 0)) {
            _buffer.seek(AudioFrameHeader::kLength, false);
            return false;
        }
        if (header.bitRateIndex != 0 && (isInDoubt ? isFollowedByItsLike(header, _buffer, length)
                                                   : endsAtFrameBoundary(_buffer, length))) {
            _bytesPassedOver = 0;
            return true;
        }
        _buffer.seek(AudioFrameHeader::kLength - 1, false);
    }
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
