/*
 * Maps points to whole-degree squares, spells and parses the degree parts of tile names, and
 * builds the tile for a square. A reader rounds a point to a Cell, forms a file name from its
 * corner, opens the file and hands it to makeTile. The skip functions work the other way round and
 * recognise such names in a directory listing.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "core/src/gis/elevation/Tile.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::gis {

using Tile = std::shared_ptr<const TileStruct>;

// Pads with zeros, so -7 with 2 digits gives S07. The number must fit into `digits`, or the
// unsigned subtraction wraps round.
inline std::string degreesName(char hemisphere, int degrees, std::size_t digits) {
    const std::string number = std::to_string(std::abs(degrees));
    return hemisphere + std::string(digits - number.size(), '0') + number;
}

inline std::string latitudeName(int degrees) {
    return degreesName(degrees < 0 ? 'S' : 'N', degrees, 2);
}

inline std::string longitudeName(int degrees) {
    return degreesName(degrees < 0 ? 'W' : 'E', degrees, 3);
}

/// Takes one of `letters` and a count of digits off the front of `name`.
inline bool skipDegrees(std::string_view& name, std::string_view letters, std::size_t digits) {
    // The length test comes first, so that name[0] exists and the whole prefix can be removed. A
    // character that is not a digit is only found after the removal, so `name` is shortened in
    // that case too.
    if (name.size() <= digits || letters.find(name[0]) == letters.npos) return false;
    const std::string_view number = name.substr(1, digits);
    name.remove_prefix(1 + digits);
    return number.find_first_not_of("0123456789") == number.npos;
}

inline bool skipLatitude(std::string_view& name) {
    return skipDegrees(name, "nNsS", 2);
}

inline bool skipLongitude(std::string_view& name) {
    return skipDegrees(name, "eEwW", 3);
}

/// Whether `test` passes for the name and the path of any entry of `directory`.
template <class Test>
bool anyEntry(const std::string& directory, Test test) {
    std::list<std::string> names;
    return FileUtilities::getFileList(names, directory) &&
           std::ranges::any_of(
               names, [&](const std::string& name) { return test(name, directory + '/' + name); });
}

/// A square degree, whose edge samples it shares with its neighbours.
struct Cell {
    // Rounding down, not towards zero, puts -0.5 into the square from -1 to 0. The upper limits
    // put latitude 90 and longitude 180 into the last square, since no square begins there.
    Cell(double latitude, double longitude)
        : south(std::min(static_cast<int>(std::floor(latitude)), 89)),
          west(std::min(static_cast<int>(std::floor(longitude)), 179)) {}

    Tile makeTile(const TileFormat& format, int rowsPerDegree, int columnsPerDegree,
                  files::File file) const {
        const GeoBox area(south + 1, west, south, west + 1);
        // Both edges carry samples, hence the extra row and column: 1200 per degree make 1201
        // rows.
        const TileLattice lattice{area.north,           area.west,     rowsPerDegree + 1,
                                  columnsPerDegree + 1, rowsPerDegree, columnsPerDegree};
        return std::make_shared<TileStruct>(format, lattice, area, std::move(file));
    }

    int south;
    int west;
};

}  // namespace quarnel::gis
