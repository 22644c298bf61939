#pragma once

#include <deque>
#include <functional>

#include "core/src/codecs/mpeg2/systems/files/PacketReader.h"

namespace quarnel::codecs {

/// A start code and the beginning of what it introduces.
struct StartCode {
    std::uint64_t offset;
    ByteSpan bytes;  ///< From the byte after 00 00 01; never empty. Lasts until the next call.
    /// Going forwards, the time of its packet, which is that of the first picture to begin there.
    std::optional<std::uint64_t> shown = {};

    std::uint8_t code() const { return bytes[0]; }
};

/// Walks through the start codes of a file's video, in either direction.
class StartCodeScanner {
public:
    struct Options {
        std::uint64_t from = 0;
        DirectionEnum direction = DirectionEnum::FORWARD;
        /// The most bytes to give with a start code. They stop short at the next one.
        std::size_t lookahead = 1;
        /// In an elementary stream, count a zero byte before a start code as part of it.
        bool longStartCodes = false;
        /// The step in which an elementary stream is read.
        std::size_t step = 2048;
        /// Hears the offset of each chunk, and ends the scan by answering false.
        std::function<bool(std::uint64_t)> proceed = {};
    };

    /// Without a container the source is an elementary stream.
    StartCodeScanner(std::shared_ptr<ByteSource> source, std::optional<Container> container,
                     Options options);

    /// For the first bytes of a stream, whose container it finds out and reports.
    static StartCodeScanner detect(const Buffer& data, std::size_t lookahead, bool& elementary,
                                   mpeg2::SystemUtilities::SystemTypeEnum& type);

    std::optional<StartCode> next();

    /// Reads no further chunk once this much video has been read.
    void stopAfter(std::uint64_t bytes) { _limit = bytes; }
    /// How much video has been read.
    std::uint64_t consumed() const { return _consumed; }

private:
    /// Where a chunk lies in the window, and its offset.
    struct Mark {
        std::size_t position;
        std::uint64_t offset;
        std::optional<std::uint64_t> shown;
    };

    std::optional<std::size_t> nextForwards();
    std::optional<std::size_t> nextBackwards();
    Chunk readChunk();
    void dropFront(std::size_t count);
    StartCode describe(std::size_t position, ByteSpan bytes) const;

    Options _options;
    std::optional<ChunkReader> _elementary;  ///< Either this or the next.
    std::unique_ptr<PacketReader> _packets;
    std::uint64_t _packetOffset = kEndOfFile;  ///< Of the last one.
    std::optional<std::uint64_t> _shown;       ///< The time that it states.
    std::uint64_t _consumed = 0;
    std::uint64_t _limit = kEndOfFile;
    bool _ended = false;

    Bytes _window;
    std::deque<Mark> _marks;
    std::size_t _cursor = 0;  ///< Parts the start codes that were given from the others.
};

}  // namespace quarnel::codecs
