#pragma once

#include <memory>

#include "quarnel/Export.h"
#include "quarnel/base/Audio.h"

namespace quarnel {

class AudioOutput;

/// Plays `Audio` on the default ALSA device through a short queue, so that the next piece can be
/// handed over while the last one sounds. One thread drives a player.
class QUARNEL_API AudioPlayer {
public:
    enum PlayStatusEnum {
        PLAY_STATUS_QUEUED = 0,
        PLAY_STATUS_NOT_OPEN = 1,
        PLAY_STATUS_ERROR = 2,         ///< The device has refused samples; nothing was queued.
        PLAY_STATUS_BUSY = 3,          ///< The queue is full; nothing was queued.
        PLAY_STATUS_DEVICE_ERROR = 4,  ///< The device could not be opened in this format.
    };

    AudioPlayer();
    ~AudioPlayer();

    /// Starts afresh with room for `bufferCount` pieces, which must be at least 1.
    bool open(unsigned int bufferCount);
    /// Stops the sound at once. Volume and balance stay.
    void close();
    bool isOpen() const;

    /// Queues a copy of the samples, without waiting. The first piece opens the device and fixes
    /// the format until `close`: unsigned 8-bit, or signed little-endian 16, 24 or 32-bit PCM.
    PlayStatusEnum play(Audio& audio);
    bool isPlaying() const;

    /// From 0 to 1, at first 0.5. False, and without effect, before the first `play`.
    bool setVolume(double volume);
    /// From 0 (left only) to 1 (right only). False before the first `play`, but kept for it.
    bool setBalance(double balance);

private:
    std::unique_ptr<AudioOutput> _output;
    unsigned int _bufferCount = 0;
    double _volume = 0.5;
    double _balance = 0.5;
};

}  // namespace quarnel
