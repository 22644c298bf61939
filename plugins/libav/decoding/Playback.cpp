#include "plugins/libav/decoding/Playback.h"

#include "libs/checks/Guarded.h"

namespace quarnel::plugins {

template <class Work>
bool Playback::resetUnless(Work work) {
    const bool succeeded = checks::guarded(work);
    if (!succeeded) reset();
    return succeeded;
}

ForwardPlayer& Playback::forwardPlayer() {
    return _forward ? *_forward : _forward.emplace(_syntax->makeFresh(), settings);
}

bool Playback::read(ByteSpan chunk) {
    return !_busy && resetUnless([&] {
        if (!isReversed()) {
            forwardPlayer().append(chunk);
        } else {
            if (!_reverse) _reverse.emplace(*_syntax, settings);
            _reverse->prepend(chunk);
        }
        return _busy = true;
    });
}

bool Playback::flush() {
    if (isReversed()) return true;
    return !_busy && resetUnless([&] {
        forwardPlayer().flush();
        return _busy = true;
    });
}

bool Playback::setTimestamp(std::uint64_t timestamp) {
    return !isReversed() && resetUnless([&] {
        forwardPlayer().setTimestamp(timestamp);
        return true;
    });
}

void Playback::reset() {
    _forward.reset();
    _reverse.reset();
    _current = {};
    _busy = false;
    skipping = {};
}

bool Playback::step() {
    if (!_busy) return false;
    resetUnless([&] {
        std::optional<DecodedPicture> picture = isReversed() ? nextInReverse() : _forward->next();
        _busy = picture.has_value();
        if (picture) {
            _current = std::move(*picture);
            countPicture();
        }
        return true;
    });
    return _busy;
}

std::optional<DecodedPicture> Playback::nextInReverse() {
    for (;;) {
        if (auto picture = _reverse->previous()) return picture;
        const std::optional<unsigned int> pictures = _reverse->findGroup();
        if (!pictures) return std::nullopt;

        const unsigned int afterFirst = *pictures - 1;
        const bool firstOnly =
            settings.scanInReverse || skipping.counted + afterFirst < skipping.wanted;
        if (firstOnly) skipping.counted += afterFirst;
        _reverse->play(firstOnly);
    }
}

void Playback::countPicture() {
    skipping.reported = skipping.counted;
    skipping.currentSkipped = skipping.counted < skipping.wanted;
    skipping.counted = skipping.currentSkipped ? skipping.counted + 1 : 0;
}

bool Playback::isReported() const {
    return !skipping.currentSkipped || (settings.returnOnSkippedFrames && !isReversed());
}

bool Playback::deliver(Image& image) {
    return skipping.currentSkipped ||
           resetUnless([&] { return _writer.write(*_current.frame, image); });
}

std::shared_ptr<const PictureInfo> Playback::info() const {
    if (_current.info || !_forward) return _current.info;
    return _forward->syntax().latestInfo();
}

}  // namespace quarnel::plugins
