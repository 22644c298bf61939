#include "plugins/libav/decoding/UnitSplitter.h"

#include <algorithm>
#include <utility>

namespace quarnel::plugins {

void UnitSplitter::append(ByteSpan chunk) {
    if (_lastStart) {
        // Its last bytes may be the beginning of the next start code.
        _searchFrom =
            std::max(*_lastStart + kStartCodeLength, _bytes.size() + 1 - kStartCodeLength);
        _unitStart = std::exchange(_lastStart, std::nullopt);
    }
    if (_unitStart && _searchFrom - *_unitStart > kLongestCodedPicture) _unitStart.reset();
    const std::size_t used = _unitStart.value_or(_searchFrom);
    _bytes.erase(_bytes.begin(), _bytes.begin() + used);
    _baseOffset += used;
    _searchFrom -= used;
    if (_unitStart) _unitStart = 0;
    plugins::append(_bytes, chunk);
}

std::optional<Unit> UnitSplitter::next(bool atEnd) {
    const auto unitBetween = [this](std::size_t start, std::size_t end) {
        const std::size_t length = std::min(end - start, kLongestCodedPicture);
        return Unit{ByteSpan(_bytes).subspan(start, length), _baseOffset + start};
    };

    while (const auto startCode = find(_bytes, kStartCode, _searchFrom)) {
        _searchFrom = *startCode + kStartCodeLength;
        if (const auto start = std::exchange(_unitStart, startCode)) {
            return unitBetween(*start, *startCode);
        }
    }
    // The last bytes may be the beginning of a start code.
    const std::size_t undecided = std::min(_bytes.size(), atEnd ? 0 : kStartCodeLength - 1);
    _searchFrom = std::max(_searchFrom, _bytes.size() - undecided);
    if (!atEnd || !_unitStart) return std::nullopt;
    _lastStart = std::exchange(_unitStart, std::nullopt);
    return unitBetween(*_lastStart, _bytes.size());
}

}  // namespace quarnel::plugins
