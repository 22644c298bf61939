#include "core/src/vision/georegistration/metadata/MetadataPrefilter.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "core/src/gis/camera/Attitude.h"
#include "core/src/gis/coordinates/Angles.h"
#include "core/src/gis/fixed/QuarnelCompatVNL.h"
#include "core/src/vision/georegistration/metadata/GeodesyUtils.h"
#include "core/src/vision/georegistration/metadata/RobustWeights.h"
#include "libs/checks/Check.h"
#include "libs/numerics/rotations/RotationRepresentations.h"
#include "libs/numerics/tnl_pseudo_inverse.h"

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

// A platform is taken to go straight on from the last second of its samples, for so many seconds.
constexpr double kCourseWindow = 1;
constexpr double kLongestCourse = 2.5;
/// A location that repeats for longer than it took to change before, by this factor, stands still.
constexpr double kStandstill = 1.5;

// A location is known between records so far apart, and so far from any. There a platform that
// turns or brakes at 3 m/s2 is missed by a metre.
constexpr double kLongestBetween = 2.5;
constexpr double kLongestBeyond = 0.5;

/// Exact records are not told apart by their rounding errors.
constexpr double kLeastSquare = 1e-12;

/// Sensors give a new value within so many seconds. One that repeats for longer stands still.
constexpr double kLongestHold = 2.5;

constexpr double kJump = 10'000;  // metres
constexpr double kFastestMetresPerSecond = 1000;

/// Makes the steps of a rounded degree comparable with metres of altitude.
const tnl_vector_3 kUnits(100'000, 100'000, 1);

double secondsBetween(std::uint64_t from, std::uint64_t to) {
    return to >= from ? (to - from) / 1e6 : (from - to) / -1e6;
}

// Degrees of longitude are of any length, and north turns about a pole. So ways and turns are
// measured in Earth-centred axes, in metres.
tnl_vector_3 toEarthCentred(const tnl_vector_3& location) {
    return toVector(gis::Geodesy::convertEllipsoidGeodeticToECEF(
        {std::clamp(location[0], -90.0, 90.0), location[1], location[2]}));
}

tnl_vector_3 movedBy(const tnl_vector_3& location, const tnl_vector_3& metres) {
    if (metres.isZero(0)) return location;
    const gis::GeoCoordinate place =
        gis::Geodesy::convertECEFtoEllipsoidGeodetic(toPoint(toEarthCentred(location) + metres));
    return {place.getLatitude(), place.getLongitude(), place.getAltitude()};
}

/// Turns north-east-down vectors at a place into Earth-centred ones.
tnl_matrix_3x3 axesAt(const tnl_vector_3& location) {
    const double latitude = gis::toRadians(location[0]), longitude = gis::toRadians(location[1]);
    return (Eigen::AngleAxisd(longitude, tnl_vector_3::UnitZ()) *
            Eigen::AngleAxisd(-latitude - std::numbers::pi / 2, tnl_vector_3::UnitY()))
        .toRotationMatrix();
}

tnl_vector_3 locationOf(const gis::CameraMetadata& md) {
    gis::GeoCoordinate place;
    md.getCameraLocation(place);
    return {place.getLatitude(), place.getLongitude(), place.getAltitude()};
}

tnl_matrix_3x3 attitudeOf(const gis::CameraMetadata& md) {
    tnl_matrix_3x3 attitude;
    convertToVnlMatrixFixed(attitude, gis::getAttitude(md));
    return attitude;
}

/// `attitude` turns camera vectors into Earth-centred ones.
bool setPose(gis::CameraMetadata& md, const tnl_vector_3& location,
             const tnl_matrix_3x3& attitude) {
    md.setCameraLocation({location[0], location[1], location[2]});
    return gis::setAttitude(md, convertFromVnlMatrixFixed(axesAt(location).transpose() * attitude));
}

bool areNear(const tnl_vector_3& a, const tnl_vector_3& b) {
    return (toEarthCentred(a) - toEarthCentred(b)).norm() < kJump;
}

template <class Value>
bool repeats(const Series<Value>& series, const Value& value) {
    return !series.empty() && value == series.back().value;
}

/// A record that repeats as a whole may be an old one that is held, and tells nothing.
template <class Value>
bool isNews(const Series<Value>& series, std::uint64_t time, bool isRepeated,
            bool isWholeRepeated) {
    if (series.empty()) return true;
    const double seconds = secondsBetween(series.back().time, time);
    return isRepeated ? !isWholeRepeated && seconds > kLongestHold : seconds > 0;
}

/// A value, and the seconds from the requested time to its own.
struct Offset {
    double seconds;
    tnl_vector_3 value;
};

/// The slope at a sample, by the parabola through it and the nearest samples that lie `reach`
/// seconds away. It is never so steep that the track would overshoot a stop.
tnl_vector_3 slopeAt(const std::vector<Offset>& samples, std::size_t i, double reach) {
    std::size_t before = i, after = i;
    while (before > 0 && samples[i].seconds - samples[before].seconds < reach) --before;
    while (after + 1 < samples.size() && samples[after].seconds - samples[i].seconds < reach) {
        ++after;
    }
    const auto slope = [&](std::size_t from, std::size_t to) -> tnl_vector_3 {
        return (samples[to].value - samples[from].value) /
               (samples[to].seconds - samples[from].seconds);
    };
    if (before == i || after == i) return slope(before, after);
    const tnl_vector_3 arriving = slope(before, i), leaving = slope(i, after);
    const double share = (samples[i].seconds - samples[before].seconds) /
                         (samples[after].seconds - samples[before].seconds);
    const tnl_vector_3 mean = (1 - share) * arriving + share * leaving;
    const double steepest = 3 * std::min(arriving.norm(), leaving.norm());
    return mean.norm() > steepest ? steepest * mean.normalized() : mean;
}

/// The track from sample to sample, cut to the window. A stop or rare samples leave gaps, whose
/// middle a fit to the samples alone would miss.
std::vector<Offset> fillGaps(const std::vector<Offset>& samples, double halfWidth) {
    std::vector<Offset> track{samples.front()};
    for (std::size_t i = 1; i < samples.size(); ++i) {
        const Offset &from = samples[i - 1], &to = samples[i];
        const double seconds = to.seconds - from.seconds;
        const tnl_vector_3 change = to.value - from.value;
        const double reach = std::min(seconds, kCourseWindow);
        const tnl_vector_3 leaving = seconds * slopeAt(samples, i - 1, reach) - change;
        const tnl_vector_3 arriving = seconds * slopeAt(samples, i, reach) - change;
        const int steps = std::max(1.0, std::ceil(seconds / kLongestStep));
        for (int step = 1; step <= steps; ++step) {
            const double share = double(step) / steps, rest = 1 - share;
            track.push_back(
                {std::lerp(from.seconds, to.seconds, share),
                 from.value + share * change + share * rest * (rest * leaving - share * arriving)});
        }
    }
    std::erase_if(track, [&](const Offset& o) { return std::abs(o.seconds) > halfWidth; });
    if (track.empty()) {  // Next to a leap, rare samples may all lie beyond the window.
        const auto distance = [](const Offset& o) { return std::abs(o.seconds); };
        track.push_back({0, std::ranges::min_element(samples, {}, distance)->value});
    }
    return track;
}

/// The curve through the track, with its value, slope and bend at 0 for rows. Points far off it, as
/// those of a damaged record, count little.
tnl_matrix_3x3 fitCurve(const std::vector<Offset>& track, double halfWidth, int terms) {
    const Eigen::Index size = track.size();
    Eigen::MatrixXd powers(size, terms);
    Eigen::MatrixX3d values(size, 3);
    for (Eigen::Index i = 0; i < size; ++i) {
        for (int power = 0; power < terms; ++power) {
            powers(i, power) = std::pow(track[i].seconds / halfWidth, power);
        }
        values.row(i) = track[i].value.transpose();
    }
    Eigen::VectorXd weights = Eigen::VectorXd::Ones(size);
    Eigen::MatrixXd curve;
    tnl_matrix inverse(terms, terms);
    // Values that are not numbers lead to such weights, for which the inverse would throw.
    for (int round = 0; round < kRobustRounds && weights.allFinite(); ++round) {
        const Eigen::MatrixXd weighted = weights.asDiagonal() * powers;
        tnl_symmetric_pseudo_inverse(powers.transpose() * weighted, inverse);
        curve = inverse * (weighted.transpose() * values);
        weights = robustWeights((values - powers * curve).rowwise().squaredNorm(), kLeastSquare);
    }
    tnl_matrix_3x3 rows = tnl_matrix_3x3::Zero();
    rows.topRows(terms) = curve;
    return rows;
}

/// At the requested time, by a parabola.
tnl_vector_3 fitAt(const std::vector<Offset>& samples, double halfWidth) {
    return fitCurve(fillGaps(samples, halfWidth), halfWidth, 3).row(0);
}

/// What is gained in so many seconds beyond the samples, by a straight line.
tnl_vector_3 gainBeyond(const std::vector<Offset>& samples, double seconds) {
    if (seconds == 0) return tnl_vector_3::Zero();
    const double capped = std::clamp(seconds, -kLongestCourse, kLongestCourse);
    return capped / kCourseWindow *
           fitCurve(fillGaps(samples, kCourseWindow), kCourseWindow, 2).row(1);
}

/// The samples within `halfWidth` seconds of `time`, the next on each side, and those that tell the
/// slopes there.
template <class Value>
std::vector<Sample<Value>> findWindow(const Series<Value>& series, std::uint64_t time,
                                      double halfWidth) {
    const auto secondsTo = [&](const auto& sample) { return secondsBetween(time, sample.time); };
    const auto lastUntil = [&](double seconds) {
        const auto after = std::ranges::upper_bound(series, seconds, {}, secondsTo);
        return after == series.begin() ? after : after - 1;
    };
    const auto firstFrom = [&](double seconds) {
        const auto from = std::ranges::lower_bound(series, seconds, {}, secondsTo);
        return from == series.end() ? from - 1 : from;
    };
    return {lastUntil(secondsTo(*lastUntil(-halfWidth)) - kCourseWindow),
            firstFrom(secondsTo(*firstFrom(halfWidth)) + kCourseWindow) + 1};
}

template <class Value>
const Value& nearestValue(const std::vector<Sample<Value>>& window, std::uint64_t time) {
    const auto distance = [&](const auto& s) { return std::abs(secondsBetween(time, s.time)); };
    return std::ranges::min_element(window, {}, distance)->value;
}

tnl_vector_2 interpolate(const Series<tnl_vector_2>& series, std::uint64_t time) {
    const auto after = std::ranges::upper_bound(series, time, {}, &Sample<tnl_vector_2>::time);
    if (after == series.begin()) return series.front().value;
    if (after == series.end()) return series.back().value;
    const auto before = after - 1;
    const double g = secondsBetween(time, after->time) / secondsBetween(before->time, after->time);
    return g * before->value + (1 - g) * after->value;
}

/// Only the samples on the requested time's side of any impossibly fast move count.
tnl_vector_3 fitLocation(const std::vector<Sample<tnl_vector_3>>& window, std::uint64_t time,
                         double beyond) {
    const tnl_vector_3& reference = nearestValue(window, time);
    const tnl_vector_3 origin = toEarthCentred(reference);

    std::vector<Offset> kept;
    for (const auto& sample : window) {
        const Offset offset{secondsBetween(time, sample.time),
                            toEarthCentred(sample.value) - origin};
        if (!kept.empty() && (offset.value - kept.back().value).norm() >
                                 kFastestMetresPerSecond * (offset.seconds - kept.back().seconds)) {
            if (sample.time > time) break;
            kept.clear();
        }
        kept.push_back(offset);
    }
    return movedBy(reference, fitAt(kept, kLocationWindow) + gainBeyond(kept, beyond));
}

tnl_matrix_3x3 fitAttitude(const std::vector<Sample<tnl_matrix_3x3>>& window, std::uint64_t time,
                           double beyond) {
    const tnl_matrix_3x3& reference = nearestValue(window, time);

    std::vector<Offset> turns;
    for (const auto& sample : window) {
        turns.push_back({secondsBetween(time, sample.time),
                         TwistVectorFromR3x3(reference.transpose() * sample.value)});
    }
    return reference *
           R3x3FromTwistVector(fitAt(turns, kAttitudeWindow) + gainBeyond(turns, beyond));
}

/// Whether the latest records, which end at `recorded`, show that the last value stands still.
template <class Value>
bool hasStopped(const Series<Value>& news, std::uint64_t recorded) {
    if (news.size() < 2) return true;
    const std::uint64_t last = news.back().time, before = news[news.size() - 2].time;
    return secondsBetween(last, recorded) > kStandstill * secondsBetween(before, last);
}

/// Whether the last attitudes are near enough to tell how fast the camera turns. A gimbal that pans
/// turns back within seconds.
template <class Value>
bool tellsRate(const Series<Value>& news) {
    return news.size() >= 2 &&
           secondsBetween(news[news.size() - 2].time, news.back().time) <= kLongestBetween;
}

/// Beyond the samples, the value goes on as in the last second, unless it has stopped.
template <class Value, class Fit>
Value valueAt(const Series<Value>& series, std::uint64_t time, bool stopped, const Fit& fit) {
    const std::uint64_t last = series.back().time;
    if (series.size() == 1 || (time > last && stopped)) return series.back().value;
    const std::uint64_t within = std::clamp(time, series.front().time, last);
    return fit(series, within, secondsBetween(within, time));
}

}  // namespace

void MetadataPrefilter::clear() {
    _fov.clear();
    _loc.clear();
    _everyLoc.clear();
    for (SteppedValue& axis : _steps) axis.clear();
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

    const tnl_vector_3 location = locationOf(md);
    const tnl_matrix_3x3 attitude = attitudeOf(md);
    const bool isAttitudeRepeated = repeatsAttitude(attitude);
    const bool isWholeRepeated = isAttitudeRepeated && repeats(_everyLoc, location);
    if (!isAttitudeRepeated) _turned = time;
    pushLocation({time, location}, isWholeRepeated);
    if (isNews(_rot, time, isAttitudeRepeated, isWholeRepeated)) {
        _rot.push_back({time, {attitude, axesAt(location)}});
    }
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
        keepLocation(*_jump, false);
        _jump.reset();
    }
    keepLocation(sample, isWholeRepeated);
}

void MetadataPrefilter::keepLocation(const Sample<tnl_vector_3>& sample, bool isWholeRepeated) {
    if (!repeats(_everyLoc, sample.value)) _moved = sample.time;
    // Where the attitude stayed while the location changed, it does not tell what is held.
    const bool isHeld = isWholeRepeated && _turned >= _moved;
    if (!isHeld && (_everyLoc.empty() || sample.time > _everyLoc.back().time)) {
        _everyLoc.push_back(sample);
        for (int axis = 0; axis < 3; ++axis) {
            _steps[axis].push(sample.time, sample.value[axis] * kUnits[axis]);
        }
        _holdsLocations = holdsLocations();
    }
    // The altitude may have a sensor of its own.
    const bool isRepeated = !_loc.empty() && sample.value.head<2>() == _loc.back().value.head<2>();
    if (isNews(_loc, sample.time, isRepeated, isWholeRepeated)) _loc.push_back(sample);
}

// Latitude and longitude change in the same records where they are held between measurements, and
// each in its own time where they are rounded. On a course along one of them the size of the steps
// tells.
bool MetadataPrefilter::holdsLocations() const {
    if (!_steps[0].isRounded() || !_steps[1].isRounded()) return true;

    double latitudes = 0, longitudes = 0, both = 0;
    for (std::size_t i = 1; i < _everyLoc.size(); ++i) {
        const tnl_vector_3 &before = _everyLoc[i - 1].value, &after = _everyLoc[i].value;
        const bool latitude = before[0] != after[0], longitude = before[1] != after[1];
        latitudes += latitude;
        longitudes += longitude;
        both += latitude && longitude;
    }
    const double byChance = latitudes * longitudes / _everyLoc.size();
    return both > (byChance + std::min(latitudes, longitudes)) / 2;
}

bool MetadataPrefilter::canAnswer(std::uint64_t time) const {
    const auto all = [&](auto holds) { return holds(_fov) && holds(_everyLoc) && holds(_rot); };
    const auto hasSamples = [](const auto& series) { return !series.empty(); };
    const auto hasBegun = [&](const auto& series) { return time >= series.front().time; };
    const auto lasts = [&](const auto& s) { return s.size() >= 2 && time <= s.back().time; };

    if (!QUARNEL_CHECK_AS(all(hasSamples), "!\"No samples have been pushed\"")) return false;
    if (_clampRequests) return true;
    return QUARNEL_CHECK_AS(all(hasBegun),
                            "!\"Requested interpolated sample prior to first metadata sample\"") &&
           all(lasts);
}

tnl_vector_3 MetadataPrefilter::locationAt(std::uint64_t time) const {
    const bool isRounded = !_holdsLocations;
    const auto fit = [&](const auto& series, std::uint64_t within, double beyond) {
        auto window = findWindow(series, within, kLocationWindow);
        for (int axis = 0; isRounded && axis < 3; ++axis) {
            for (auto& sample : window) {
                sample.value[axis] = _steps[axis].valueAt(sample.time) / kUnits[axis];
            }
        }
        return fitLocation(window, within, beyond);
    };
    return valueAt(isRounded ? _everyLoc : _loc, time, hasStopped(_loc, _fov.back().time), fit);
}

bool MetadataPrefilter::repeatsAttitude(const tnl_matrix_3x3& attitude) const {
    return !_rot.empty() && attitude == _rot.back().value.toNorthEastDown;
}

// A camera keeps its attitude to the ground where its location leaps, or is damaged for a while.
tnl_matrix_3x3 MetadataPrefilter::attitudeAt(std::uint64_t time,
                                             const tnl_vector_3& location) const {
    constexpr double kEarthRadius = 6.4e6;  // metres
    const tnl_matrix_3x3 axes = axesAt(location);
    const auto toEarth = [&](const Attitude& attitude) -> tnl_matrix_3x3 {
        const double way = kEarthRadius * (attitude.axes.col(2) - axes.col(2)).norm();
        return (way < kJump ? attitude.axes : axes) * attitude.toNorthEastDown;
    };
    const auto fit = [&](const Series<Attitude>& series, std::uint64_t within,
                         double beyond) -> Attitude {
        std::vector<Sample<tnl_matrix_3x3>> window;
        for (const auto& sample : findWindow(series, within, kAttitudeWindow)) {
            window.push_back({sample.time, toEarth(sample.value)});
        }
        return {axes.transpose() * fitAttitude(window, within, beyond), axes};
    };
    const bool stays = hasStopped(_rot, _fov.back().time) || !tellsRate(_rot);
    return toEarth(valueAt(_rot, time, stays, fit));
}

void MetadataPrefilter::moveOn(gis::CameraMetadata& record, std::uint64_t time) const {
    std::uint64_t recorded = 0;
    record.getTimestamp(recorded);
    record.setTimestamp(time);
    const tnl_vector_3 location = locationOf(record);
    const tnl_matrix_3x3 attitude = attitudeOf(record);
    // An old record that is held may have been stamped anew, and so may an old location.
    const bool isLocationRepeated = repeats(_everyLoc, location);
    if (isLocationRepeated && repeatsAttitude(attitude)) {
        recorded = std::max(_loc.back().time, _rot.back().time);
    }
    const std::uint64_t located =
        isLocationRepeated && _holdsLocations ? _loc.back().time : recorded;
    if (isEmpty() || std::min(located, recorded) == time) return;
    const tnl_vector_3 before = locationAt(located), now = locationAt(time);
    setPose(record, movedBy(location, toEarthCentred(now) - toEarthCentred(before)),
            axesAt(location) * attitude * attitudeAt(recorded, before).transpose() *
                attitudeAt(time, now));
}

bool MetadataPrefilter::knowsLocation(std::uint64_t time) const {
    const auto after = std::ranges::lower_bound(_fov, time, {}, &Sample<tnl_vector_2>::time);
    const double infinite = std::numeric_limits<double>::infinity();
    const double toNext = after == _fov.end() ? infinite : secondsBetween(time, after->time);
    const double sinceLast =
        after == _fov.begin() ? infinite : secondsBetween((after - 1)->time, time);
    return std::min(sinceLast, toNext) <= kLongestBeyond || sinceLast + toNext <= kLongestBetween;
}

bool MetadataPrefilter::getSample(std::uint64_t time, gis::CameraMetadata& out) const {
    out.clear();
    out.setTimestamp(time);
    if (!canAnswer(time)) return false;

    const tnl_vector_2 fov = interpolate(_fov, time);
    out.setFOVHorizontal(fov[0]);
    out.setFOVVertical(fov[1]);
    out.setSensorVerticalDatum(_heightDatum);
    const tnl_vector_3 location = locationAt(time);
    return setPose(out, location, attitudeAt(time, location));
}

void MetadataPrefilter::discardBefore(std::uint64_t time) {
    const auto discard = [time](auto& series) {
        while (series.size() > 1 && series[1].time < time) series.pop_front();
    };
    discard(_fov);
    discard(_loc);
    discard(_everyLoc);
    for (SteppedValue& axis : _steps) axis.discardBefore(time);
    discard(_rot);
}

}  // namespace quarnel::vision
