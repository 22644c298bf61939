#pragma once

// ALSA 1.2.8 declares its per-thread error hook outside its own extern "C" block.
extern "C" {
#include <alsa/asoundlib.h>
}

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

namespace quarnel {

class Audio;

/// The default ALSA device, with a thread that feeds it from a queue of pieces.
class AudioOutput {
public:
    using Piece = std::vector<unsigned char>;

    /// Opens the device in the format of `audio`; null when it cannot be.
    static std::unique_ptr<AudioOutput> open(const Audio& audio);

    /// Factors from 0 to 1 for the even and the odd channels. Mono takes the greater.
    void setGains(double left, double right);

    void enqueue(Piece piece);
    /// The pieces that the device has not yet taken in full.
    std::size_t queued() const;
    bool isSounding() const;
    /// Whether the device has refused samples since the last call.
    bool takeFailure() { return _failed.exchange(false); }

private:
    struct DeviceCloser {
        void operator()(snd_pcm_t* device) const { snd_pcm_close(device); }
    };
    using Device = std::unique_ptr<snd_pcm_t, DeviceCloser>;

    AudioOutput(Device device, const Audio& format);

    void run(std::stop_token stop);
    bool playPiece(std::span<const unsigned char> piece, const std::stop_token& stop);
    bool writeFrames(std::span<const unsigned char> frames, const std::stop_token& stop);
    void applyGains(std::span<unsigned char> frames) const;
    bool holdsUnplayedFrames();

    const Device _device;
    const unsigned int _channels;
    const unsigned int _sampleBytes;
    std::array<std::atomic<double>, 2> _gains{1.0, 1.0};
    std::atomic<bool> _failed = false;
    Piece _chunk;  ///< The feeder's own. Between pieces it holds the start of a split frame.

    mutable std::mutex _mutex;
    std::condition_variable_any _arrived;
    std::deque<Piece> _pieces;
    bool _sounding = false;

    std::jthread _feeder;  ///< Last, so that it stops before the rest goes.
};

}  // namespace quarnel
