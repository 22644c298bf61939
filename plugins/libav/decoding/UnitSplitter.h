#pragma once

#include "plugins/libav/decoding/StreamSyntax.h"

namespace quarnel::plugins {

/// Cuts a stream, given in chunks of any size, at its start codes.
class UnitSplitter {
public:
    void append(ByteSpan chunk);
    /// The stream offset behind the last chunk.
    std::uint64_t endOffset() const { return _baseOffset + _bytes.size(); }

    /// The next unit, valid until the next `append`. With `atEnd`, the last one counts as whole; it
    /// comes again when more has been appended, as long as it is then.
    std::optional<Unit> next(bool atEnd);

private:
    Bytes _bytes;
    std::uint64_t _baseOffset = 0;
    std::optional<std::size_t> _unitStart;
    std::optional<std::size_t> _lastStart;  ///< Of the unit that was taken for whole.
    std::size_t _searchFrom = 0;
};

}  // namespace quarnel::plugins
