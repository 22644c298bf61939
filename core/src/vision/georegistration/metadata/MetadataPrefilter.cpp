#include "core/src/vision/georegistration/metadata/MetadataPrefilter.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <vector>

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "core/src/vision/georegistration/metadata/RobustWeights.h"
#include "libs/checks/Check.h"
#include "libs/numerics/rotations/RotationRepresentations.h"

namespace quarnel::vision {
namespace {

template <class Value>
using Sample = MetadataPrefilter::Sample<Value>;
template <class Value>
using Series = MetadataPrefilter::Series<Value>;

// Half-widths of the fits, and the longest step between the points that they rest on, in seconds.
constexpr double kLocationWindow = 1.5;
constexpr double kAttitudeWindow = 0.5;
constexpr double kLongestStep = 0.05;

/// Exact records are not told apart by their rounding errors.
constexpr double kLeastSquare = 1e-12;

/// Sensors give a new value within so many seconds. One that repeats for longer stands still.
constexpr double kLongestHold = 2.5;

constexpr double kJumpDegrees = 0.1;
/// Makes a degree comparable with metres of altitude.
constexpr double kUnitsPerDegree = 100'000;
constexpr double kFastestUnitsPerSecond = 1000;

double secondsBetween(std::uint64_t from, std::uint64_t to) {
    return to >= from ? (to - from) / 1e6 : (from - to) / -1e6;
}

/// The shorter way round the Earth.
tnl_vector_3 locationDifference(const tnl_vector_3& to, const tnl_vector_3& from) {
    return {to[0] - from[0], gis::wrapTo180(to[1] - from[1]), to[2] - from[2]};
}

bool areNear(const tnl_vector_3& a, const tnl_vector_3& b) {
    return locationDifference(a, b).head<2>().cwiseAbs().maxCoeff() < kJumpDegrees;
}

template <class Value>
bool repeats(const Series<Value>& series, const Value& value) {
    return !series.empty() && value == series.back().value;
}

/// A record that repeats as a whole may be an old one that is held, and tells nothing.
template <class Value>
bool isNews(const Series<Value>& series, const Sample<Value>& sample, bool isWholeRepeated) {
    if (series.empty()) return true;
    const double seconds = secondsBetween(series.back().time, sample.time);
    return repeats(series, sample.value) ? !isWholeRepeated && seconds > kLongestHold : seconds > 0;
}

/// A value, and the seconds from the requested time to its own.
struct Offset {
    double seconds;
    tnl_vector_3 value;
};

/// The track from sample to sample, cut to the window. A stop or rare samples leave gaps, whose
/// middle a fit to the samples alone would miss.
std::vector<Offset> fillGaps(const std::vector<Offset>& samples, double halfWidth) {
    std::vector<Offset> track{samples.front()};
    for (std::size_t i = 1; i < samples.size(); ++i) {
        const Offset &from = samples[i - 1], &to = samples[i];
        const int steps = std::max(1.0, std::ceil((to.seconds - from.seconds) / kLongestStep));
        for (int step = 1; step <= steps; ++step) {
            const double share = double(step) / steps;
            track.push_back({std::lerp(from.seconds, to.seconds, share),
                             from.value + share * (to.value - from.value)});
        }
    }
    std::erase_if(track, [&](const Offset& o) { return std::abs(o.seconds) > halfWidth; });
    return track;
}

/// The parabola through the track, at the requested time. Points far off it, as those of a damaged
/// record, count little.
tnl_vector_3 fitAt(const std::vector<Offset>& samples, double halfWidth) {
    const std::vector<Offset> track = fillGaps(samples, halfWidth);
    const Eigen::Index size = track.size();
    Eigen::MatrixX3d powers(size, 3), values(size, 3);
    for (Eigen::Index i = 0; i < size; ++i) {
        const double x = track[i].seconds / halfWidth;
        powers.row(i) << 1, x, x * x;
        values.row(i) = track[i].value.transpose();
    }
    Eigen::VectorXd weights = Eigen::VectorXd::Ones(size);
    tnl_matrix_3x3 parabola;
    for (int round = 0; round < kRobustRounds; ++round) {
        const Eigen::MatrixX3d weighted = weights.asDiagonal() * powers;
        parabola = tnl_matrix_3x3(powers.transpose() * weighted)
                       .completeOrthogonalDecomposition()
                       .solve(weighted.transpose() * values);
        weights = robustWeights((values - powers * parabola).rowwise().squaredNorm(), kLeastSquare);
    }
    return parabola.row(0);
}

/// The samples within `halfWidth` seconds of `time`, and one more on each side.
template <class Value>
std::vector<Sample<Value>> findWindow(const Series<Value>& series, std::uint64_t time,
                                      double halfWidth) {
    const auto firstFrom = [&](double seconds) {
        return std::partition_point(series.begin(), series.end(), [&](const auto& sample) {
            return secondsBetween(time, sample.time) < seconds;
        });
    };
    auto begin = firstFrom(-halfWidth), end = firstFrom(halfWidth);
    if (begin != series.begin()) --begin;
    if (end != series.end()) ++end;
    return {begin, end};
}

template <class Value>
const Value& nearestValue(const std::vector<Sample<Value>>& window, std::uint64_t time) {
    const auto distance = [&](const auto& s) { return std::abs(secondsBetween(time, s.time)); };
    return std::ranges::min_element(window, {}, distance)->value;
}

tnl_vector_2 interpolate(const Series<tnl_vector_2>& series, std::uint64_t time) {
    const auto after = std::ranges::upper_bound(series, time, {}, &Sample<tnl_vector_2>::time);
    if (after == series.end()) return series.back().value;
    const auto before = after - 1;
    const double g = secondsBetween(time, after->time) / secondsBetween(before->time, after->time);
    return g * before->value + (1 - g) * after->value;
}

/// Only the samples on the requested time's side of any impossibly fast move count.
tnl_vector_3 fitLocation(const Series<tnl_vector_3>& series, std::uint64_t time) {
    const tnl_vector_3 units(kUnitsPerDegree, kUnitsPerDegree, 1);
    const auto window = findWindow(series, time, kLocationWindow);
    const tnl_vector_3& reference = nearestValue(window, time);

    std::vector<Offset> kept;
    for (const auto& sample : window) {
        const Offset offset{secondsBetween(time, sample.time),
                            locationDifference(sample.value, reference).cwiseProduct(units)};
        if (!kept.empty() && (offset.value - kept.back().value).norm() >
                                 kFastestUnitsPerSecond * (offset.seconds - kept.back().seconds)) {
            if (sample.time > time) break;
            kept.clear();
        }
        kept.push_back(offset);
    }
    return reference + fitAt(kept, kLocationWindow).cwiseQuotient(units);
}

tnl_matrix_3x3 fitAttitude(const Series<tnl_matrix_3x3>& series, std::uint64_t time) {
    const auto window = findWindow(series, time, kAttitudeWindow);
    const tnl_matrix_3x3& reference = nearestValue(window, time);

    std::vector<Offset> turns;
    for (const auto& sample : window) {
        turns.push_back({secondsBetween(time, sample.time),
                         TwistVectorFromR3x3(reference.transpose() * sample.value)});
    }
    return reference * R3x3FromTwistVector(fitAt(turns, kAttitudeWindow));
}

template <class Value>
Value valueAt(const Series<Value>& series, std::uint64_t time,
              Value (*between)(const Series<Value>&, std::uint64_t)) {
    if (series.size() == 1 || time < series.front().time) return series.front().value;
    if (time > series.back().time) return series.back().value;
    return between(series, time);
}

}  // namespace

void MetadataPrefilter::clear() {
    _fov.clear();
    _loc.clear();
    _rot.clear();
    _jump.reset();
}

void MetadataPrefilter::push(const gis::CameraMetadata& md) {
    if (!QUARNEL_CHECK(md.isTimestampSet()) || !QUARNEL_CHECK(md.isFOVHorizontalSet()) ||
        !QUARNEL_CHECK(md.isFOVVerticalSet()) || !QUARNEL_CHECK(md.isCameraLocationSet()) ||
        !QUARNEL_CHECK(md.isCameraAzimuthAngleSet()) ||
        !QUARNEL_CHECK(md.isCameraElevationAngleSet()) ||
        !QUARNEL_CHECK(md.isCameraRollAngleSet())) {
        return;
    }
    if (_fov.empty()) _heightDatum = md.getSensorVerticalDatum();
    QUARNEL_CHECK_AS(md.getSensorVerticalDatum() == _heightDatum,
                     "md.getSensorVerticalDatum() == heightDatum_");

    std::uint64_t time = 0;
    md.getTimestamp(time);

    tnl_vector_2 fov = tnl_vector_2::Zero();
    md.getFOVHorizontal(fov[0]);
    md.getFOVVertical(fov[1]);
    if (_fov.empty() || time > _fov.back().time) _fov.push_back({time, fov});

    gis::GeoCoordinate place;
    md.getCameraLocation(place);
    const tnl_vector_3 location(place.getLatitude(), place.getLongitude(), place.getAltitude());
    tnl_matrix_3x3 attitude;
    convertToVnlMatrixFixed(attitude, gis::getAttitude(md));

    const bool isWholeRepeated = repeats(_loc, location) && repeats(_rot, attitude);
    pushLocation({time, location}, isWholeRepeated);
    if (isNews(_rot, {time, attitude}, isWholeRepeated)) _rot.push_back({time, attitude});
}

void MetadataPrefilter::pushLocation(const Sample<tnl_vector_3>& sample, bool isWholeRepeated) {
    if (_loc.empty() || areNear(sample.value, _loc.back().value)) {
        _jump.reset();
    } else if (!_jump || !areNear(sample.value, _jump->value)) {
        if (sample.time > _loc.back().time) _jump = sample;
        return;
    } else if (sample.value == _jump->value &&
               secondsBetween(_jump->time, sample.time) < kLocationWindow) {
        return;  // One damaged record serves several frames, and does not bear itself out.
    } else {
        _loc.push_back(*_jump);
        _jump.reset();
    }
    if (isNews(_loc, sample, isWholeRepeated)) _loc.push_back(sample);
}

bool MetadataPrefilter::canAnswer(std::uint64_t time) const {
    const auto all = [&](auto holds) { return holds(_fov) && holds(_loc) && holds(_rot); };
    const auto hasSamples = [](const auto& series) { return !series.empty(); };
    const auto hasBegun = [&](const auto& series) { return time >= series.front().time; };
    const auto lasts = [&](const auto& s) { return s.size() >= 2 && time <= s.back().time; };

    if (!QUARNEL_CHECK_AS(all(hasSamples), "!\"No samples have been pushed\"")) return false;
    if (_clampRequests) return true;
    return QUARNEL_CHECK_AS(all(hasBegun),
                            "!\"Requested interpolated sample prior to first metadata sample\"") &&
           all(lasts);
}

bool MetadataPrefilter::getSample(std::uint64_t time, gis::CameraMetadata& out) const {
    out.clear();
    out.setTimestamp(time);
    if (!canAnswer(time)) return false;

    const tnl_vector_2 fov = valueAt(_fov, time, interpolate);
    const tnl_vector_3 location = valueAt(_loc, time, fitLocation);
    const tnl_matrix_3x3 attitude = valueAt(_rot, time, fitAttitude);
    out.setFOVHorizontal(fov[0]);
    out.setFOVVertical(fov[1]);
    out.setCameraLocation({std::clamp(location[0], -90.0, 90.0), location[1], location[2]});
    out.setSensorVerticalDatum(_heightDatum);
    return gis::setAttitude(out, convertFromVnlMatrixFixed(attitude));
}

void MetadataPrefilter::discardBefore(std::uint64_t time) {
    const auto discard = [time](auto& series) {
        while (series.size() > 1 && series.front().time < time) series.pop_front();
    };
    discard(_fov);
    discard(_loc);
    discard(_rot);
}

}  // namespace quarnel::vision
