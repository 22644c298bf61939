// The three families of elevation files: how their tiles are named and laid out.

#include <algorithm>
#include <array>
#include <cmath>
#include <list>
#include <string_view>

#include "core/src/gis/elevation/Tile.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/gis/DigitalTerrainElevationData.h"
#include "quarnel/gis/GTOPO30.h"
#include "quarnel/gis/SRTM.h"

namespace quarnel::gis {
namespace {

using Tile = std::shared_ptr<const TileStruct>;

// Names

std::string degreesName(char hemisphere, int degrees, std::size_t digits) {
    // The zeros fill up to a fixed width: 7 with 3 digits becomes 007 behind its letter. A number
    // longer than `digits` would make the unsigned difference wrap.
    const std::string number = std::to_string(std::abs(degrees));
    return hemisphere + std::string(digits - number.size(), '0') + number;
}

std::string latitudeName(int degrees) {
    return degreesName(degrees < 0 ? 'S' : 'N', degrees, 2);
}
std::string longitudeName(int degrees) {
    return degreesName(degrees < 0 ? 'W' : 'E', degrees, 3);
}

/// Takes one of `letters` and a count of digits off the front of `name`.
bool skipDegrees(std::string_view& name, std::string_view letters, std::size_t digits) {
    // Ensures that there is a letter and enough characters behind it before anything is cut off.
    // For n46e007.hgt, skipLatitude leaves e007.hgt.
    if (name.size() <= digits || letters.find(name[0]) == letters.npos) return false;
    const std::string_view number = name.substr(1, digits);
    name.remove_prefix(1 + digits);
    // The digits are judged after the prefix is gone, so a false result doesn't mean that `name`
    // is unchanged. Only their form matters: N99 passes.
    return number.find_first_not_of("0123456789") == number.npos;
}

bool skipLatitude(std::string_view& name) {
    return skipDegrees(name, "nNsS", 2);
}
bool skipLongitude(std::string_view& name) {
    return skipDegrees(name, "eEwW", 3);
}

/// Whether `test` passes for the name and the path of any entry of `directory`.
template <class Test>
bool anyEntry(const std::string& directory, Test test) {
    std::list<std::string> names;
    // A directory that can't be listed counts as one without a match, and the search ends at the
    // first entry that passes.
    return FileUtilities::getFileList(names, directory) &&
           std::ranges::any_of(
               names, [&](const std::string& name) { return test(name, directory + '/' + name); });
}

/// A square degree, whose edge samples it shares with its neighbours.
struct Cell {
    // floor is needed for negative degrees: -0.5 belongs to the square that starts at -1. Latitude
    // 90 and longitude 180 are held back to 89 and 179, the last squares there are.
    Cell(double latitude, double longitude)
        : south(std::min(static_cast<int>(std::floor(latitude)), 89)),
          west(std::min(static_cast<int>(std::floor(longitude)), 179)) {}

    // Takes over the open file and passes it on to the tile.
    Tile makeTile(const TileFormat& format, int rowsPerDegree, int columnsPerDegree,
                  files::File file) const {
        const GeoBox area(south + 1, west, south, west + 1);
        // A degree of 3600 intervals has 3601 samples, as the first and the last lie on the edges.
        const TileLattice lattice{area.north,           area.west,     rowsPerDegree + 1,
                                  columnsPerDegree + 1, rowsPerDegree, columnsPerDegree};
        return std::make_shared<TileStruct>(format, lattice, area, std::move(file));
    }

    // The south-west corner in whole degrees, from which the file names are formed.
    int south;
    int west;
};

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
    // Takes the edge nearer the equator in both hemispheres. The square from -75 to -74 gives 74
    // and factor 3, just like the one from 74 to 75.
    const int fromEquator = cell.south >= 0 ? cell.south : -(cell.south + 1);
    if (fromEquator < 50) return 1;
    if (fromEquator < 70) return 2;
    if (fromEquator < 75) return 3;
    return fromEquator < 80 ? 4 : 6;
}

files::File openDtedFile(const std::string& directory, const Cell& cell) {
    const std::string name = '/' + longitudeName(cell.west) + '/' + latitudeName(cell.south);
    // The extension changes slowest and the level fastest: /E007/N46.dt0, .dt1 and .dt2 are tried
    // before the lower-case spelling, and .DT comes last. Of several levels with the same
    // spelling, the lowest is opened.
    for (const char* extension : {".dt", ".DT"}) {
        for (const std::string& spelling : {name, StringUtilities::toLowercase(name)}) {
            for (const char level : {'0', '1', '2'}) {
                if (auto file = openTileFile(directory + spelling + extension + level)) return file;
            }
        }
    }
    return nullptr;
}

// SRTM: a square of samples without a header, whose length tells its resolution.

constexpr TileFormat kSrtmFormat{.voidValue = SRTM::NULL_VALUE};

/// 0 for a file of any other length.
int srtmSamplesPerDegree(const std::string& path) {
    const auto length = files::length(path);
    for (const int perDegree : {1200, 3600}) {
        // Two bytes for each sample, with both edges included: 2 * 1201 * 1201 = 2884802 bytes for
        // 1200 per degree, and 25934402 for 3600.
        if (length == 2ULL * (perDegree + 1) * (perDegree + 1)) return perDegree;
    }
    return 0;
}

// GTOPO30: bands of tiles without headers, whose samples are at the centres of 30-second squares.

constexpr TileFormat kGtopoFormat{.voidValue = GTOPO30::OCEAN_AREA, .voidIsOcean = true};
constexpr int kGtopoSamplesPerDegree = 120;

struct GtopoBand {
    int north;
    int height;
    int tileWidth;

    std::string fileName(int west) const {
        // Takes its own letter instead of using longitudeName, which would put an E before zero.
        // The tile that starts at 0 in the last band is W000S60.DEM.
        return degreesName(west > 0 ? 'E' : 'W', west, 3) + latitudeName(north) + ".DEM";
    }
};
// Northern edge, height and tile width in degrees. The bands join without gaps from 90 down to
// -90, and gtopoBandOf relies on their order from north to south.
constexpr GtopoBand kGtopoBands[] = {{90, 50, 40}, {40, 50, 40}, {-10, 50, 40}, {-60, 30, 60}};

const GtopoBand& gtopoBandOf(double latitude) {
    // Every later band that still reaches up to the latitude replaces the one before. For -30 that
    // is the third, whose edge is at -10, since -60 is already below the point.
    const GtopoBand* found = kGtopoBands;
    for (const GtopoBand& band : kGtopoBands) {
        if (latitude <= band.north) found = &band;
    }
    return *found;
}

}  // namespace

// DigitalTerrainElevationData

DigitalTerrainElevationData* DigitalTerrainElevationData::clone() const {
    return new DigitalTerrainElevationData(*this);
}

bool DigitalTerrainElevationData::holdsTiles(const std::string& directory) const {
    const auto isCell = [](std::string_view name, const std::string&) {
        return skipLatitude(name) && (name == ".dt0" || name == ".dt1" || name == ".dt2");
    };
    // Looks two levels deep: a directory named by a longitude and nothing more, and in it a file
    // named by a latitude and a level.
    return anyEntry(directory, [&](std::string_view name, const std::string& path) {
        return skipLongitude(name) && name.empty() && anyEntry(path, isCell);
    });
}

Tile DigitalTerrainElevationData::getTile(double latitude, double longitude) const {
    const Cell cell(latitude, longitude);
    files::File file = openDtedFile(_directory, cell);
    if (!file) return nullptr;

    // The zeros match none of the designators, so a file from which nothing can be read gives no
    // tile.
    std::array<char, 5> designator{};
    readAt(file, kDtedDesignatorOffset, std::as_writable_bytes(std::span(designator)));
    for (const DtedLevel& level : kDtedLevels) {
        if (!std::ranges::equal(level.designator, designator)) continue;
        // The level comes from the file's own designator, whatever digit its extension has. Only
        // the columns are divided by the zone factor: DTED1 at 72 degrees north has 1200 intervals
        // to the south and 400 to the east. The file is moved once at most, as the loop ends here.
        return cell.makeTile(kDtedFormat, level.rowsPerDegree,
                             level.rowsPerDegree / dtedZoneFactor(cell), std::move(file));
    }
    return nullptr;
}

// SRTM

SRTM* SRTM::clone() const {
    return new SRTM(*this);
}

bool SRTM::initialize(const std::string& directory, double autoCacheRadius) {
    // Every initialization goes back to .hgt, so another extension has to be set afterwards.
    setFilenameExtension(".hgt");
    return TiledElevationModel::initialize(directory, autoCacheRadius);
}

void SRTM::setFilenameExtension(const std::string& extension) {
    // Both "hgt" and ".hgt" end up as ".hgt", while an empty extension stays empty and names then
    // end after the longitude.
    const bool needsDot = !extension.empty() && !extension.starts_with('.');
    const std::lock_guard lock(_tileMutex);
    _filenameExtension = needsDot ? '.' + extension : extension;
}

bool SRTM::holdsTiles(const std::string& directory) const {
    return anyEntry(directory, [](std::string_view name, const std::string& path) {
        // Any extension of at least one character is accepted here, whatever setFilenameExtension
        // was given. The length is looked up last, so only files with a fitting name are measured.
        return skipLatitude(name) && skipLongitude(name) && name.size() > 1 && name[0] == '.' &&
               srtmSamplesPerDegree(path) != 0;
    });
}

Tile SRTM::getTile(double latitude, double longitude) const {
    const Cell cell(latitude, longitude);
    const std::string name =
        '/' + latitudeName(cell.south) + longitudeName(cell.west) + _filenameExtension;
    // Tries /N46E007.hgt and then /n46e007.hgt. Lower case applies to the extension too, but not
    // to the directory.
    for (const std::string& path :
         {_directory + name, _directory + StringUtilities::toLowercase(name)}) {
        files::File file = openTileFile(path);
        if (!file) continue;
        // The first file that opens decides: if its length fits no resolution, there is no tile,
        // and the second spelling isn't tried.
        const int perDegree = srtmSamplesPerDegree(path);
        return perDegree ? cell.makeTile(kSrtmFormat, perDegree, perDegree, std::move(file))
                         : nullptr;
    }
    return nullptr;
}

// GTOPO30

GTOPO30* GTOPO30::clone() const {
    return new GTOPO30(*this);
}

bool GTOPO30::holdsTiles(const std::string& directory) const {
    // Goes through all 33 possible tiles, nine in each of the first three bands and six in the
    // last, and stops at the first that can be opened.
    for (const GtopoBand& band : kGtopoBands) {
        for (int west = -180; west < 180; west += band.tileWidth) {
            if (openTileFile(directory + '/' + band.fileName(west))) return true;
        }
    }
    return false;
}

Tile GTOPO30::getTile(double latitude, double longitude) const {
    const GtopoBand& band = gtopoBandOf(latitude);
    // Counting from the antimeridian keeps the number from going negative, so that the division
    // rounds towards the west. Longitude -100.5 gives 79, then 79 / 40 * 40 = 40, and the tile
    // starts at -140.
    const int fromAntimeridian = Cell(latitude, longitude).west + 180;
    const int west = fromAntimeridian / band.tileWidth * band.tileWidth - 180;
    files::File file = openTileFile(_directory + '/' + band.fileName(west));
    if (!file) return nullptr;

    constexpr double kHalfSample = 0.5 / kGtopoSamplesPerDegree;
    const GeoBox area(band.north, west, band.north - band.height, west + band.tileWidth);
    // The first sample is the centre of the corner square, 1/240 degree inside both edges.
    // Neighbouring tiles share no samples, so the last band has exactly 3600 rows of 7200.
    const TileLattice lattice{area.north - kHalfSample,
                              area.west + kHalfSample,
                              band.height * kGtopoSamplesPerDegree,
                              band.tileWidth * kGtopoSamplesPerDegree,
                              kGtopoSamplesPerDegree,
                              kGtopoSamplesPerDegree};
    return std::make_shared<TileStruct>(kGtopoFormat, lattice, area, std::move(file));
}

}  // namespace quarnel::gis
