#include <cmath>
#include <optional>

#include "core/src/vision/mosaic/video/layout/CornerTrack.h"
#include "core/src/vision/mosaic/video/layout/GeoregisteredFit.h"
#include "core/src/vision/mosaic/video/layout/VLayoutAlgo.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"
#include "quarnel/gis/Geodesy.h"

namespace Tarrow {
namespace {

using quarnel::gis::GeoCoordinate;
using quarnel::gis::Geodesy;
using Samples = std::vector<FrameCornerRecord>;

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

/// The complete samples from the last one at or before `first` to the first at or after `last`.
Samples gatherSamples(const IMetadataDB& database, Ticks first, Ticks last) {
    int index = 0;
    if (!database.findIndex(first, index)) return {};
    const FrameCornerRecord* start = database.getCornerRecord(index);
    if (index > 0 && start && start->getTimestamp() != first) --index;

    Samples samples;
    while (const FrameCornerRecord* sample = database.getCornerRecord(index++)) {
        if (hasFourValidCorners(*sample)) samples.push_back(*sample);
        if (!isEarlier(sample->getTimestamp(), last)) break;
    }
    return samples;
}

GeoCoordinate meanPosition(const Samples& samples) {
    double latitude = 0, longitude = 0;
    samples.front().getCorner(FrameCornerRecord::EUpperLeft, latitude, longitude);
    const double reference = longitude;

    double latitudeSum = 0, longitudeSum = 0;
    for (const FrameCornerRecord& sample : samples) {
        for (const auto corner : FrameCornerRecord::kCorners) {
            sample.getCorner(corner, latitude, longitude);
            latitudeSum += latitude;
            longitudeSum += unwrapLongitude(longitude, reference);
        }
    }
    const double count = 4.0 * samples.size();
    return {latitudeSum / count, longitudeSum / count, 0};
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

    void setMetadataDB(const IMetadataDB* database) override { m_metadataDB = database; }
    void setFittingCoefficient(double coefficient) override {
        m_fittingCoefficient = coefficient >= 1 ? 0.999 : coefficient >= 0 ? coefficient : 0;
    }

private:
    const char* findMissingInput() const override {
        if (const char* complaint = VLayoutAlgo::findMissingInput()) return complaint;
        return m_metadataDB ? nullptr : "ERROR: No metadata DB";
    }

    EResult layOut(const MatchGraph& segment, int index, int count) override {
        const auto [first, last] = std::ranges::minmax(segment.GetTimestamps(), isEarlier);
        const Samples samples = gatherSamples(*m_metadataDB, first, last);
        if (takeAbort()) return EAborted;
        if (samples.size() < 2) return passOver(index);

        const GeoCoordinate origin = meanPosition(samples);
        CornerTrack track;
        BuildCornerTracks(origin.getLatitude(), origin.getLongitude(), samples, track);

        PlacedFrames frames;
        std::vector<int> listIndex;
        for (const Ticks timestamp : segment.GetTimestamps()) {
            if (takeAbort()) return EAborted;
            const auto seed = seedFrom(track, timestamp, frameRect());
            listIndex.push_back(seed ? static_cast<int>(frames.timestamps.size()) : -1);
            if (seed) frames.add(timestamp, *seed);
        }
        if (frames.timestamps.size() < 2) return passOver(index);

        FitKeyFrameHomographies(frames.homographies, measuredPairs(segment, listIndex), frameRect(),
                                m_fittingCoefficient);
        if (takeAbort()) return EAborted;
        if (addLayout(std::move(frames), origin)) progress(static_cast<double>(index) / count);
        return ESuccess;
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
        m_layoutSet.add(std::move(layout));
        return true;
    }

    const IMetadataDB* m_metadataDB = nullptr;
    double m_fittingCoefficient = 0.99;
};

}  // namespace

ILayoutAlgoGeoregistered* createLayoutAlgoGeoregistered() {
    return newOrNull<VLayoutAlgoGeoregisteredFit>();
}

}  // namespace Tarrow
