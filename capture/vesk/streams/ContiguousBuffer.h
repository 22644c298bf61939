#pragma once

#include <string>
#include <vector>

#include "capture/vesk/streams/IByteStream.h"

namespace VideoDecoding {

/// Makes runs of bytes contiguous whatever the boundaries of the raw chunks that hold them. It
/// copies only a run that straddles a boundary, and `readAhead` bytes beyond it.
///
/// The caller keeps a pointer to its next byte, null at first, and applies every shift to it.
class VContiguousBuffer {
public:
    /// These act as `IByteStream::GetNextChunk` and `IByteStream::Release` do.
    using TReadFunction = int (*)(void* user, TBytePointer* begin, TBytePointer* end);
    using TReleaseFunction = std::int64_t (*)(void* user, TBytePointer pointer);

    VContiguousBuffer(TReadFunction read, TReleaseFunction release, void* user, int readAhead,
                      std::string name);

    void SetUser(void* user) { m_User = user; }

    /// Makes `length` bytes readable at the shifted `pointer`, or returns the read function's
    /// failure. The shift applies in both cases.
    int Request(TBytePointer pointer, int length, std::int64_t& shift);

    /// Where the byte at `pointer` lies in its raw chunk.
    TBytePointer ToRaw(TBytePointer pointer) const;

    /// Releases the bytes before `pointer` and returns the shift for the rest.
    std::int64_t ReleaseUpTo(TBytePointer pointer);

    /// Drops the copy; pointers into it become invalid.
    void Reset();

    std::string GetStatistics() const;

private:
    /// Runs to the next piece, or to the end of the copy.
    struct VPiece {
        std::size_t m_BufferOffset;
        TBytePointer m_Raw;
    };

    bool IsConcatenated() const { return !m_BufferMap.empty(); }
    bool IsInCopy(TBytePointer pointer) const;
    TBytePointer GetUsableEnd() const;
    std::vector<VPiece>::const_iterator FindPiece(std::size_t offset) const;

    int MakeContiguous(TBytePointer& pointer, std::int64_t length);
    int ReadChunk();
    int ExtendCopy(std::size_t size);
    std::size_t DropReleasedBytes();

    TReadFunction m_Read;
    TReleaseFunction m_Release;
    void* m_User;
    int m_ReadAhead;
    std::string m_Name;

    TBytePointer m_Uncopied = nullptr;  ///< The raw byte that follows the copy.
    TBytePointer m_RawEnd = nullptr;    ///< Of the newest chunk.
    std::vector<std::uint8_t> m_Buffer;
    std::vector<VPiece> m_BufferMap;

    std::uint32_t m_Usages = 0;
    std::size_t m_MaxSize = 0;
    std::uint32_t m_Concatenations = 0;
    std::uint32_t m_AlignedRequests = 0;
};

}  // namespace VideoDecoding
