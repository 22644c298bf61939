/*
 * Finds and opens the one-degree tile that holds a point in a folder of SRTM files. The look-ups
 * of TiledElevationModel end in getTile, which names the file after the south-west corner of the
 * cell and takes the resolution from the file's length. They hold _tileMutex meanwhile, since it
 * guards the folder and the extension that make up the path.
 */
#include "quarnel/gis/SRTM.h"

#include <string_view>

#include "core/src/gis/elevation/Cell.h"
#include "core/src/gis/elevation/Tile.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::gis {
namespace {

// SRTM: a square of samples without a header, whose length tells its resolution.

constexpr TileFormat kSrtmFormat{.voidValue = SRTM::NULL_VALUE};

/// 0 for a file of any other length.
int srtmSamplesPerDegree(const std::string& path) {
    const auto length = files::length(path);
    for (const int perDegree : {1200, 3600}) {
        // Both borders of the degree are stored, hence the extra row and column: 1200 steps make
        // 1201 x 1201 samples of 2 bytes, or 2884802 bytes.
        if (length == 2ULL * (perDegree + 1) * (perDegree + 1)) return perDegree;
    }
    return 0;
}

}  // namespace

SRTM* SRTM::clone() const {
    return new SRTM(*this);
}

// Replaces an extension set earlier, so a different one has to be set after this call.
bool SRTM::initialize(const std::string& directory, double autoCacheRadius) {
    setFilenameExtension(".hgt");
    return TiledElevationModel::initialize(directory, autoCacheRadius);
}

void SRTM::setFilenameExtension(const std::string& extension) {
    const bool needsDot = !extension.empty() && !extension.starts_with('.');
    const std::lock_guard lock(_tileMutex);
    _filenameExtension = needsDot ? '.' + extension : extension;
}

bool SRTM::holdsTiles(const std::string& directory) const {
    return anyEntry(directory, [](std::string_view name, const std::string& path) {
        // Any extension will do here, not only the one getTile looks for.
        return skipLatitude(name) && skipLongitude(name) && name.size() > 1 && name[0] == '.' &&
               srtmSamplesPerDegree(path) != 0;
    });
}

Tile SRTM::getTile(double latitude, double longitude) const {
    const Cell cell(latitude, longitude);
    const std::string name =
        '/' + latitudeName(cell.south) + longitudeName(cell.west) + _filenameExtension;
    for (const std::string& path :
         {_directory + name, _directory + StringUtilities::toLowercase(name),
          _directory + StringUtilities::toUppercase(name)}) {
        // The first spelling that opens decides: if its length is wrong, the others are not tried.
        files::File file = openTileFile(path);
        if (!file) continue;
        const int perDegree = srtmSamplesPerDegree(path);
        return perDegree ? cell.makeTile(kSrtmFormat, perDegree, perDegree, std::move(file))
                         : nullptr;
    }
    return nullptr;
}

}  // namespace quarnel::gis
