#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>

#include "core/src/codecs/pictures/PictureWatch.h"
#include "core/src/codecs/stream/CodecGuard.h"
#include "core/src/vision/VideoTimes.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/MPEG2TSVideoSource.h"

namespace quarnel::vision {

/// Runs the packets of one video stream through a decoder, and drains that at their end. Where the
/// file goes on in another codec or on another PID, that end is an `UNSUPPORTED_STREAM`.
class FramePump {
public:
    using StatusEnum = VideoSource::StatusEnum;

    /// Gives the time of a frame that lacks one: so many after that at `time`, near the offset, or
    /// before it if the number is negative.
    using FindTime = std::function<std::optional<std::uint64_t>(
        std::uint64_t time, std::ptrdiff_t frames, std::uint64_t offset)>;

    /// Stands at the start of the input. The times and the decoder are borrowed.
    FramePump(VideoTimes& times, codecs::VideoDecoder& decoder,
              codecs::PictureWatch::FindWhole findWhole, FindTime findTime);

    /// Forgets all that was read, and goes on with the pictures that begin in `range`. The decoder
    /// keeps its number of frames to skip.
    void restart(ByteRange range);
    codecs::VideoDecoder& decoder() { return _decoder; }

    /// The image may be left referring to the decoder's memory.
    StatusEnum next(Image& image);
    /// The same for an image that refers to the caller's memory, which is filled. A frame that does
    /// not fit there waits for the next call.
    StatusEnum fill(Image& image);
    /// Of the frame that `next` gave last, unless none before it had one since the last restart.
    std::optional<std::uint64_t> timestamp() const { return _timestamp; }
    /// Whether a loss of packets shows in that frame.
    bool isDamaged() const { return _isDamaged; }
    /// Whether more may come than the last frames that were taken from the decoder, since the file
    /// has grown, or was about to.
    bool hasEndedEarly() {
        return _isDrained && _endStatus == StatusEnum::END_OF_STREAM && !_waiting &&
               _end == codecs::kEndOfFile && (_isCutShort || _packets->next());
    }
    /// At the end of a file that grows, has the decoder give all that it holds, though the next
    /// pictures may belong between. False when it has.
    bool endEarly();
    /// Of the packet that was read last.
    std::uint64_t offset() const { return _packets->offset(); }
    /// Whether it has read through that byte since the last restart, and can go on.
    bool hasPassed(std::uint64_t offset) const {
        return !_isDrained && _start <= offset && offset <= _packets->offset();
    }

private:
    void begin();
    StatusEnum decode(Image& image);
    StatusEnum decodeNext(Image& image);
    void findFirstTime(Image& image);
    StatusEnum deliver(Image& image);
    std::optional<std::uint64_t> findTimestamp();
    StatusEnum give(const codecs::mpeg2::PESPacket& packet, std::optional<std::uint64_t> time);
    bool isGrowing();
    StatusEnum feed();

    VideoTimes& _times;
    codecs::VideoDecoder& _decoder;
    codecs::PictureWatch::FindWhole _findWhole;
    FindTime _findTime;
    std::optional<codecs::PacketReader> _packets;  ///< Never empty.
    bool _isDrained = false;
    bool _isCutShort = false;  ///< Drained before its time.
    StatusEnum _endStatus = StatusEnum::END_OF_STREAM;
    codecs::CodecGuard _codec;
    codecs::Timeline::Watch _watch;
    std::optional<codecs::PictureWatch> _pictures;  ///< Never empty.
    std::uint64_t _start = 0;
    std::uint64_t _end = codecs::kEndOfFile;
    std::uint64_t _knownSize = 0;                                      ///< Of the file.
    std::optional<std::chrono::steady_clock::time_point> _growthTime;  ///< When that last moved.
    std::optional<std::uint64_t> _timestamp;
    struct {
        std::optional<std::uint64_t> time;  ///< That a frame had.
        std::ptrdiff_t frames = 0;          ///< Since then; negative before the first.
    } _lastTime;
    bool _hasSoughtTime = false;  ///< For the frames before the first that has one.
    struct {
        const codecs::mpeg2::PESPacket* packet = nullptr;
        std::optional<std::uint64_t> time;  ///< Of the picture that begins in it.
    } _waitingPacket;                       ///< Until the pictures before it are shown.
    bool _isDamaged = false;
    std::uint64_t _decodedFrames = 0;  ///< Since the last restart.
    std::optional<Image> _waiting;     ///< The frame that did not fit.
};

}  // namespace quarnel::vision
