#pragma once

#include <algorithm>
#include <compare>

#include "quarnel/Export.h"

namespace quarnel::gis {

/// A tile of the spherical Mercator pyramid. Row 0 lies just north of the equator and column 0 just
/// east of the prime meridian; they grow northwards and eastwards, and are negative beyond.
class QUARNEL_API TileTag {
public:
    static constexpr unsigned int MAXIMUM_LEVEL = 21;

    TileTag() = default;
    TileTag(int row, int column, unsigned int level) : _row(row), _column(column) {
        setLevel(level);
    }

    int getLatitudeIndex() const { return _row; }
    void setLatitudeIndex(int row) { _row = row; }
    int getLongitudeIndex() const { return _column; }
    void setLongitudeIndex(int column) { _column = column; }
    unsigned int getLevel() const { return _level; }
    /// Stores at most `MAXIMUM_LEVEL`.
    void setLevel(unsigned int level) { _level = std::min(level, MAXIMUM_LEVEL); }

    int getMaximumAbsIndex() const { return (1 << _level) - 1; }
    /// Neither index is beyond `getMaximumAbsIndex`. `MapClient::isValidTile` is the exact test.
    bool isValid() const {
        const int limit = getMaximumAbsIndex();
        return std::max(_row, _column) <= limit && std::min(_row, _column) >= -limit;
    }

    /// By row, then column, then level.
    auto operator<=>(const TileTag&) const = default;

private:
    int _row = 0;
    int _column = 0;
    unsigned int _level = 0;
};

}  // namespace quarnel::gis
