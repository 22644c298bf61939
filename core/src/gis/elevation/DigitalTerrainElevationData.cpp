/*
 * Finds DTED tiles, which are stored as one file for each square degree in directories named by
 * longitude. getTile turns a point into a Cell, opens the first file whose name fits, and takes
 * the resolution from the designator inside the file. holdsTiles looks at names alone to tell
 * whether a directory is laid out this way.
 */
#include "quarnel/gis/DigitalTerrainElevationData.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "core/src/gis/elevation/Cell.h"
#include "core/src/gis/elevation/Tile.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::gis {
namespace {

// DTED (MIL-PRF-89020): three header records of 3428 bytes, then one record for each meridian,
// with 8 bytes before its heights and a checksum of 4 after them.

constexpr TileFormat kDtedFormat{.voidValue = DigitalTerrainElevationData::NULL_VALUE,
                                 .recordsAreMeridians = true,
                                 .signAndMagnitude = true,
                                 .allowsGaps = true,
                                 .headerLength = 3428 + 8,
                                 .recordOverhead = 8 + 4};

struct DtedLevel {
    std::string_view designator;
    int rowsPerDegree;
};

constexpr DtedLevel kDtedLevels[] = {{"DTED0", 120}, {"DTED1", 1200}, {"DTED2", 3600}};
constexpr std::size_t kDtedDesignatorOffset = 139;

/// Towards the poles the meridians are this many times further apart than the parallels.
int dtedZoneFactor(const Cell& cell) {
    // Counts from the edge nearer the equator, so both hemispheres change at the same distance.
    // South -51 gives 50 and factor 2, as north 50 does, while south -50 gives 49 and factor 1.
    const int fromEquator = cell.south >= 0 ? cell.south : -(cell.south + 1);
    if (fromEquator < 50) return 1;
    if (fromEquator < 70) return 2;
    if (fromEquator < 75) return 3;
    return fromEquator < 80 ? 4 : 6;
}

files::File openDtedFile(const std::string& directory, const Cell& cell) {
    const std::string name = '/' + longitudeName(cell.west) + '/' + latitudeName(cell.south);
    // Tries names such as /E007/N46.dt2, then its levels 1 and 0, then the same in lower case, and
    // after that everything again with .DT. Level 2 comes first, so the finest file wins among
    // those of one spelling.
    for (const char* extension : {".dt", ".DT"}) {
        for (const std::string& spelling : {name, StringUtilities::toLowercase(name)}) {
            for (const char level : {'2', '1', '0'}) {
                if (auto file = openTileFile(directory + spelling + extension + level)) return file;
            }
        }
    }
    return nullptr;
}

}  // namespace

DigitalTerrainElevationData* DigitalTerrainElevationData::clone() const {
    return new DigitalTerrainElevationData(*this);
}

// The outer test accepts an entry that is nothing but a longitude, such as e007, and the inner one
// looks in it for a latitude followed by a level's extension. One such file is enough.
bool DigitalTerrainElevationData::holdsTiles(const std::string& directory) const {
    const auto isCell = [](std::string_view name, const std::string&) {
        return skipLatitude(name) && (name == ".dt0" || name == ".dt1" || name == ".dt2");
    };
    return anyEntry(directory, [&](std::string_view name, const std::string& path) {
        return skipLongitude(name) && name.empty() && anyEntry(path, isCell);
    });
}

Tile DigitalTerrainElevationData::getTile(double latitude, double longitude) const {
    const Cell cell(latitude, longitude);
    files::File file = openDtedFile(_directory, cell);
    if (!file) return nullptr;

    // Starts as zeros, which match no level, so if nothing is read into it the function ends with
    // no tile.
    std::array<char, 5> designator{};
    readAt(file, kDtedDesignatorOffset, std::as_writable_bytes(std::span(designator)));
    for (const DtedLevel& level : kDtedLevels) {
        if (!std::ranges::equal(level.designator, designator)) continue;
        // The factor thins out only the columns: a DTED2 cell at 60 degrees north has 3600
        // intervals from north to south and 1800 from west to east. The factors divide the row
        // counts of all three levels without remainder.
        return cell.makeTile(kDtedFormat, level.rowsPerDegree,
                             level.rowsPerDegree / dtedZoneFactor(cell), std::move(file));
    }
    return nullptr;
}

}  // namespace quarnel::gis
