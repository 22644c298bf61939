/*
 * Queues audio for an output that the first play() after open() creates and close() destroys.
 * play() does not wait for the sound: it refuses audio while the queue is full or when the device
 * has failed. Volume and balance are combined into one gain for each side.
 */
#include "quarnel/base/AudioPlayer.h"

#include <algorithm>

#include "core/src/base/audio/AudioOutput.h"

namespace quarnel {
namespace {

/// Not-a-number gives 0.
double clampToUnit(double value) {
    return value > 0 ? std::min(value, 1.0) : 0.0;
}

}  // namespace

AudioPlayer::AudioPlayer() = default;

AudioPlayer::~AudioPlayer() = default;

bool AudioPlayer::open(unsigned int bufferCount) {
    close();
    _bufferCount = bufferCount;
    return isOpen();
}

void AudioPlayer::close() {
    _output.reset();
    _bufferCount = 0;
}

bool AudioPlayer::isOpen() const {
    return _bufferCount > 0;
}

AudioPlayer::PlayStatusEnum AudioPlayer::play(Audio& audio) {
    if (!isOpen()) return PLAY_STATUS_NOT_OPEN;
    if (!_output) {
        _output = AudioOutput::open(audio);
        if (!_output) return PLAY_STATUS_DEVICE_ERROR;
        setVolume(_volume);
    }
    // Reading the failure clears it, so it costs one call and the next can queue again.
    if (_output->takeFailure()) return PLAY_STATUS_ERROR;
    if (_output->queued() >= _bufferCount) return PLAY_STATUS_BUSY;

    Buffer samples;
    AudioOutput::Piece piece(audio.getLength());
    if (!piece.empty() && !(audio.read(samples) && samples.copy(piece.data()))) {
        return PLAY_STATUS_ERROR;
    }
    _output->enqueue(std::move(piece));
    return PLAY_STATUS_QUEUED;
}

bool AudioPlayer::isPlaying() const {
    return _output && _output->isSounding();
}

bool AudioPlayer::setVolume(double volume) {
    if (!_output) return false;
    _volume = clampToUnit(volume);
    // A balance of 0.5 leaves both sides at full volume. With volume 0.8 and balance 0.75, left
    // gets 0.8 * 0.5 = 0.4 and right 0.8.
    _output->setGains(_volume * std::min(1.0, 2 * (1 - _balance)),
                      _volume * std::min(1.0, 2 * _balance));
    return true;
}

bool AudioPlayer::setBalance(double balance) {
    // Kept even without an output; play() applies it when it creates one.
    _balance = clampToUnit(balance);
    return setVolume(_volume);
}

}  // namespace quarnel
