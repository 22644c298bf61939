/*
 * Feeds a bare video stream straight into a decoder and shows the pictures in the caller's thread.
 * receiveMedia reads the data, and showPictures takes out each finished picture, waits until it is
 * due and calls onNewImage. A change of direction restarts the decoder and sets _restart, which
 * resets the clock at the next picture.
 */
#include "quarnel/strell/tools/VideoDecoderClientMediaHandler.h"

#include <utility>

#include "core/src/codecs/pictures/Decoders.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/tools/client/Pacing.h"

namespace quarnel::strell::tools {

namespace {

bool initializeDecoder(codecs::VideoDecoder& decoder, const char* method) {
    return decoder.initialize() || ClassLog{"VideoDecoderClientMediaHandler"}.fail(
                                       method, "The video decoder failed to initialize.");
}

}  // namespace

VideoDecoderClientMediaHandler& VideoDecoderClientMediaHandler::operator=(
    const VideoDecoderClientMediaHandler& other) {
    // Only the settings are copied, so both handlers then use the same decoder and image. The
    // clock, the direction and a pending restart stay as they were.
    _settings = other._settings;
    return *this;
}

bool VideoDecoderClientMediaHandler::setVideoDecoder(codecs::VideoDecoder* decoder) {
    if (decoder) {
        decoder->reset();
        // On failure the previous decoder stays in place.
        if (!initializeDecoder(*decoder, "setVideoDecoder")) return false;
    }
    _settings.decoder = decoder;
    return true;
}

bool VideoDecoderClientMediaHandler::getVideoAspectRatio(double& ratio) const {
    return _settings.decoder && _settings.decoder->getAspectRatio(ratio);
}

bool VideoDecoderClientMediaHandler::initialize() {
    // Without a decoder or an image nothing will be decoded, so there is nothing to initialize and
    // that counts as success.
    return !_settings.decoder || !_settings.image ||
           initializeDecoder(*_settings.decoder, "initialize");
}

bool VideoDecoderClientMediaHandler::receiveMedia(const unsigned char* data, unsigned int length,
                                                  unsigned int& lengthRead, bool endOfMedia) {
    lengthRead = length;
    const bool decodes = _settings.decoder && _settings.image;
    if (length != 0 && decodes) {
        if (_settings.decoder->read(data, length)) {
            showPictures();
        } else {
            // A failed read shows only in this length, as the method returns true in any case.
            // Without a decoder or image the data counts as read in full.
            lengthRead = 0;
        }
    }
    updateTiming();
    if (endOfMedia) {
        // The decoder holds pictures back until it knows that no more will come.
        if (decodes && codecs::mpeg2::pauseVideo(*_settings.decoder)) showPictures();
        this->endOfMedia();
    }
    return true;
}

void VideoDecoderClientMediaHandler::showPictures() {
    while (_settings.decoder->decode(*_settings.image)) {
        updateTiming();
        // The flag is used up by the first picture after a change of direction. In reverse,
        // awaitPicture then shows that picture without waiting.
        const bool restarted = std::exchange(_restart, false);
        if (restarted) _clock.reset();
        if (_settings.timingEnabled) {
            awaitPicture(_clock, *_settings.decoder, _direction, restarted);
        }
        onNewImage();
    }
}

void VideoDecoderClientMediaHandler::updateTiming() {
    // If the source manages the timing, the period stays at the 0 that mediaSourceSet gave the
    // clock.
    if (_sourceManagesTiming || !_settings.decoder) return;
    double period = 0;
    _clock.setPeriod(_settings.decoder->getFramePeriod(period) ? period
                                                               : _settings.defaultFramePeriod);
}

bool VideoDecoderClientMediaHandler::mediaSourceSet(bool managesTiming) {
    _direction = MediaSource::FORWARD;
    _sourceManagesTiming = managesTiming;
    _clock.setPeriod(0);
    if (_settings.decoder) restartDecoder(*_settings.decoder, _direction);
    return true;
}

void VideoDecoderClientMediaHandler::mediaAcquisitionDirectionSet(
    MediaSource::DirectionEnum direction) {
    // The exchange gives the old direction, so setting the same one again does not disturb the
    // decoder.
    if (std::exchange(_direction, direction) == direction) return;
    _restart = true;
    // This also returns the decoder to normal speed, until playbackSpeedSet is called again.
    if (_settings.decoder) restartDecoder(*_settings.decoder, direction);
}

void VideoDecoderClientMediaHandler::playbackSpeedSet(ClientConduit::PlaybackSpeedEnum speed) {
    if (_settings.decoder) _settings.decoder->setFramesToSkip(framesToSkipAt(speed));
}

}  // namespace quarnel::strell::tools
