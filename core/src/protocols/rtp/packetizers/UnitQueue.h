#pragma once

#include <deque>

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

    explicit UnitQueue(Syntax syntax) : _syntax(syntax) {}

    /// False when memory runs out.
    bool append(ByteSpan bytes);
    /// Ends the unit that is open where the input ends.
    void finish();
    void clear() { *this = UnitQueue(_syntax); }

    bool empty() const { return _units.empty(); }
    std::size_t size() const { return _units.size(); }
    /// Valid until the next `append`.
    ByteSpan operator[](std::size_t index) const;
    void pop(std::size_t count = 1) { _units.erase(_units.begin(), _units.begin() + count); }

    // All positions count from the start of the stream.

    /// Of the first unit, or of the end of the input where there is none.
    std::uint64_t position() const { return empty() ? inputEnd() : _units.front().begin; }
    std::uint64_t inputEnd() const { return _windowBegin + _window.size(); }

private:
    struct Range {
        std::uint64_t begin;
        std::uint64_t end;
    };

    void dropUsedBytes();
    void cut();
    void closeUnit(std::uint64_t end);

    Syntax _syntax;
    codecs::ByteWindow _window;
    std::uint64_t _windowBegin = 0;
    std::uint64_t _searched = 0;
    std::optional<std::uint64_t> _openUnit;
    std::deque<Range> _units;
};

}  // namespace quarnel::protocols::rtp
