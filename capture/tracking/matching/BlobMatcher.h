#pragma once

#include <memory>
#include <optional>
#include <span>

#include "capture/tracking/matching/CandidateAcceptance.h"
#include "capture/tracking/matching/CandidateAssignment.h"
#include "capture/tracking/patch/btt_exemplar.h"
#include "capture/tracking/reconstruction/Sightings.h"

namespace Fenra {

/// The points that are looked for, and where they are expected.
using TPredictions = std::map<PointId, TVector3>;
using TSensorImages = std::map<SensorId, ByteImage>;

struct VMatchSettings {
    double m_SearchDistance = 0;  ///< In pixels around a prediction, as is the next.
    double m_HeadBarTrackingDistance = 0;
    double m_PatchMatchThreshold = 0;
    double m_BlobSizeDifferenceThreshold = 0;
    int m_PatchMatchSize = 0;
    bool m_MayHaveStopped = false;  ///< Looks as far around where a point was, too.

    /// Doubles the search distance, loosens every test and always tries patch matching.
    bool m_Force = false;
};

/// Decides which untracked detection of each image belongs to which point. Where the detector has
/// missed a marker, it searches for the marker's earlier appearance, and adds what it finds to the
/// project as an appearance-predicted detection, whether or not that is then chosen.
class VBlobMatcher {
public:
    /// Reads the lenses once.
    explicit VBlobMatcher(std::shared_ptr<VDataManager> i_DataManager);

    /// Gives one match for each prediction in frame `i_Frames[i_Index]`, which needs a frame before
    /// it. A point gets nothing from a sensor that tracks it already, is banned for it, or lacks an
    /// image or a camera. An image that is not given is read if it is looked at.
    void Match(const TPredictions& i_Predictions, const std::vector<FrameId>& i_Frames,
               std::size_t i_Index, const TSensorImages& i_CurrentImages,
               const TSensorImages& i_PreviousImages, const VMatchSettings& i_Settings,
               std::vector<VMatchCandidate>& o_Matches);

    /// Makes the search for a long-lost marker as fast as for others; see `VSightings::StartPass`.
    void StartPass(bool remember) {
        m_TrackedBlobs.StartPass(remember);
        m_ShownBlobs.StartPass(remember);
    }

private:
    struct VImageSearch;

    TAcceptedDetections FindCandidates(VImageSearch& search, PointId point,
                                       const TVector3& predicted);
    /// Stands in for the detection of a point that the previous image did not show.
    std::optional<VBlob_V3> GuessPreviousBlob(const VImageSearch& search, PointId point);
    /// Moves `blob` to where the point's exemplar fits best, and gives the cost of that.
    std::optional<float> MatchBlobExemplar(const VImageSearch& search, PointId point,
                                           double distance, VBlob_V3& blob);
    const btt_exemplar* FindExemplar(const VImageSearch& search, PointId point);

    struct VBlobExemplar {
        btt_exemplar m_Exemplar;
        FrameId m_Frame;
    };

    std::shared_ptr<VDataManager> m_DataManager;
    TSensorLenses m_RadialDistortions;
    std::map<SensorId, std::map<PointId, VBlobExemplar>> m_Exemplars;
    VSightings<std::pair<SensorId, PointId>> m_TrackedBlobs;
    VSightings<std::pair<SensorId, PointId>> m_ShownBlobs;  ///< Fit to be an exemplar.
};

/// Whether the point is not to be tracked on the sensor with that index.
inline bool IsSensorBanned(const VPointIdProperties& properties, std::size_t sensorIndex) {
    return sensorIndex < properties.BannedSensors.size() && properties.BannedSensors[sensorIndex];
}

}  // namespace Fenra
