/*
 * Turns heights above the ellipsoid into heights above the geoid and back, with undulations
 * interpolated from a grid file. Loading checks the header against the file's length and may read
 * every post; otherwise posts come in blocks around the points asked for. Both conversions wrap
 * and check the position, then run splines through the 36 posts around it. A lookup outside the
 * loaded block replaces that block, so even a lookup changes the object.
 */
#include "core/src/gis/geodesy/GeoidGrid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/geodesy/GeotransWrapper.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::gis {
namespace {

constexpr char kFileName[] = "/Und_min2.5x2.5_egm2008_WGS84_TideFree_reformatted";
// Three 4-byte integers and two 8-byte doubles: 12 + 16 = 28 bytes.
constexpr int kHeaderSize = 28;
constexpr int kWindow = 6;
/// The posts that are read on each side of a window, for the points that follow.
constexpr int kMargin = 24;

/// The natural cubic spline through six evenly spaced posts, a fraction `t` of the way from the
/// third to the fourth.
template <class Post>
double spline(const Post* posts, double t) {
    const auto bend = [posts](int i) {
        return double{posts[i - 1]} - 2.0 * posts[i] + posts[i + 1];
    };
    // Sixths of the second derivatives there, from the inverse of the spline's tridiagonal system.
    const double before = (-15 * bend(1) + 60 * bend(2) - 16 * bend(3) + 4 * bend(4)) / 209;
    const double after = (4 * bend(1) - 16 * bend(2) + 60 * bend(3) - 15 * bend(4)) / 209;
    const double u = 1 - t;
    // At t = 0 this gives posts[2] and at t = 1 posts[3], so neighbouring cells meet without a
    // step.
    return u * (posts[2] + (u * u - 1) * before) + t * (posts[3] + (t * t - 1) * after);
}

}  // namespace

// A default Area has no rows, so it contains no window, and the first lookup has to read.
bool GeoidGrid::Area::contains(const Area& other) const {
    return other.row >= row && other.row + other.rows <= row + rows && other.column >= column &&
           other.column + other.columns <= column + columns;
}

// The header holds the padding, rows and columns as 32-bit integers, then the two spacings in
// degrees; padded rows of floats follow.
bool GeoidGrid::readHeader() {
    std::uint8_t header[kHeaderSize];
    unsigned long long length = 0;
    std::ifstream file(_path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(header), sizeof header)) return false;
    if (!FileUtilities::getFileLength(length, _path)) return false;

    _padding = bytes::load<std::int32_t>(header);
    const double rows = bytes::load<std::int32_t>(header + 4);
    const double columns = bytes::load<std::int32_t>(header + 8);
    _latitudeSpacing = bytes::load<double>(header + 12);
    _longitudeSpacing = bytes::load<double>(header + 20);
    const auto spans = [](double steps, double spacing, double degrees) {
        return steps > 0 && std::abs(steps * spacing - degrees) < 1e-6;
    };
    // Doubles, since sums of damaged header values could overflow an int. The one extra column is
    // the post at 360 degrees, which the column count leaves out.
    const double paddedRows = rows + 2.0 * _padding;
    const double paddedColumns = columns + 2.0 * _padding + 1;
    // Rows include both poles, hence rows - 1 steps, while columns stop short of 360 degrees: at
    // 2.5 minutes, 4,321 rows and 8,640 columns. The padding must cover windows at the poles and
    // at 0 and 360 degrees, and the 1e6 limit keeps the casts to int in range.
    if (_padding < kWindow || !spans(rows - 1, _latitudeSpacing, 180) ||
        !spans(columns, _longitudeSpacing, 360) || std::max(paddedRows, paddedColumns) > 1e6 ||
        sizeof header + paddedRows * paddedColumns * sizeof(float) > static_cast<double>(length)) {
        return false;
    }
    _whole = {0, 0, static_cast<int>(paddedRows), static_cast<int>(paddedColumns)};
    return true;
}

bool GeoidGrid::readPosts(const Area& area) {
    std::ifstream file;
    // Without a stream buffer, each read fetches just the bytes wanted from a row. This has to
    // come before open to take effect.
    file.rdbuf()->pubsetbuf(nullptr, 0);
    file.open(_path, std::ios::binary);
    std::vector<std::uint8_t> line(area.columns * sizeof(float));
    std::vector<float> posts;
    posts.reserve(std::size_t{1} * area.rows * area.columns);
    for (std::streamoff row = area.row; row < area.row + area.rows; ++row) {
        file.seekg(kHeaderSize + (row * _whole.columns + area.column) * sizeof(float));
        if (!file.read(reinterpret_cast<char*>(line.data()), std::ssize(line))) return false;
        for (std::size_t at = 0; at < line.size(); at += sizeof(float)) {
            posts.push_back(bytes::load<float>(&line[at]));
        }
    }
    // Replaced only once every row has been read, so a failed read leaves the old block usable.
    // Clones that share the old posts keep them.
    _posts = std::make_shared<const std::vector<float>>(std::move(posts));
    _loaded = area;
    return true;
}

bool GeoidGrid::readPostsAround(const Area& window) {
    // The block reaches 24 posts past the window on each side, cut off at the file's edges: a
    // window at row 100 loads rows 76 to 129, one at row 10 loads rows 0 to 53.
    const int row = std::max(window.row - kMargin, 0);
    const int column = std::max(window.column - kMargin, 0);
    return _whole.contains(window) &&
           readPosts({row, column, std::min(kWindow + 2 * kMargin, _whole.rows - row),
                      std::min(kWindow + 2 * kMargin, _whole.columns - column)});
}

std::optional<double> GeoidGrid::interpolate(double latitude, double longitude) {
    const double y = _padding + (90 - latitude) / _latitudeSpacing;
    const double x = _padding + (longitude < 0 ? longitude + 360 : longitude) / _longitudeSpacing;
    // The point must fall between the window's third and fourth posts. For y = 12.25 the window
    // covers rows 10 to 15, and the fraction passed to the spline is 0.25.
    const Area window{static_cast<int>(y) - 2, static_cast<int>(x) - 2, kWindow, kWindow};
    if (!_loaded.contains(window) && !readPostsAround(window)) return std::nullopt;

    std::array<double, kWindow> alongRows{};
    for (int i = 0; i < kWindow; ++i) {
        const std::size_t row = window.row + i - _loaded.row;
        const float* posts = &(*_posts)[row * _loaded.columns + (window.column - _loaded.column)];
        alongRows[i] = spline(posts, x - std::floor(x));
    }
    return spline(alongRows.data(), y - std::floor(y));
}

std::unique_ptr<GeoidGrid> GeoidGrid::load(const std::string& folder, bool fullGrid) {
    if (!FileUtilities::fileExists(folder + kFileName)) {
        geotrans::log("initialize",
                      std::string("Geotrans Geoid 2008 file doesn't exist: ") + kFileName);
        return nullptr;
    }
    return geotrans::attempt("initialize", "Failed to initialize Geotrans Geoid: ", [&] {
        auto grid = std::make_unique<GeoidGrid>();
        // The file may be opened again later, when the working directory differs.
        grid->_path = std::filesystem::absolute(folder + kFileName);
        if (!grid->readHeader() || (fullGrid && !grid->readPosts(grid->_whole))) {
            // Throwing hands the failure to attempt, which logs it and returns null.
            throw MSP::CCS::CoordinateConversionException("The grid file is damaged");
        }
        return grid;
    });
}

// The undulation is the geoid's height above the ellipsoid, so it is subtracted here: where it is
// -30, an ellipsoid height of 100 becomes 130.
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
    longitude = wrapTo180(longitude);
    if (isOnEarth(latitude, longitude)) {
        const std::optional<double> undulation = interpolate(latitude, longitude);
        // Damaged posts can give NaN or infinity, which must not reach the caller's height.
        if (undulation && std::isfinite(*undulation)) return undulation;
    }
    geotrans::log(method, std::string(failure) + ".");
    return std::nullopt;
}

}  // namespace quarnel::gis
