#pragma once

#include <limits>
#include <optional>
#include <vector>

#include "capture/vesk/streams/IByteStream.h"

namespace VideoDecoding {

/// Reads a borrowed descriptor from where it stands, up to `length` bytes or the end of the file.
/// Only the last chunk may be short. Chunks never move.
class VByteStream : public IByteStream {
public:
    VByteStream() = default;
    VByteStream(int fd, std::uint64_t chunkSize,
                std::uint64_t length = std::numeric_limits<std::uint64_t>::max())
        : m_Fd(fd), m_ChunkSize(chunkSize), m_Unread(length) {}

    using IByteStream::ForEachPiece;

    int GetNextChunk(TBytePointer& begin, TBytePointer& end) override;
    /// A pointer into no chunk is reported on the standard error stream and gives the first
    /// position.
    std::uint64_t GetPosition(TBytePointer pointer) override;
    TBytePointer GetPointer(std::uint64_t position) override;
    std::uint64_t GetFirstPosition() override { return m_FirstPosition; }
    int ForEachPiece(const TVisitor& visitor, std::uint64_t begin, std::uint64_t end) override;
    std::int64_t Release(TBytePointer pointer) override;

private:
    std::optional<std::size_t> FindChunk(TBytePointer pointer) const;
    void ReportStrayPointer(TBytePointer pointer) const;

    int m_Fd = -1;
    std::uint64_t m_ChunkSize = 4096;
    std::uint64_t m_Unread = std::numeric_limits<std::uint64_t>::max();
    std::vector<std::vector<std::uint8_t>> m_Chunks;  ///< Oldest first.
    std::uint64_t m_FirstPosition = 0;
    std::uint64_t m_EndPosition = 0;
};

/// Delivers borrowed memory as one chunk.
class VByteStreamMemory : public IByteStream {
public:
    VByteStreamMemory(TBytePointer begin, TBytePointer end) : m_Begin(begin), m_Size(end - begin) {}

    using IByteStream::ForEachPiece;

    int GetNextChunk(TBytePointer& begin, TBytePointer& end) override;
    std::uint64_t GetPosition(TBytePointer pointer) override { return pointer - m_Begin; }
    TBytePointer GetPointer(std::uint64_t position) override;
    std::uint64_t GetFirstPosition() override { return 0; }
    int ForEachPiece(const TVisitor& visitor, std::uint64_t begin, std::uint64_t end) override;
    std::int64_t Release(TBytePointer) override { return 0; }

private:
    TBytePointer m_Begin;
    std::uint64_t m_Size;
    bool m_Delivered = false;
};

}  // namespace VideoDecoding
