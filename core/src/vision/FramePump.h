#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "core/src/codecs/pictures/PictureWatch.h"
#include "core/src/codecs/stream/CodecGuard.h"
#include "core/src/vision/StreamSurvey.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// Runs the packets of one video stream through a decoder, and drains that at their end. Where the
/// file goes on in another codec or on another PID, that end is an `UNSUPPORTED_STREAM`.
class FramePump {
public:
    using StatusEnum = VideoSource::StatusEnum;

    /// Stands at the start of the input. Both are borrowed.
    FramePump(StreamSurvey& survey, codecs::VideoDecoder& decoder);

    /// Forgets all that was read, and goes on with the pictures that begin in `range`. The decoder
    /// keeps its number of frames to skip.
    void restart(ByteRange range);
    codecs::VideoDecoder& decoder() { return _decoder; }

    /// The image may be left referring to the decoder's memory, unless it refers to the caller's:
    /// that is filled. A frame that does not fit there waits for the next call.
    StatusEnum next(Image& image, bool isCallersMemory);
    /// Of the frame that `next` gave last, unless none before it had one since the last restart.
    std::optional<std::uint64_t> timestamp() const { return _timestamp; }
    /// Whether a loss of packets shows in that frame.
    bool isDamaged() const { return _isDamaged; }
    /// Whether more may come than the last frames that were taken from the decoder, since the file
    /// has grown, or was about to.
    bool hasEndedEarly() {
        return _isDrained && _endStatus == StatusEnum::END_OF_STREAM && !_waiting &&
               _range.end == codecs::kEndOfFile && (_isCutShort || _packets->next());
    }
    /// At the end of a file that grows, has the decoder give all that it holds, though the next
    /// pictures may belong between. False when it has.
    bool endEarly();
    /// Of the packet that was read last.
    std::uint64_t offset() const { return _packets->offset(); }
    /// Whether it has read through that byte since the last restart, and can go on.
    bool hasPassed(std::uint64_t offset) const {
        return !_isDrained && _range.start <= offset && offset <= _packets->offset();
    }

private:
    void begin();
    StatusEnum decode(Image& image);
    StatusEnum decodeNext(Image& image);
    void findFirstTime(Image& image);
    std::optional<std::uint64_t> findTimestamp();
    StatusEnum give(const codecs::mpeg2::PESPacket& packet, std::optional<std::uint64_t> time);
    bool isGrowing();
    StatusEnum feed();

    StreamSurvey& _survey;
    VideoTimes& _times;
    codecs::VideoDecoder& _decoder;
    std::optional<codecs::PacketReader> _packets;  ///< Never empty.
    bool _isDrained = false;
    bool _isCutShort = false;  ///< Drained before its time.
    StatusEnum _endStatus = StatusEnum::END_OF_STREAM;
    codecs::CodecGuard _codec;
    codecs::Timeline::Watch _watch;
    std::optional<codecs::PictureWatch> _pictures;  ///< Never empty.
    ByteRange _range;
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
