#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

namespace VideoDecoding {

using TBytePointer = const std::uint8_t*;

/// The result for the end of the data. Success is 0, and errors are negative.
inline constexpr int kEndOfData = 1;

/// A shift leads from one place in memory to another, which need not lie in the same array.
inline std::int64_t ShiftBetween(TBytePointer from, TBytePointer to) {
    return static_cast<std::int64_t>(reinterpret_cast<std::uintptr_t>(to) -
                                     reinterpret_cast<std::uintptr_t>(from));
}

inline TBytePointer Shifted(TBytePointer pointer, std::int64_t shift) {
    return reinterpret_cast<TBytePointer>(reinterpret_cast<std::uintptr_t>(pointer) + shift);
}

/// Delivers bytes in chunks, which it keeps until they are released. A byte is also known by its
/// position, counted from the start of the stream. For one thread at a time.
class IByteStream {
public:
    /// A result other than 0 ends the visit.
    using TVisitor = std::function<int(TBytePointer piece, std::size_t size)>;
    using TPlainVisitor = int (*)(void* user, TBytePointer piece, std::size_t size);

    IByteStream() = default;
    IByteStream(const IByteStream&) = delete;
    IByteStream& operator=(const IByteStream&) = delete;
    virtual ~IByteStream() = default;

    virtual int GetNextChunk(TBytePointer& begin, TBytePointer& end) = 0;

    /// `pointer` may be the end of a chunk.
    virtual std::uint64_t GetPosition(TBytePointer pointer) = 0;
    /// Null for a position that the stream does not hold.
    virtual TBytePointer GetPointer(std::uint64_t position) = 0;
    /// The position of the oldest byte held.
    virtual std::uint64_t GetFirstPosition() = 0;

    /// Visits the contiguous pieces between two positions. Returns the visitor's last result, or -1
    /// for bytes that the stream does not hold. An empty visitor throws `boost::bad_function_call`.
    virtual int ForEachPiece(const TVisitor& visitor, std::uint64_t begin, std::uint64_t end) = 0;
    int ForEachPiece(TPlainVisitor visitor, void* user, std::uint64_t begin, std::uint64_t end) {
        return ForEachPiece(visitor ? TVisitor(std::bind_front(visitor, user)) : nullptr, begin,
                            end);
    }

    /// Gives up the bytes before `pointer`. Returns the shift for pointers to those that remain.
    virtual std::int64_t Release(TBytePointer pointer) = 0;
};

}  // namespace VideoDecoding
