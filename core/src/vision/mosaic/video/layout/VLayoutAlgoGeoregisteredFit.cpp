#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <utility>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/video/layout/CornerTrack.h"
#include "core/src/vision/mosaic/video/layout/FootprintFit.h"
#include "core/src/vision/mosaic/video/layout/VLayoutAlgo.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "libs/numerics/tnl_median.h"
#include "quarnel/gis/Geodesy.h"

namespace Tarrow {
namespace {

using quarnel::gis::GeoCoordinate;
using quarnel::gis::Geodesy;
using Samples = std::vector<FrameCornerRecord>;
/// By vertex: from the pixels of a frame to metres east and south.
using Seeds = std::vector<std::optional<Homography>>;

/// The same meridian, as the number that is nearest to `reference`.
double unwrapLongitude(double longitude, double reference) {
    return reference + std::remainder(longitude - reference, 360.0);
}

bool hasFourValidCorners(const FrameCornerRecord& sample) {
    return std::ranges::all_of(FrameCornerRecord::kCorners, [&](auto corner) {
        double latitude = 0, longitude = 0;
        return sample.getCorner(corner, latitude, longitude) && std::abs(latitude) <= 90 &&
               std::isfinite(longitude);
    });
}

/// As where a receiver without satellites puts all corners at 0, 0.
bool isOnePoint(const FrameCornerRecord& sample) {
    double north = 0, west = 0, south = 0, east = 0;
    sample.getCorner(FrameCornerRecord::EUpperLeft, north, west);
    sample.getCorner(FrameCornerRecord::ELowerRight, south, east);
    return north == south && west == east;
}

/// Whether at least half of the records follow so close on another that longer gaps are pauses.
bool hasRecordsWithin(const IMetadataDB& database, Ticks gap) {
    int close = 0, far = 0;
    for (int i = 1; i < database.getCount(); ++i) {
        const Ticks step = database.getCornerRecord(i)->getTimestamp() -
                           database.getCornerRecord(i - 1)->getTimestamp();
        if (step > 0) ++(step <= gap ? close : far);
    }
    return close >= far;
}

/// The complete samples from the last one at or before `first` to the first at or after `last`.
Samples gatherSamples(const IMetadataDB& database, Ticks first, Ticks last) {
    int index = 0;
    if (!database.findIndex(first, index)) return {};
    const FrameCornerRecord* start = database.getCornerRecord(index);
    if (index > 0 && start && start->getTimestamp() != first) --index;

    Samples samples;
    while (const FrameCornerRecord* sample = database.getCornerRecord(index++)) {
        if (hasFourValidCorners(*sample) && !isOnePoint(*sample)) samples.push_back(*sample);
        if (!isEarlier(sample->getTimestamp(), last)) break;
    }
    return samples;
}

/// The median, since wild records would draw a mean far from the ground of the others.
GeoCoordinate typicalPosition(const Samples& samples) {
    double latitude = 0, longitude = 0;
    samples.front().getCorner(FrameCornerRecord::EUpperLeft, latitude, longitude);
    const double reference = longitude;

    std::vector<double> latitudes, longitudes;
    for (const FrameCornerRecord& sample : samples) {
        for (const auto corner : FrameCornerRecord::kCorners) {
            sample.getCorner(corner, latitude, longitude);
            latitudes.push_back(latitude);
            longitudes.push_back(unwrapLongitude(longitude, reference));
        }
    }
    return {tnl_median(std::move(latitudes)), tnl_median(std::move(longitudes)), 0};
}

/// As footprints are that begin from an aircraft at 0, 0. No flight gets this far within a mosaic,
/// nor would the plane that touches the ellipsoid at `origin` show it.
bool isFarFrom(const GeoCoordinate& origin, const FrameCornerRecord& sample) {
    constexpr double kMetresBelowPlane = 20e3;  // 500 km away
    return std::ranges::any_of(FrameCornerRecord::kCorners, [&](auto corner) {
        double latitude = 0, longitude = 0;
        sample.getCorner(corner, latitude, longitude);
        return Geodesy::convertEllipsoidGeodeticToENU(origin, {latitude, longitude, 0}).getZ() <
               -kMetresBelowPlane;
    });
}

/// From the pixels of a frame to metres east and south, by the metadata alone.
std::optional<Homography> seedFrom(const CornerTrack& track, Ticks timestamp,
                                   const FrameRect& rect) {
    GroundCorners ground;
    if (!InterpolateCornerTrack(track, timestamp, ground)) return std::nullopt;
    const auto corners = MappedFrame(Homography::Identity(), rect).corners();
    std::array<tnl_vector_3, 4> from, to;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        from[i] = tmv_homogenize(corners[i]);
        to[i] = {ground[2 * i], ground[2 * i + 1], 1};
    }
    Homography H;
    return tmv_H_from_matches(from, to, H) ? std::optional(H) : std::nullopt;
}

/// Medians of three records in a row, which single wild ones do not show in.
CornerTrack steadied(const CornerTrack& track) {
    CornerTrack result;
    for (std::size_t i = 1; i + 1 < track.size(); ++i) {
        CornerTrackEntry& entry = result.emplace_back(track[i]);
        for (std::size_t k = 0; k < entry.corners.size(); ++k) {
            entry.corners[k] = tnl_median(
                std::vector{track[i - 1].corners[k], track[i].corners[k], track[i + 1].corners[k]});
        }
    }
    return result;
}

/// In widths of a frame: how far apart a registration and two footprints place a frame's centre.
/// Not a number without footprints, or with wild ones, which are off by a whole width.
double contradiction(const std::optional<Homography>& a, const std::optional<Homography>& b,
                     const Homography& aToB, const FrameRect& rect) {
    constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
    if (!a || !b) return kNone;
    const tnl_vector_3 centre((rect.x0 + rect.x1) / 2.0, (rect.y0 + rect.y1) / 2.0, 1);
    const double metres = ((*a * centre).hnormalized() - (*b * aToB * centre).hnormalized()).norm();
    const double widths = metres / (rect.width() * MeanScale(rect, {*b}));
    return widths < 1 ? widths : kNone;
}

/// How late the records are, in seconds, where the camera slews. The fit finds delays only in small
/// steps, which lead nowhere from the footprints of another part of a slew.
double findDelay(const CornerTrack& track, const MatchGraph& segment, const FrameRect& rect,
                 unsigned int ticksPerSecond) {
    constexpr double kSlew = 0.25;  // Widths a second: turns change the picture's speed by less.
    // Of all contradictions. Where a slew falls between rare records, any delay explains a few.
    constexpr double kLeastShare = 1.0 / 3;
    const CornerTrack steady = steadied(track);
    const std::vector<Ticks> times = segment.GetTimestamps();
    const auto seedsAt = [&](std::int64_t delay) {
        Seeds seeds;
        for (const Ticks time : times) seeds.push_back(seedFrom(steady, time + delay, rect));
        return seeds;
    };
    const Seeds onTime = seedsAt(0);
    double best = 0, most = 0;
    for (int tenths = -10; tenths <= 20; ++tenths) {
        const std::int64_t delay = std::int64_t{tenths} * ticksPerSecond / 10;
        const Seeds late = seedsAt(delay);
        double sum = 0, sumOnTime = 0;
        bool slews = false;
        for (int edge = 0; edge < segment.GetEdgeCount(); ++edge) {
            int a = 0, b = 0;
            Homography aToB;
            segment.GetEdge(edge, a, b, aToB);
            const double before = contradiction(onTime[a], onTime[b], aToB, rect);
            const double gain = before - contradiction(late[a], late[b], aToB, rect);
            if (std::isnan(gain)) continue;
            sum += gain;
            sumOnTime += before;
            // A change of speed acts for as long as the delay, or as the time between the frames.
            const auto ticks =
                std::min(std::abs(delay), std::abs(ticksBetween(times[a], times[b])));
            slews |= gain * ticksPerSecond > kSlew * static_cast<double>(ticks);
        }
        if (sum <= most) continue;
        most = sum;
        best = slews && sum > kLeastShare * sumOnTime ? tenths / 10.0 : 0;
    }
    return best;
}

/// Between the two records around a time. 0 at a record, and beyond them all.
Ticks gapAround(const CornerTrack& track, Ticks timestamp) {
    const auto later =
        std::ranges::lower_bound(track, timestamp, isEarlier, &CornerTrackEntry::timestamp);
    const bool isBetween =
        later != track.begin() && later != track.end() && later->timestamp != timestamp;
    return isBetween ? later->timestamp - std::prev(later)->timestamp : 0;
}

/// Places vertices by their neighbours. All seeds spread at once, one vertex further in each round,
/// as the errors of a lens add up along the way.
void spreadSeeds(const MatchGraph& segment, const FrameRect& rect, Seeds& seeds) {
    constexpr double kLongestWay = 1.5;  // frames of new ground
    std::vector<double> ways(seeds.size());
    for (bool hasSpread = true; std::exchange(hasSpread, false);) {
        const Seeds placed = seeds;
        for (int edge = 0; edge < segment.GetEdgeCount(); ++edge) {
            int a = 0, b = 0;
            Homography aToB;
            segment.GetEdge(edge, a, b, aToB);
            if (placed[a].has_value() == placed[b].has_value()) continue;
            const auto [from, next] = placed[a] ? std::pair(a, b) : std::pair(b, a);
            const Homography H = *placed[from] * (from == a ? Homography(aToB.inverse()) : aToB);
            // A zoom out loses no overlap, but magnifies the errors.
            const double growth = MappedArea(H, rect) / MappedArea(*placed[from], rect);
            const double way = ways[from] + 1 - FrameOverlap(aToB, rect) / std::max(1.0, growth);
            const double longest = seeds[next] ? ways[next] : kLongestWay;
            if (way > longest || CrossesHorizon(H, rect)) continue;
            seeds[next] = normalised(H);
            ways[next] = way;
            hasSpread = true;
        }
    }
}

/// The edges whose two ends are in a list. `listIndex` is negative for a vertex that is not.
std::vector<MeasuredPair> measuredPairs(const MatchGraph& segment,
                                        const std::vector<int>& listIndex) {
    std::vector<MeasuredPair> pairs;
    for (int edge = 0; edge < segment.GetEdgeCount(); ++edge) {
        int a = 0, b = 0;
        Homography aToB;
        segment.GetEdge(edge, a, b, aToB);
        if (listIndex[a] >= 0 && listIndex[b] >= 0) {
            pairs.push_back({listIndex[a], listIndex[b], aToB});
        }
    }
    return pairs;
}

/// Of a box in metres east and south of `origin`.
GeoBounds extentOf(const Box& ground, const GeoCoordinate& origin) {
    const auto northWest =
        Geodesy::convertENUtoEllipsoidGeodetic(origin, {ground.x0, -ground.y0, 0});
    const auto southEast =
        Geodesy::convertENUtoEllipsoidGeodetic(origin, {ground.x1, -ground.y1, 0});
    return {northWest.getLatitude(), southEast.getLatitude(), northWest.getLongitude(),
            unwrapLongitude(southEast.getLongitude(), northWest.getLongitude())};
}

class VLayoutAlgoGeoregisteredFit final : public VLayoutAlgo<ILayoutAlgoGeoregistered> {
public:
    VLayoutAlgoGeoregisteredFit() : VLayoutAlgo("LayoutAlgoGeoregisteredFit: ") {}

    void setMetadataDB(const IMetadataDB* database) override { _metadataDB = database; }
    void setFittingCoefficient(double coefficient) override {
        _fittingCoefficient = coefficient >= 1 ? 0.999 : coefficient >= 0 ? coefficient : 0;
    }
    void setLongestGap(Ticks gap) override { _longestGap = gap; }
    void setTicksPerSecond(unsigned int ticks) override { _ticksPerSecond = ticks; }

private:
    static constexpr Ticks kNoLimit = std::numeric_limits<std::int64_t>::max();

    const char* findMissingInput() const override {
        if (const char* complaint = VLayoutAlgo::findMissingInput()) return complaint;
        return _metadataDB ? nullptr : "ERROR: No metadata DB";
    }

    EResult layOut(const MatchGraph& segment, int index, int count) override {
        const auto [first, last] = std::ranges::minmax(segment.GetTimestamps(), isEarlier);
        Samples samples = gatherSamples(*_metadataDB, first, last);
        if (takeAbort()) return EAborted;
        if (samples.size() < 2) return passOver(index);

        const GeoCoordinate origin = typicalPosition(samples);
        const auto far =
            std::erase_if(samples, [&](const auto& sample) { return isFarFrom(origin, sample); });
        if (far > 0) log() << "Passed over " << far << " records over 500 km from the others\n";
        CornerTrack track;
        BuildCornerTracks(origin.getLatitude(), origin.getLongitude(), samples, track);

        const double delay =
            _fittingCoefficient > 0 ? findDelay(track, segment, frameRect(), _ticksPerSecond) : 0;
        for (CornerTrackEntry& entry : track) {
            entry.timestamp -= std::llround(delay * _ticksPerSecond);
        }

        const Ticks longestGap =
            hasRecordsWithin(*_metadataDB, _longestGap) ? _longestGap : kNoLimit;
        Seeds seeds;
        for (const Ticks timestamp : segment.GetTimestamps()) {
            if (takeAbort()) return EAborted;
            seeds.push_back(gapAround(track, timestamp) <= longestGap
                                ? seedFrom(track, timestamp, frameRect())
                                : std::nullopt);
        }
        if (_longestGap != kNoLimit) spreadSeeds(segment, frameRect(), seeds);

        PlacedFrames frames;
        std::vector<int> listIndex;
        for (int vertex = 0; vertex < segment.GetVertexCount(); ++vertex) {
            listIndex.push_back(seeds[vertex] ? static_cast<int>(frames.timestamps.size()) : -1);
            if (seeds[vertex]) frames.add(segment.GetVertexTimestamp(vertex), *seeds[vertex]);
        }
        if (frames.timestamps.size() < 2) return passOver(index);
        if (const auto left = seeds.size() - frames.timestamps.size(); left > 0) {
            log() << "Left out " << left << " key frames, which no metadata is near\n";
        }

        fit(frames, measuredPairs(segment, listIndex), delay, index);
        if (takeAbort()) return EAborted;
        const std::size_t placed = frames.timestamps.size();
        if (addLayout(std::move(frames), origin)) {
            progress(static_cast<double>(index) / count);
        } else {
            log() << "Left out " << placed << " key frames, which fit no plane\n";
        }
        return ESuccess;
    }

    /// The records' times have been moved back by `delay` seconds, which the log adds again.
    void fit(PlacedFrames& frames, const std::vector<MeasuredPair>& pairs, double delay,
             int segment) {
        std::vector<double> times;
        for (const Ticks timestamp : frames.timestamps) {
            if (_ticksPerSecond == 0) break;
            times.push_back(static_cast<double>(ticksBetween(frames.timestamps[0], timestamp)) /
                            _ticksPerSecond);
        }
        FootprintErrors errors;
        if (FitToFootprints(frames.homographies, times, pairs, frameRect(), _fittingCoefficient,
                            errors)) {
            errors.delay += delay;
            describe(segment, errors, MeanScale(frameRect(), frames.homographies));
        } else {
            log() << "WARNING: The metadata of segment " << segment
                  << " contradicts its pictures, so that it may lie wrong\n";
        }
    }

    void describe(int segment, const FootprintErrors& errors, double metresPerPixel) {
        const double metresPerWidth = frameRect().width() * metresPerPixel;
        const auto degrees = [](double radians) { return radians * 180 / std::numbers::pi; };
        log() << quarnel::formatText(
            "Segment %i lies %.1f m from its metadata, whose footprints are turned by %.1f "
            "degrees, tilted by %.1f, %.1f%% too large and %.1f s late. Errors that its way does "
            "not show may leave it %.1f m off\n",
            segment, errors.centre * metresPerWidth, degrees(errors.turn), degrees(errors.tilt),
            100 * (errors.scale - 1), errors.delay, errors.doubt * metresPerWidth);
    }

    EResult passOver(int segment) {
        log() << "Segment " << segment << " does not have valid four-corner metadata samples\n";
        return ESuccess;
    }

    /// At the frames' mean resolution. False for frames that no plane can show.
    bool addLayout(PlacedFrames onGround, const GeoCoordinate& origin) {
        const double metresPerPixel = MeanScale(frameRect(), onGround.homographies);
        if (crossesHorizon(onGround) || !std::isnormal(metresPerPixel)) return false;
        const Box ground = MosaicBoundingBox(frameRect(), onGround.homographies);
        applyToAll(scaleAndShift(1 / metresPerPixel), onGround.homographies);

        VLayout layout = makeLayout(onGround);
        layout.SetGeoExtent(extentOf(ground, origin));
        layout.SetGroundSize(ground.width(), ground.height());
        _layoutSet.add(std::move(layout));
        return true;
    }

    const IMetadataDB* _metadataDB = nullptr;
    double _fittingCoefficient = 0.99;
    Ticks _longestGap = kNoLimit;
    unsigned int _ticksPerSecond = 0;
};

}  // namespace

ILayoutAlgoGeoregistered* createLayoutAlgoGeoregistered() {
    return newOrNull<VLayoutAlgoGeoregisteredFit>();
}

}  // namespace Tarrow
