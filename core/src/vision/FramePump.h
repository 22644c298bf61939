#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "core/src/codecs/files/ByteSource.h"
#include "core/src/codecs/files/PacketReader.h"
#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/vision/MPEG2TSVideoSource.h"

namespace quarnel::vision {

/// One video stream of a transport stream.
struct VideoStream {
    unsigned short pid = 0;
    unsigned char type = 0;  ///< As the program map states it.
};

/// Runs the packets of one video stream through a decoder, and drains that at their end.
class FramePump {
public:
    using StatusEnum = VideoSource::StatusEnum;

    /// Stands at the start of the input. The decoder is borrowed.
    FramePump(std::shared_ptr<codecs::ByteSource> input, VideoStream stream,
              codecs::VideoDecoder& decoder);

    /// Forgets all that was read, and goes on with the pictures that begin in [`start`, `end`).
    void restart(std::uint64_t start, std::uint64_t end);

    /// The image may be left referring to the decoder's memory.
    StatusEnum next(Image& image);
    /// Of the frame that `next` gave last, if it had one and no restart has come since.
    std::optional<std::uint64_t> timestamp() const { return _timestamp; }

private:
    StatusEnum feed();
    bool drain();

    std::shared_ptr<codecs::ByteSource> _input;
    VideoStream _stream;
    codecs::VideoDecoder& _decoder;
    std::optional<codecs::PacketReader> _packets;  ///< Empty once the decoder has been drained.
    std::uint64_t _end = codecs::kEndOfFile;
    std::optional<std::uint64_t> _timestamp;
};

}  // namespace quarnel::vision
