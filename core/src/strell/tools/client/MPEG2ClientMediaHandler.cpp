/*
 * Turns packets into timed pictures and sound. While the buffer thread is active, receiveMedia
 * queues the data and the thread reads it later through receiveBufferedMedia; otherwise reading
 * and decoding run in the caller's thread. A derived class supplies readMedia, decodeMedia and
 * resetDemultiplexers, and hands its packets to playVideo and playAudio. Changes of direction and
 * speed go through betweenSteps, so that another thread cannot make them in the middle of a step.
 */
#include "quarnel/strell/tools/MPEG2ClientMediaHandler.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/pictures/Decoders.h"
#include "core/src/codecs/pictures/PictureWatch.h"
#include "core/src/codecs/stream/CodecGuard.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/tools/client/Pacing.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::strell::tools {

namespace {

constexpr unsigned int kBufferLength = 524688;
/// In pictures. Video without key frames is whole after one, though not every decoder says so.
constexpr unsigned int kLongestRefresh = 50;
constexpr char kVideoFailure[] = "The video decoder failed to initialize.";
constexpr char kAudioFailure[] = "The audio decoder failed to initialize.";

/// A null decoder needs nothing.
bool prepare(auto* decoder) {
    if (!decoder) return true;
    decoder->reset();
    return decoder->initialize();
}

}  // namespace

MPEG2ClientMediaHandler::MPEG2ClientMediaHandler(const char* className,
                                                 codecs::VideoDecoder* videoDecoder,
                                                 codecs::AudioDecoder* audioDecoder, Image* image,
                                                 Audio* audio, unsigned int imageIndex,
                                                 unsigned int audioIndex)
    : MediaHandlerBufferThread(kBufferLength),
      _className(className),
      _videoDecoder(videoDecoder),
      _audioDecoder(audioDecoder),
      _image(image),
      _audio(audio),
      _imageIndex(imageIndex),
      _audioIndex(audioIndex),
      _codec(std::make_unique<codecs::CodecGuard>()),
      _periodMeter(std::make_unique<FramePeriodMeter>()) {}

MPEG2ClientMediaHandler::~MPEG2ClientMediaHandler() = default;

bool MPEG2ClientMediaHandler::fail(const char* method, const char* reason) const {
    return ClassLog{_className}.fail(method, reason);
}

// Settings.

bool MPEG2ClientMediaHandler::setVideoDecoder(codecs::VideoDecoder* decoder) {
    // A decoder that fails to initialize is not taken over, and the previous one stays in use.
    if (!prepare(decoder)) return fail("setVideoDecoder", kVideoFailure);
    _videoDecoder = decoder;
    *_codec = codecs::CodecGuard();
    // The watch was made for the codec of the previous decoder. The next call of playVideo makes a
    // new one.
    _pictures.reset();
    return true;
}

bool MPEG2ClientMediaHandler::setAudioDecoder(codecs::AudioDecoder* decoder) {
    if (!prepare(decoder)) return fail("setAudioDecoder", kAudioFailure);
    _audioDecoder = decoder;
    return true;
}

bool MPEG2ClientMediaHandler::getImagePresentationTimestamp(std::uint64_t& timestamp) const {
    // Without a timestamp the caller's variable keeps its value, and the result is false.
    timestamp = _imagePTS.value_or(timestamp);
    return _imagePTS.has_value();
}

bool MPEG2ClientMediaHandler::getVideoAspectRatio(double& ratio) const {
    return _videoDecoder && _videoDecoder->getAspectRatio(ratio);
}

void MPEG2ClientMediaHandler::overrideSourceTiming(double resetThreshold) {
    _usesSourceTiming = false;
    setResetThreshold(resetThreshold);
}

void MPEG2ClientMediaHandler::setResetThreshold(double periods) {
    // A negative threshold becomes 0, which giveUpLag takes as switched off.
    _resetThreshold = std::max(periods, 0.0);
}

// What the conduit tells.

bool MPEG2ClientMediaHandler::initialize() {
    if (decodesVideo() && !_videoDecoder->initialize()) return fail("initialize", kVideoFailure);
    if (decodesAudio() && !_audioDecoder->initialize()) return fail("initialize", kAudioFailure);
    return true;
}

bool MPEG2ClientMediaHandler::mediaSourceSet(bool managesTiming) {
    // The thread has to be gone first, since the fields below are changed without betweenSteps.
    exitThread();
    _sourceManagesTiming = managesTiming;
    _speed = SPEED_1X;
    *_codec = codecs::CodecGuard();
    _clock.setPeriod(0);
    restart(MediaSource::FORWARD);
    if (_audioDecoder) _audioDecoder->reset();
    // Without this thread, isActive stays false and receiveMedia decodes in the caller's thread.
    if (managesTiming && _bufferingEnabled) start(0, getMediaAcquisitionThreadStackSize());
    return true;
}

void MPEG2ClientMediaHandler::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum direction) {
    if (direction == _direction) return;
    // Drops the blocks buffered for the old direction, so that the restarted demultiplexers are
    // not fed with them.
    if (isActive()) setDirection(direction);
    betweenSteps([&] {
        _resetPending = true;
        restart(direction);
    });
}

void MPEG2ClientMediaHandler::restart(MediaSource::DirectionEnum direction) {
    _direction = direction;
    _imagePTS.reset();
    *_periodMeter = {};
    _pictures.reset();
    // After a restart the decoder may lack the pictures that later ones refer to, so showPictures
    // may again leave out damaged ones.
    _mayPassOver = kLongestRefresh;
    resetDemultiplexers();
    // This also sets the frames to skip back to 0.
    if (_videoDecoder) restartDecoder(*_videoDecoder, direction);
}

void MPEG2ClientMediaHandler::playbackSpeedSet(ClientConduit::PlaybackSpeedEnum speed) {
    betweenSteps([&] {
        _speed = speed;
        if (_videoDecoder) _videoDecoder->setFramesToSkip(framesToSkipAt(speed));
    });
}

void MPEG2ClientMediaHandler::mediaAcquisitionStarted() {
    // Time has passed since the last picture. The clock is reset when the next one comes, so that
    // the pause does not count as lag.
    betweenSteps([&] { _resetPending = true; });
    startMediaHandling();
}

// Receiving.

bool MPEG2ClientMediaHandler::receiveMedia(const unsigned char* data, unsigned int length,
                                           unsigned int& lengthRead, bool endOfMedia) {
    lengthRead = length;
    if (isActive()) {
        bufferMedia(data, length, endOfMedia);
        return true;
    }

    // An empty call marks a gap in the media, not an error.
    if (length == 0) {
        if (!_sourceManagesTiming) giveUpLag();
    } else if (readMedia(data, length)) {
        while (!decodeMedia()) continue;
    } else {
        // Data that could not be read is reported as a length of 0; the method itself still
        // returns true.
        lengthRead = 0;
    }
    if (endOfMedia) finish();
    return true;
}

bool MPEG2ClientMediaHandler::receiveBufferedMedia(const unsigned char* data, unsigned int length) {
    // True tells the thread to decode in further steps before it takes the next block.
    if (length != 0) return readMedia(data, length);
    if (!_usesSourceTiming) giveUpLag();
    return false;
}

/// Shows the pictures that the decoder holds back until it knows that no more will come.
void MPEG2ClientMediaHandler::finish() {
    if (decodesVideo() && codecs::mpeg2::pauseVideo(*_videoDecoder)) showPictures();
    endOfMedia();
}

// Decoding.

bool MPEG2ClientMediaHandler::playVideo(codecs::mpeg2::PESPacket& packet, std::uint64_t losses) {
    Buffer& payload = *packet.getPayload();
    const bool isAdmitted = _codec->admits(payload, packet.hasPresentationTimestamp());
    // Logs only at the change from admitted to refused, not for each refused packet that follows.
    if (std::exchange(_wasAdmitted, isAdmitted) && !isAdmitted) {
        Logger::log(_className, "playVideo", "The video goes on in another codec.");
    }
    if (!_pictures) {
        _pictures = std::make_unique<codecs::PictureWatch>(codecs::codecOf(*_videoDecoder));
    }
    // The order of the conditions matters: in reverse, or for a refused packet, follow is not
    // called and _losses keeps its old count. With counts of 3, 3 and 4 in successive admitted
    // packets, the third one reports a loss.
    if (isAdmitted && _direction == MediaSource::FORWARD &&
        _pictures->follow(packet, 0, {}, losses != std::exchange(_losses, losses))) {
        // Gets the pictures of the finished stretch out of the decoder before the packet that
        // begins the next one is read.
        if (codecs::endVideo(*_videoDecoder)) showPictures();
        // showPictures calls onNewImage, and a change of direction or decoder made there resets
        // _pictures.
        if (_pictures) _pictures->cross(*_videoDecoder);
    }
    // Whoever was shown those pictures may have changed the direction or the decoder.
    const bool accepted =
        isAdmitted && _pictures && _videoDecoder->read(payload, payload.getLength());
    if (accepted) {
        if (packet.hasPresentationTimestamp()) stamp(packet.getPresentationTimestamp());
        showPictures();
    }
    // The payload is reset whether or not the decoder took it, so callers must not expect the data
    // afterwards.
    payload.reset();
    return accepted;
}

void MPEG2ClientMediaHandler::stamp(std::uint64_t pts) {
    // Going forward, the decoder carries the timestamp along and showPictures asks for it with
    // each picture. In reverse it is not asked, so the timestamp is kept here for the pictures
    // that follow.
    if (_direction == MediaSource::FORWARD) {
        _videoDecoder->setImageTimestamp(pts);
    } else {
        _imagePTS = pts;
    }
}

void MPEG2ClientMediaHandler::playAudio(codecs::mpeg2::PESPacket& packet) {
    // Sound is played only forward at normal speed.
    if (_direction != MediaSource::FORWARD || _speed != SPEED_1X) return;
    Buffer& payload = *packet.getPayload();
    if (_audioDecoder->read(payload, payload.getLength())) {
        while (_audioDecoder->decode(*_audio)) onNewAudio();
    }
    payload.reset();
}

MPEG2ClientMediaHandler::DecodedTypeEnum MPEG2ClientMediaHandler::decodeVideo() {
    return decodesVideo() && _videoDecoder->decode(*_image) ? DECODED_IMAGE : DECODED_NONE;
}

void MPEG2ClientMediaHandler::showPictures() {
    for (auto type = decodeVideo(); type != DECODED_NONE; type = decodeVideo()) {
        // Anything decoded that is not a picture is used up without being shown or timed.
        if (type != DECODED_IMAGE) continue;
        // Leaves out damaged pictures after a restart, but at most kLongestRefresh of them: after
        // 50 damaged ones the 51st is shown whatever its state. The first picture shown sets the
        // counter to 0, so later damaged pictures are shown as well.
        if (_mayPassOver > 0 && _videoDecoder->frameHasErrors()) {
            --_mayPassOver;
            continue;
        }
        _mayPassOver = 0;
        if (_direction == MediaSource::FORWARD) {
            std::uint64_t pts = 0;
            _imagePTS = _videoDecoder->getImageTimestamp(pts) ? std::optional(pts) : std::nullopt;
        }
        // The order counts: pace waits by the period that updateTiming sets, and the picture is
        // announced only when it is due.
        updateTiming();
        pace();
        onNewImage();
    }
}

// Timing.

void MPEG2ClientMediaHandler::updateTiming() {
    double period = 0;
    // If the source's timing is used, the decoder is not asked and the period is set to 0.
    // Otherwise the period that the decoder states wins over a measured one.
    if ((_sourceManagesTiming && _usesSourceTiming) || _videoDecoder->getFramePeriod(period)) {
        _clock.setPeriod(period);
    } else if (_direction == MediaSource::FORWARD) {
        const auto measured = _periodMeter->add(_imagePTS, _videoDecoder->getFramesSkipped());
        // Without a new measurement the clock keeps its last period.
        if (measured) _clock.setPeriod(*measured);
    }
}

void MPEG2ClientMediaHandler::pace() {
    // Has to come before the exchange below, since giveUpLag may set _resetPending and the reset
    // should apply to this very picture.
    if (!isActive() && _sourceManagesTiming && !_usesSourceTiming) giveUpLag();
    const bool reset = std::exchange(_resetPending, false);
    if (reset) _clock.reset();
    if (_timingEnabled) awaitPicture(_clock, *_videoDecoder, _direction, reset);
}

/// After a gap in the media, the next pictures are not rushed to make up for it.
void MPEG2ClientMediaHandler::giveUpLag() {
    // With a threshold of 4, a clock 5 periods behind is reset at the next picture, while one
    // exactly 4 behind still catches up.
    const double threshold = _resetThreshold;
    if (_timingEnabled && threshold > 0 && _clock.getPeriodsBehind() > threshold) {
        _resetPending = true;
    }
}

}  // namespace quarnel::strell::tools
