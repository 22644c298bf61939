#pragma once

#include <map>

#include "capture/data/DataManagerDetections.h"
#include "capture/tracking/reconstruction/Geometry.h"
#include "libs/imagecore/tic_image.h"

namespace Fenra {

/// Detections by ascending cost.
using TAcceptedDetections = std::multimap<float, Point2DIndex>;

/// The tests that a detection must pass to count as a given marker, and what it then costs.
struct VAcceptanceCriteria {
    float m_MaxDistance = 0;        ///< From the expected place, in pixels.
    float m_MinAppearance = 0;      ///< As `ComputePatchAppearance` measures it.
    float m_MaxSizeDifference = 1;  ///< As `AreBlobSizesCompatible` measures it.
    std::size_t m_MaxAccepted = 100;
    int m_PatchMargin = 0;
    bool m_MayHaveStopped = false;  ///< The distance may be from the exemplar's place instead.
    bool m_UseDistance = true;
    bool m_UseAppearance = true;
    bool m_UseSize = true;
    /// The cost of lying at the largest distance. It decides between dots that look alike, and is
    /// small, so that a mole does not pass for a marker by lying closer.
    float m_DistanceWeight = 0.15f;
    float m_AppearanceWeight = 1;  ///< The cost of an appearance of 0.
};

/// Adds the candidates that may be the marker which was `i_Exemplar` in its image and is now
/// expected at `i_Point3D`. Opposite colours never pass. Only the cheapest entries are kept.
void AcceptCandidateDetections(const TDetectionMap& i_Candidates, const VBlob_V3& i_Exemplar,
                               const TVector3& i_Point3D, const TMatrix3x4& i_Camera,
                               const VRadialDistortion& i_RadialDistortion,
                               const ByteImage& i_ExemplarImage, const ByteImage& i_CandidateImage,
                               const VAcceptanceCriteria& i_Criteria,
                               TAcceptedDetections& io_Accepted);

/// Whether 1 - exp(-r^2) is at most the threshold, r being the difference of the two (width,
/// height) pairs as a share of the smaller. Two blobs without size are never compatible.
bool AreBlobSizesCompatible(const VBlob_V3& i_BlobA, const VBlob_V3& i_BlobB, float i_Threshold);

}  // namespace Fenra
