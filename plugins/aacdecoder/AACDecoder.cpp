/*
 * Takes in AAC data one chunk at a time and hands out decoded audio, with an AACStream doing the
 * work. A successful read() sets _inputPending, which makes further reads fail until decode() has
 * returned false, so a caller reads once and then decodes until nothing more comes.
 */
#include "quarnel/thirdparty/mainconcept/mpeg4/AACDecoder.h"

#include "libs/checks/Guarded.h"
#include "plugins/aacdecoder/AACStream.h"

namespace quarnel::thirdparty::mainconcept::mpeg4 {
namespace {

using plugins::AACStream;

int mostChannels(AACDecoder::DownmixEnum downmixing) {
    constexpr int kChannels[] = {0, 1, 2, 6};
    // A value outside the table gives 0, which AACStream takes as no limit of the caller's.
    return downmixing < std::size(kChannels) ? kChannels[downmixing] : 0;
}

}  // namespace

AACDecoder::AACDecoder() = default;
AACDecoder::~AACDecoder() = default;

bool AACDecoder::initialize() {
    _initialized = true;
    return true;
}

bool AACDecoder::read(Buffer& data, unsigned int length) {
    if (_inputPending) return false;
    const auto bytes = plugins::takeBytes(data, length);
    return bytes && read(bytes->data(), length);
}

bool AACDecoder::read(const unsigned char* data, unsigned int length) {
    if (_inputPending || !data) return false;
    _inputPending = checks::guarded([&] {
        _input.assign(data, data + length);
        return true;
    });
    // A failed copy drops the stream as well, so decoding starts afresh with the next input.
    if (!_inputPending) reset();
    return _inputPending;
}

bool AACDecoder::decode(Audio& audio) {
    if (!_initialized || !_inputPending) return false;
    _inputPending = checks::guarded([&] {
        // Created on the first decode, so settings made before that count. Later changes wait
        // until reset() has dropped the stream.
        if (!_stream) {
            AACStream::Options options = {mostChannels(_downmixing), _heDecoding};
            if (!_usesHeaders) options.raw = {_objectType == AAC_MAIN, _sampleRate, _channels};
            _stream = std::make_unique<AACStream>(options);
        }
        if (!_input.empty()) _stream->append(_input);
        // The chunk is handed over once; further calls with the same input only ask for the next
        // frame.
        _input.clear();
        return _stream->next(audio);
    });
    return _inputPending;
}

void AACDecoder::reset() {
    _stream.reset();
    _input.clear();
    _inputPending = false;
}

void AACDecoder::setStreamProperties(AudioObjectTypeEnum objectType, unsigned int sampleRate,
                                     unsigned int channels) {
    _usesHeaders = false;
    _objectType = objectType;
    _sampleRate = sampleRate;
    _channels = channels;
}

}  // namespace quarnel::thirdparty::mainconcept::mpeg4
