#include "core/src/gis/geodesy/GeoidGrid.h"

#include <egm2008_aoi_grid_package.h>
#include <egm2008_full_grid_package.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/geodesy/GeotransWrapper.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::gis {
namespace {

constexpr char kFileName[] = "/Und_min2.5x2.5_egm2008_WGS84_TideFree_reformatted";
constexpr int kInterpolationWindow = 6;

/// While it lives, points GEOTRANS at a folder, which it takes only from the environment.
class DataFolderScope {
public:
    explicit DataFolderScope(const std::string& folder) {
        if (const char* value = std::getenv(kVariable)) _previous = value;
        ::setenv(kVariable, folder.c_str(), 1);
    }
    ~DataFolderScope() {
        _previous ? ::setenv(kVariable, _previous->c_str(), 1) : ::unsetenv(kVariable);
    }

private:
    static constexpr char kVariable[] = "MSPCCS_DATA";
    static inline std::mutex _mutex;

    std::lock_guard<std::mutex> _lock{_mutex};
    std::optional<std::string> _previous;
};

/// GEOTRANS allocates and indexes by the header without checking it. The header holds the padding,
/// rows and columns as 32-bit integers, then the two spacings in degrees; padded rows of floats
/// follow.
bool isWholeEarthGrid(const std::string& path) {
    std::uint8_t header[28];
    unsigned long long length = 0;
    std::ifstream file(path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(header), sizeof header)) return false;
    if (!FileUtilities::getFileLength(length, path)) return false;

    const double padding = bytes::load<std::int32_t>(header);
    const double rows = bytes::load<std::int32_t>(header + 4);
    const double columns = bytes::load<std::int32_t>(header + 8);
    const auto spans = [](double steps, double spacing, double degrees) {
        return steps > 0 && std::abs(steps * spacing - degrees) < 1e-6;
    };
    const double samples = (rows + 2 * padding) * (columns + 2 * padding + 1);
    return padding >= kInterpolationWindow &&
           spans(rows - 1, bytes::load<double>(header + 12), 180) &&
           spans(columns, bytes::load<double>(header + 20), 360) &&
           sizeof header + samples * sizeof(float) <= static_cast<double>(length);
}

template <class Grid, class Source>
std::unique_ptr<GeoidGrid> make(const Source& source) {
    return std::make_unique<GeoidGrid>(std::make_unique<Grid>(source));
}

}  // namespace

GeoidGrid::GeoidGrid(std::unique_ptr<MSP::Egm2008GeoidGrid> grid) : _grid(std::move(grid)) {}

GeoidGrid::~GeoidGrid() = default;

std::unique_ptr<GeoidGrid> GeoidGrid::load(const std::string& folder, bool fullGrid) {
    if (!FileUtilities::fileExists(folder + kFileName)) {
        geotrans::log("initialize",
                      std::string("Geotrans Geoid 2008 file doesn't exist: ") + kFileName);
        return nullptr;
    }
    return geotrans::attempt("initialize", "Failed to initialize Geotrans Geoid: ", [&] {
        if (!isWholeEarthGrid(folder + kFileName)) {
            throw MSP::CCS::CoordinateConversionException("The grid file is damaged");
        }
        // The windowed grid opens the file again later, when the working directory may differ.
        const DataFolderScope scope(std::filesystem::absolute(folder));
        const std::string name = kFileName;
        return fullGrid ? make<MSP::Egm2008FullGrid>(name) : make<MSP::Egm2008AoiGrid>(name);
    });
}

std::unique_ptr<GeoidGrid> GeoidGrid::clone() const {
    return geotrans::attempt("copy", "Failed to copy Geoid: ", [&] {
        const auto* full = dynamic_cast<const MSP::Egm2008FullGrid*>(_grid.get());
        if (full) return make<MSP::Egm2008FullGrid>(*full);
        return make<MSP::Egm2008AoiGrid>(static_cast<const MSP::Egm2008AoiGrid&>(*_grid));
    });
}

bool GeoidGrid::convertToGeoidHeight(double& height, double latitude, double longitude) {
    const auto undulation = getUndulation(latitude, longitude, "getGeoidHeightFromEllipsoidHeight",
                                          "Failed to convert Ellipsoid height to Geoid height");
    height -= undulation.value_or(0);
    return undulation.has_value();
}

bool GeoidGrid::convertToEllipsoidHeight(double& height, double latitude, double longitude) {
    const auto undulation = getUndulation(latitude, longitude, "getEllipsoidHeightFromGeoidHeight",
                                          "Failed to convert Geoid height to Ellipsoid height");
    height += undulation.value_or(0);
    return undulation.has_value();
}

std::optional<double> GeoidGrid::getUndulation(double latitude, double longitude,
                                               const char* method, const char* failure) {
    try {
        double undulation = 0;
        longitude = wrapTo180(longitude);
        if (isOnEarth(latitude, longitude) &&
            _grid->geoidHeight(kInterpolationWindow, toRadians(latitude), toRadians(longitude),
                               undulation) == 0) {
            return undulation;
        }
        geotrans::log(method, std::string(failure) + ".");
    } catch (MSP::CCS::CoordinateConversionException& exception) {
        geotrans::log(method, std::string(failure) + ": " + exception.getMessage());
    }
    return std::nullopt;
}

}  // namespace quarnel::gis
