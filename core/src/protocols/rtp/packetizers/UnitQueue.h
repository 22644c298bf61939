#pragma once

#include <deque>
#include <limits>

#include "core/src/codecs/stream/ByteWindow.h"
#include "core/src/protocols/rtp/Bytes.h"

namespace quarnel::protocols::rtp {

/// Cuts a video stream at its start codes and queues the units in place. Each byte is searched
/// once, however small the pieces in which it arrives.
class UnitQueue {
public:
    enum class Syntax {
        MPEG,  ///< A unit runs from its 00 00 01 to the next; it has at least four bytes.
        H264,  ///< A unit lies between start codes, without trailing zeros; it is never empty.
    };

    /// A unit that is longer than `longestPiece` is queued in pieces of that length, each as soon
    /// as more of the unit is known to follow. So a long unit is never held as a whole.
    explicit UnitQueue(Syntax syntax,
                       std::size_t longestPiece = std::numeric_limits<std::size_t>::max())
        : _syntax(syntax), _longestPiece(longestPiece) {}

    /// False when memory runs out.
    bool append(ByteSpan bytes);
    /// Ends the unit that is open where the input ends.
    void finish();
    void clear() { *this = UnitQueue(_syntax, _longestPiece); }

    bool empty() const { return _units.empty(); }
    std::size_t size() const { return _units.size(); }
    /// Valid until the next `append`.
    ByteSpan operator[](std::size_t index) const;
    bool startsUnit(std::size_t index) const { return _units[index].isFirst; }
    bool endsUnit(std::size_t index) const { return _units[index].isLast; }
    void pop(std::size_t count = 1) { _units.erase(_units.begin(), _units.begin() + count); }

    // All positions count from the start of the stream.

    /// Of the first unit, or of the end of the input where there is none.
    std::uint64_t position() const { return empty() ? inputEnd() : _units.front().begin; }
    std::uint64_t inputEnd() const { return _windowBegin + _window.size(); }

private:
    struct Range {
        std::uint64_t begin;
        std::uint64_t end;
        bool isFirst;  ///< Of its unit's pieces, as `isLast`.
        bool isLast;
    };

    void dropUsedBytes();
    void cut();
    void closeUnit(std::uint64_t end);
    /// Queues the pieces of the open unit that cannot be its last, as it goes on to `reach`.
    void cutPieces(std::uint64_t reach);

    Syntax _syntax;
    std::size_t _longestPiece;
    codecs::ByteWindow _window;
    std::uint64_t _windowBegin = 0;
    std::uint64_t _searched = 0;
    std::optional<std::uint64_t> _openUnit;  ///< Where the part of it begins that is not queued.
    bool _isOpenUnitWhole = true;
    std::deque<Range> _units;
};

}  // namespace quarnel::protocols::rtp
