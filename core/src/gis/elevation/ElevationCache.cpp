/*
 * Keeps one rectangular grid of samples and answers look-ups from it. load checks its arguments
 * and lets cover choose between reading a new box and growing the grid through extend and
 * getStrip; the samples come from the model's readGrid. loadAutomatically picks the radius from
 * how the last load went and goes through the model back to load. Nothing here locks: the model
 * calls in with its cache mutex held.
 */
#include "core/src/gis/elevation/ElevationCache.h"

#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/elevation/Voids.h"
#include "libs/checks/Guarded.h"
#include "quarnel/gis/GTOPO30.h"

namespace quarnel::gis {
namespace {

constexpr double kLargestRadius = 30;
// In degrees. Below this, loadAutomatically stops trying.
constexpr double kSmallestAutomaticRadius = 0.02;
/// A cache that grew all flight long would fill the memory. It may have this many samples, or four
/// times those that are asked for.
constexpr double kMostSamples = 1 << 25;
/// Every format marks its voids with a value below this.
constexpr short kLowestElevation = -8000;
constexpr short kOcean = GTOPO30::OCEAN_AREA;

// In square degrees as the grid counts them, without regard to meridians converging. Dividing by
// both spacings gives a number of samples.
double areaOf(const GeoBox& box) {
    return (box.north - box.south) * (box.east - box.west);
}

// Both parts need the same rows and spacings, which extend checks. Samples are stored row by row,
// so the parts must be interleaved: each row of the west is followed by the same row of the east.
ElevationGrid joinSideBySide(const ElevationGrid& west, const ElevationGrid& east) {
    ElevationGrid joined{{},
                         west.columns + east.columns,
                         west.north,
                         west.west,
                         west.latitudeSpacing,
                         west.longitudeSpacing,
                         west.hasGaps || east.hasGaps};
    joined.samples.reserve(west.samples.size() + east.samples.size());
    for (std::size_t row = 0; row < west.rows(); ++row) {
        for (const ElevationGrid* part : {&west, &east}) {
            const short* first = &part->samples[row * part->columns];
            joined.samples.insert(joined.samples.end(), first, first + part->columns);
        }
    }
    return joined;
}

// Rows run from the north, so the southern ones can simply be appended, and the corner of the
// northern part stays valid. Both need the same number of columns.
ElevationGrid stack(ElevationGrid north, const ElevationGrid& south) {
    north.samples.insert(north.samples.end(), south.samples.begin(), south.samples.end());
    north.hasGaps = north.hasGaps || south.hasGaps;
    return north;
}

}  // namespace

bool ElevationCache::withinCache(double latitude, double longitude) const {
    // A grid across the antimeridian has its east beyond 180. If it runs from 170 to 190,
    // longitude -175 is within it, because it is not above 190 - 360 = -170.
    return !isEmpty() && isWithin(latitude, _grid.south(), _grid.north) &&
           (isWithin(longitude, _grid.west, _grid.east()) || longitude <= _grid.east() - 360);
}

std::optional<double> ElevationCache::lookUp(double latitude, double longitude,
                                             bool interpolated) const {
    // In a grid from 170 to 190, -175 becomes 185, which is 15 degrees from the western edge.
    if (longitude < _grid.west) longitude += 360;
    const double x = std::max(longitude - _grid.west, 0.0) / _grid.longitudeSpacing;
    const double y = (_grid.north - latitude) / _grid.latitudeSpacing;
    const int rows = static_cast<int>(_grid.rows()), columns = static_cast<int>(_grid.columns);

    const auto heightAt = [&](int row, int column) -> std::optional<double> {
        // The product is formed in size_t because it can exceed an int: 60 degrees at 1200 samples
        // each way are about 5 billion samples.
        const short sample = _grid.samples[std::size_t{1} * row * columns + column];
        // Must come before the test for voids, as the ocean mark would count as one too.
        if (sample == kOcean) return DigitalElevationModel::OCEAN_ELEVATION;
        return sample < kLowestElevation ? std::nullopt : std::optional<double>(sample);
    };
    const auto at = [&](int row, int column) {
        // At the last row or column, i + 1 or j + 1 lies outside the grid. The edge sample is then
        // used twice.
        row = std::min(row, rows - 1);
        column = std::min(column, columns - 1);
        const auto height = heightAt(row, column);
        // With gaps, a void here may have a height between the samples of a coarser tile, so it is
        // reported as unknown instead of being filled from its neighbours.
        return height || _grid.hasGaps ? height : fillVoid(row, column, rows, columns, heightAt);
    };
    // Interpolation needs the sample to the north-west, so the position is cut off; otherwise
    // adding 0.5 picks the nearest. A y of 3.6 gives row 3 in the first case and row 4 in the
    // second.
    const int i = static_cast<int>(interpolated ? y : y + 0.5);
    const int j = static_cast<int>(interpolated ? x : x + 0.5);
    if (!interpolated) return at(i, j);
    return interpolate({{at(i, j), at(i, j + 1)}, {at(i + 1, j), at(i + 1, j + 1)}}, y - i, x - j);
}

bool ElevationCache::loadAutomatically(DigitalElevationModel& model, double latitude,
                                       double longitude) {
    const double fullRadius = model.getAutoCacheRadius();
    // Written this way round so that NaN is turned away as well.
    if (!(fullRadius > 0)) return false;

    // The difference is wrapped so that 179.9 and -179.9 count as 0.2 degrees apart.
    const double distance = std::max(std::abs(latitude - _lastLatitude),
                                     std::abs(wrapTo180(longitude - _lastLongitude)));
    // The full radius returns after a success or once the point is far from the last attempt.
    // Otherwise it shrinks: from 1 it goes to 0.5, 0.25, 0.125, 0.0625 and 0.03125, and the next
    // step, 0.015625, is below the limit, so no load is tried.
    if (_lastLoadCovered || distance > 2 * _loadRadius) {
        _loadRadius = fullRadius;
    } else {
        _loadRadius /= 2;
        if (_loadRadius < kSmallestAutomaticRadius) return false;
    }
    return model.loadCacheInternal({latitude, longitude}, _loadRadius);
}

bool ElevationCache::load(DigitalElevationModel& model, double latitude, double longitude,
                          double radius) {
    if (!model.isInitialized() || !isWithin(radius, 0, kLargestRadius)) return false;
    // Radius 0 is the request to drop the samples, and counts as a success.
    if (radius == 0) {
        _grid = {};
        return true;
    }
    if (!isOnEarth(latitude, longitude)) return false;

    // Without the memory for it, the tiles can still answer.
    if (!checks::guarded([&] { return cover(model, latitude, longitude, radius); })) _grid = {};
    _lastLatitude = latitude;
    _lastLongitude = longitude;
    // What counts is whether the point itself is covered. A read can bring samples and still end
    // short of it, and loadAutomatically goes by this flag next time.
    _lastLoadCovered = withinCache(latitude, longitude);
    return _lastLoadCovered;
}

bool ElevationCache::cover(DigitalElevationModel& model, double latitude, double longitude,
                           double radius) {
    const GeoBox held{_grid.north, _grid.west, _grid.south(), _grid.east()};
    // Moves the longitude by whole turns to the one nearest the middle of the grid. With a grid
    // from 170 to 190, -175 becomes 185, so the distances and boxes below need no special case at
    // the antimeridian.
    longitude += 360 * std::round(((held.west + held.east) / 2 - longitude) / 360);
    GeoBox wanted{std::min(latitude + radius, 90.0), longitude - radius,
                  std::max(latitude - radius, -90.0), longitude + radius};

    const GeoBox both{std::max(held.north, wanted.north), std::min(held.west, wanted.west),
                      std::min(held.south, wanted.south), std::max(held.east, wanted.east)};
    // How far the point lies outside the grid, 0 if it is level with it. In an empty grid south()
    // can come out above north, and clamp needs its limits in order, hence the min.
    const double northward =
        latitude - std::clamp(latitude, std::min(held.south, held.north), held.north);
    const double eastward =
        longitude - std::clamp(longitude, std::min(held.west, held.east), held.east);
    const bool isNear = std::max(std::abs(northward), std::abs(eastward)) <= 2 * radius;
    // With 1200 samples per degree the fixed limit is about 23 square degrees. For a radius of 1
    // the other limit is 4 * 4 = 16, so the fixed one applies.
    const double largestArea =
        std::max(4 * areaOf(wanted), kMostSamples * _grid.latitudeSpacing * _grid.longitudeSpacing);
    if (!isEmpty() && isNear && areaOf(both) <= largestArea) {
        // Diagonal growth would need two strips and a corner to stay rectangular, so the whole
        // enclosing box is read anew.
        if (northward != 0 && eastward != 0) {
            wanted = both;
        } else if (eastward != 0) {
            if (extend(model, eastward > 0 ? Side::East : Side::West, wanted)) return true;
        } else if (northward != 0) {
            if (extend(model, northward > 0 ? Side::North : Side::South, wanted)) return true;
        }
    }
    // Also reached when a strip couldn't be read, or when the grid is too far away or would grow
    // too large. The new box then replaces the old samples.
    return model.readGrid(_grid, wanted);
}

bool ElevationCache::extend(DigitalElevationModel& model, Side side, const GeoBox& wanted) {
    ElevationGrid strip;
    if (!model.readGrid(strip, getStrip(side, wanted))) return false;

    const bool isSideways = side == Side::West || side == Side::East;
    // Spacings are compared exactly, since joined samples share a single spacing and even a small
    // difference would shift them.
    const bool fits = strip.latitudeSpacing == _grid.latitudeSpacing &&
                      strip.longitudeSpacing == _grid.longitudeSpacing &&
                      (isSideways ? strip.rows() == _grid.rows() : strip.columns == _grid.columns);
    if (!fits) {
        // The strip can't be joined, for instance because its tiles have another resolution, so it
        // replaces the grid. load then checks whether it covers the point.
        _grid = std::move(strip);
    } else if (isSideways) {
        _grid = side == Side::West ? joinSideBySide(strip, _grid) : joinSideBySide(_grid, strip);
    } else {
        _grid =
            side == Side::North ? stack(std::move(strip), _grid) : stack(std::move(_grid), strip);
    }
    return true;
}

// A read snaps outwards to whole samples. The margin makes it snap to the rows or columns that the
// cache has, and to the first one beyond them.
GeoBox ElevationCache::getStrip(Side side, const GeoBox& wanted) const {
    // Must be larger than rounding errors and smaller than a sample spacing, of which 1/3600
    // degree is about 0.00028.
    constexpr double kMargin = 1e-5;
    GeoBox strip{_grid.north - kMargin, _grid.west + kMargin, _grid.south() + kMargin,
                 _grid.east() - kMargin};
    switch (side) {
        case Side::West:
            // With the grid's west at 7 and a spacing of 0.01 this is 6.98999, which snaps
            // outwards to 6.99, the first missing column. The min below keeps the box from turning
            // inside out if `wanted` ends before that.
            strip.east = _grid.west - _grid.longitudeSpacing - kMargin;
            strip.west = std::min(wanted.west, strip.east);
            break;
        case Side::East:
            strip.west = _grid.east() + _grid.longitudeSpacing + kMargin;
            strip.east = std::max(wanted.east, strip.west);
            break;
        case Side::North:
            strip.south = _grid.north + _grid.latitudeSpacing + kMargin;
            strip.north = std::max(wanted.north, strip.south);
            break;
        case Side::South:
            strip.north = _grid.south() - _grid.latitudeSpacing - kMargin;
            strip.south = std::min(wanted.south, strip.north);
            break;
    }
    return strip;
}

}  // namespace quarnel::gis
