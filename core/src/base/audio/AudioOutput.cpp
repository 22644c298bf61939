/*
 * Plays interleaved samples through ALSA from a thread of its own. enqueue() puts pieces in a
 * queue; run() takes them one by one, playPiece() cuts them into chunks and scales these with
 * applyGains(), and writeFrames() hands them to the device. The mutex guards the queue and
 * _sounding, while the gains and the failure flag are atomic. Once the feeder runs, it alone uses
 * the device and _chunk, so neither needs a lock.
 */
#include "core/src/base/audio/AudioOutput.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstring>

#include "quarnel/base/Audio.h"

namespace quarnel {
namespace {

constexpr unsigned int kLatencyMicroseconds = 100'000;
constexpr std::size_t kChunkFrames = 1024;
constexpr std::chrono::milliseconds kPollPeriod{10};

snd_pcm_format_t sampleFormat(unsigned int bits) {
    switch (bits) {
        case 8: return SND_PCM_FORMAT_U8;
        case 16: return SND_PCM_FORMAT_S16_LE;
        case 24: return SND_PCM_FORMAT_S24_3LE;
        case 32: return SND_PCM_FORMAT_S32_LE;
        default: return SND_PCM_FORMAT_UNKNOWN;
    }
}

/// Keeps ALSA from writing this thread's errors to the host's error stream.
class Silence {
public:
    // The handler belongs to a thread, so the object must be destroyed on the thread that made it.
    ~Silence() { snd_lib_error_set_local(_previous); }

private:
    static void discard(const char*, int, const char*, int, const char*, va_list) {}

    snd_local_error_handler_t _previous = snd_lib_error_set_local(discard);
};

void scaleSample(std::span<unsigned char> sample, double gain) {
    if (sample.size() == 1) {
        constexpr int kSilence = 128;
        // Unsigned samples rest at 128, so the gain applies to the distance from there: 228 at
        // gain 0.5 becomes 128 + 50 = 178.
        sample[0] = kSilence + static_cast<int>((sample[0] - kSilence) * gain);
        return;
    }
    // In the high bytes of a 32-bit number, a little-endian sample of any width keeps its sign.
    std::int32_t value = 0;
    auto* const highBytes = reinterpret_cast<unsigned char*>(&value + 1) - sample.size();
    std::ranges::copy(sample, highBytes);
    // A 16-bit -2 sits here as -131072; at gain 0.5 it becomes -65536, whose two high bytes read
    // -1.
    value = static_cast<std::int32_t>(value * gain);
    std::copy_n(highBytes, sample.size(), sample.begin());
}

}  // namespace

std::unique_ptr<AudioOutput> AudioOutput::open(const Audio& audio) {
    const snd_pcm_format_t format = sampleFormat(audio.getBitResolution());
    const unsigned int channels = audio.getNumberOfChannels();
    if (format == SND_PCM_FORMAT_UNKNOWN || channels == 0 || audio.getSampleRate() == 0) {
        return nullptr;
    }
    const Silence silence;
    snd_pcm_t* handle = nullptr;
    // Non-blocking, so that a full device gives -EAGAIN and the feeder can still notice a stop
    // request.
    if (snd_pcm_open(&handle, "default", SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK) < 0) {
        return nullptr;
    }
    // Owns the handle from here on, so that a failure below closes the device.
    Device device(handle);
    if (snd_pcm_set_params(handle, format, SND_PCM_ACCESS_RW_INTERLEAVED, channels,
                           audio.getSampleRate(), true, kLatencyMicroseconds) < 0) {
        return nullptr;
    }
    return std::unique_ptr<AudioOutput>(new AudioOutput(std::move(device), audio));
}

AudioOutput::AudioOutput(Device device, const Audio& format)
    : _device(std::move(device)),
      _channels(format.getNumberOfChannels()),
      _sampleBytes(format.getBitResolution() / 8),
      _feeder([this](std::stop_token stop) { run(stop); }) {}

void AudioOutput::setGains(double left, double right) {
    // Mono samples all have channel index 0 and so use this gain alone.
    _gains[0] = _channels == 1 ? std::max(left, right) : left;
    _gains[1] = right;
}

void AudioOutput::enqueue(Piece piece) {
    const std::lock_guard lock(_mutex);
    _pieces.push_back(std::move(piece));
    _sounding = true;
    _arrived.notify_one();
}

std::size_t AudioOutput::queued() const {
    const std::lock_guard lock(_mutex);
    return _pieces.size();
}

bool AudioOutput::isSounding() const {
    const std::lock_guard lock(_mutex);
    return _sounding;
}

void AudioOutput::run(std::stop_token stop) {
    const Silence silence;
    const auto hasWork = [this] { return !_pieces.empty(); };
    std::unique_lock lock(_mutex);
    while (!stop.stop_requested()) {
        if (hasWork()) {
            // The reference stays valid without the lock: adding to the back of a deque moves no
            // element, and only this thread removes one. The piece stays in the queue while it is
            // fed, so queued() counts it.
            const Piece& piece = _pieces.front();
            lock.unlock();
            if (!playPiece(piece, stop)) _failed = true;
            lock.lock();
            _pieces.pop_front();
        } else if (_sounding) {
            // The device may still be playing after the queue runs empty, so it is asked every 10
            // ms until it has finished or a new piece arrives.
            if (!_arrived.wait_for(lock, stop, kPollPeriod, hasWork)) {
                _sounding = holdsUnplayedFrames();
            }
        } else {
            _arrived.wait(lock, stop, hasWork);
        }
    }
}

bool AudioOutput::playPiece(std::span<const unsigned char> piece, const std::stop_token& stop) {
    // Small chunks let a change of volume be heard at once.
    const std::size_t frameBytes = _channels * _sampleBytes;
    while (!piece.empty() && !stop.stop_requested()) {
        const auto next = piece.first(std::min(piece.size(), kChunkFrames * frameBytes));
        piece = piece.subspan(next.size());
        _chunk.insert(_chunk.end(), next.begin(), next.end());

        // Takes whole frames and leaves the rest unscaled in _chunk. With 4-byte frames, a 10-byte
        // piece gives 8 bytes now, and 2 wait for the next piece.
        const std::span frames(_chunk.data(), _chunk.size() / frameBytes * frameBytes);
        applyGains(frames);
        const bool written = writeFrames(frames, stop);
        _chunk.erase(_chunk.begin(), _chunk.begin() + frames.size());
        if (!written) return false;
    }
    return true;
}

bool AudioOutput::writeFrames(std::span<const unsigned char> frames, const std::stop_token& stop) {
    const std::size_t frameBytes = _channels * _sampleBytes;
    while (!frames.empty() && !stop.stop_requested()) {
        const auto count = snd_pcm_writei(_device.get(), frames.data(), frames.size() / frameBytes);
        if (count > 0) {
            frames = frames.subspan(count * frameBytes);
        } else if (count == 0 || count == -EAGAIN) {
            snd_pcm_wait(_device.get(), kPollPeriod.count());
        } else if (snd_pcm_recover(_device.get(), count, true) < 0) {
            // Reached when recovery fails. After a recovered underrun or suspend, the loop tries
            // the same frames again.
            return false;
        }
    }
    return true;
}

void AudioOutput::applyGains(std::span<unsigned char> frames) const {
    const std::array<double, 2> gains{_gains[0], _gains[1]};
    for (std::size_t index = 0; index < frames.size() / _sampleBytes; ++index) {
        const std::size_t channel = index % _channels;
        // In a six-channel frame, samples 0, 2 and 4 take the left gain and 1, 3 and 5 the right.
        scaleSample(frames.subspan(index * _sampleBytes, _sampleBytes), gains[channel % 2]);
    }
}

bool AudioOutput::holdsUnplayedFrames() {
    snd_pcm_sframes_t delay = 0;
    if (snd_pcm_delay(_device.get(), &delay) < 0 || delay <= 0) return false;
    // By itself the device starts only when its buffer is full.
    const snd_pcm_state_t state = snd_pcm_state(_device.get());
    // A sound shorter than the buffer leaves the device merely prepared; without the start here it
    // would not be heard.
    return state == SND_PCM_STATE_RUNNING ||
           (state == SND_PCM_STATE_PREPARED && snd_pcm_start(_device.get()) == 0);
}

}  // namespace quarnel
