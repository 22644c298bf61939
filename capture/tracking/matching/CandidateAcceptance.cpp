/*
 * Narrows the detections of one image down to those that may be a known marker, and ranks them by
 * cost. The marker's 3D point is projected once; each candidate then meets the colour, distance,
 * size and appearance tests in turn and leaves at the first it fails. Survivors enter a map sorted
 * by cost that belongs to the caller, and that map is trimmed from its expensive end.
 */
#include "capture/tracking/matching/CandidateAcceptance.h"

#include <cmath>
#include <optional>

#include "capture/tracking/matching/PatchAppearance.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kLog[] = "Fenra.Tracker";

bool HaveOppositeColours(const VBlob_V3& a, const VBlob_V3& b) {
    return (a.DetectionColor == EDetectionColorBlack && b.DetectionColor == EDetectionColorWhite) ||
           (a.DetectionColor == EDetectionColorWhite && b.DetectionColor == EDetectionColorBlack);
}

/// One marker that is looked for in one image.
struct VWantedMarker {
    // These are references, so the object must not outlive the arguments of the call that builds
    // it.
    const VBlob_V3& m_Exemplar;
    const ByteImage& m_ExemplarImage;
    const ByteImage& m_CandidateImage;
    const VAcceptanceCriteria& m_Criteria;
    TVector2 m_Expected;

    /// Nothing for a candidate that fails a test.
    std::optional<float> CostOf(Point2DIndex key, const VBlob_V3& candidate) const {
        if (HaveOppositeColours(m_Exemplar, candidate)) {
            VANTRACE_DEBUG(kLog, "reject candidate detection [%d] : color", key);
            return std::nullopt;
        }
        // An empty optional means rejection, while a cost of 0 is a valid result: `!distanceCost`
        // tests for presence, not for zero. A test that is switched off thus adds 0 and rejects
        // nothing.
        const auto distanceCost = m_Criteria.m_UseDistance ? DistanceCost(key, candidate) : 0.0f;
        if (!distanceCost) return std::nullopt;
        if (m_Criteria.m_UseSize &&
            !AreBlobSizesCompatible(m_Exemplar, candidate, m_Criteria.m_MaxSizeDifference)) {
            return std::nullopt;
        }
        // Comparing pixels is the dearest test, so it comes last, when the cheap ones have thinned
        // out the candidates.
        const auto looksCost = m_Criteria.m_UseAppearance ? AppearanceCost(key, candidate) : 0.0f;
        if (!looksCost) return std::nullopt;
        return *distanceCost + *looksCost;
    }

    std::optional<float> DistanceCost(Point2DIndex key, const VBlob_V3& candidate) const {
        const float limit = m_Criteria.m_MaxDistance;
        const TVector2 place = candidate.GetCentreD();
        double squared = SquaredDistance(m_Expected, place);
        if (m_Criteria.m_MayHaveStopped) {
            squared = std::min(squared, SquaredDistance(m_Exemplar.GetCentreD(), place));
        }
        const auto distance = static_cast<float>(std::sqrt(squared));
        if (distance <= limit) {
            // A distance of 10 with a limit of 20 and a weight of 0.15 costs 0.075. A limit of 0
            // admits only an exact hit, which must not be divided by it.
            return limit > 0 ? distance / limit * m_Criteria.m_DistanceWeight : 0;
        }
        VANTRACE_DEBUG(kLog, "reject candidate detection [%d] : distance [%f] (max.=%f)", key,
                       distance, limit);
        return std::nullopt;
    }

    std::optional<float> AppearanceCost(Point2DIndex key, const VBlob_V3& candidate) const {
        const float limit = m_Criteria.m_MinAppearance;
        const float appearance =
            ComputePatchAppearance(m_Exemplar, m_ExemplarImage, candidate, m_CandidateImage,
                                   m_Criteria.m_PatchMargin, 1.0);
        if (appearance >= limit) return (1 - appearance) * m_Criteria.m_AppearanceWeight;
        VANTRACE_DEBUG(kLog, "reject candidate detection [%d] : appearance [%f] (min.=%f)", key,
                       appearance, limit);
        return std::nullopt;
    }
};

}  // namespace

void AcceptCandidateDetections(const TDetectionMap& i_Candidates, const VBlob_V3& i_Exemplar,
                               const TVector3& i_Point3D, const TMatrix3x4& i_Camera,
                               const VRadialDistortion& i_RadialDistortion,
                               const ByteImage& i_ExemplarImage, const ByteImage& i_CandidateImage,
                               const VAcceptanceCriteria& i_Criteria,
                               TAcceptedDetections& io_Accepted) {
    const VWantedMarker marker{i_Exemplar, i_ExemplarImage, i_CandidateImage, i_Criteria,
                               ProjectToImage(i_Camera, i_RadialDistortion, i_Point3D)};
    for (const auto& [key, candidate] : i_Candidates) {
        if (const std::optional<float> cost = marker.CostOf(key, candidate)) {
            VANTRACE_DEBUG(kLog, "accept candidate detection [%d]", key);
            io_Accepted.emplace(*cost, key);
        }
    }
    // The map is not cleared first, so entries from earlier calls compete for the same places. Its
    // last entry is the most expensive.
    while (io_Accepted.size() > i_Criteria.m_MaxAccepted) {
        io_Accepted.erase(std::prev(io_Accepted.end()));
    }
}

bool AreBlobSizesCompatible(const VBlob_V3& i_BlobA, const VBlob_V3& i_BlobB, float i_Threshold) {
    const float difference =
        std::hypot(i_BlobB.width - i_BlobA.width, i_BlobB.height - i_BlobA.height);
    // Sizes (10, 10) and (12, 10) give 2 / 14.14 = 0.141, and 1 - exp(-0.02) is about 0.02. If
    // just one blob has no size, the ratio is infinite and the measure 1, so only a threshold of 1
    // or more passes. If neither has one, the ratio is NaN and the comparison below fails.
    const float ratio = difference / std::min(std::hypot(i_BlobA.width, i_BlobA.height),
                                              std::hypot(i_BlobB.width, i_BlobB.height));
    return i_Threshold >= 1 - std::exp(-ratio * ratio);
}

}  // namespace Fenra
