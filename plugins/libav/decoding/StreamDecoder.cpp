#include "quarnel/thirdparty/mainconcept/StreamDecoder.h"

#include "plugins/libav/decoding/Playback.h"

namespace quarnel::thirdparty::mainconcept {

StreamDecoder::StreamDecoder(std::unique_ptr<plugins::StreamSyntax> syntax)
    : _playback(std::make_unique<plugins::Playback>(std::move(syntax))) {}

StreamDecoder::~StreamDecoder() = default;

bool StreamDecoder::isInitialized() const {
    return _initialized;
}

bool StreamDecoder::initialize() {
    _initialized = true;
    return true;
}

bool StreamDecoder::read(Buffer& data, unsigned int length) {
    if (!_initialized || _playback->isBusy()) return false;
    const auto bytes = plugins::takeBytes(data, length);
    return bytes && read(bytes->data(), length);
}

bool StreamDecoder::read(const unsigned char* data, unsigned int length) {
    return _initialized && data && length > 0 && _playback->read({data, length});
}

bool StreamDecoder::flush() {
    return _initialized && _playback->flush();
}

bool StreamDecoder::decode(Image& image) {
    while (_playback->step()) {
        if (_playback->isReported()) return _playback->deliver(image);
    }
    return false;
}

void StreamDecoder::reset() {
    _playback->reset();
}

bool StreamDecoder::getFramePeriod(double& milliseconds) const {
    const auto info = _playback->info();
    if (!info || !info->framePeriod) return false;
    milliseconds = *info->framePeriod;
    return true;
}

unsigned int StreamDecoder::getFramesToSkip() const {
    return _playback->skipping.wanted;
}

bool StreamDecoder::setFramesToSkip(unsigned int frames) {
    _playback->skipping.wanted = frames;
    _playback->skipping.counted = 0;
    return true;
}

bool StreamDecoder::getByteRate(unsigned int&) const {
    return false;
}

codecs::DirectionEnum StreamDecoder::getDirection() const {
    return _playback->settings.direction;
}

bool StreamDecoder::setDirection(DirectionEnum direction) {
    _playback->settings.direction = direction;
    reset();
    return true;
}

bool StreamDecoder::isScanningInReverse() const {
    return _playback->settings.scanInReverse;
}

bool StreamDecoder::scanInReverse(bool scan) {
    _playback->settings.scanInReverse = scan;
    return true;
}

unsigned int StreamDecoder::getFramesSkipped() const {
    return _playback->skipping.reported;
}

bool StreamDecoder::setImageTimestamp(std::uint64_t timestamp) {
    return _playback->setTimestamp(timestamp);
}

bool StreamDecoder::getImageTimestamp(std::uint64_t& timestamp) const {
    const auto& known = _playback->current().timestamp;
    if (known) timestamp = *known;
    return known.has_value();
}

bool StreamDecoder::getAspectRatio(double& ratio) const {
    const auto info = _playback->info();
    if (!info) return false;
    const Size& sample = info->sampleAspectRatio;
    if (sample.getWidth() == 0 || sample.getHeight() == 0) return false;
    ratio = static_cast<double>(info->size.getWidth()) / info->size.getHeight() *
            (static_cast<double>(sample.getWidth()) / sample.getHeight());
    return true;
}

bool StreamDecoder::lastFrameSkipped() const {
    return _playback->skipping.currentSkipped;
}

bool StreamDecoder::returnsOnSkippedFrames() const {
    return _playback->settings.returnOnSkippedFrames;
}

bool StreamDecoder::setReturnOnSkippedFrames(bool enabled) {
    _playback->settings.returnOnSkippedFrames = enabled;
    return true;
}

bool StreamDecoder::frameHasErrors() const {
    return _playback->current().hasErrors;
}

void StreamDecoder::setFrameReorderingEnabled(bool enabled) {
    _playback->settings.reorder = enabled;
}

bool StreamDecoder::getFrameReorderingEnabled() const {
    return _playback->settings.reorder;
}

}  // namespace quarnel::thirdparty::mainconcept
