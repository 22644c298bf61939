#pragma once

/// Comparing the surroundings of blobs in grey images. Only first planes are read.

#include <array>
#include <vector>

#include "capture/project/Rows.h"
#include "libs/imagecore/tic_image.h"

namespace Fenra {

/// How alike two blobs look: 1 for equal patches, 0 for a negative. The patches reach the larger
/// blob's size times `i_Scale`, plus the margin, to each side. A patch that is flat or off its
/// image scores 0, and so do two that the border cuts to different sizes.
float ComputePatchAppearance(const VBlob_V3& i_BlobA, const ByteImage& i_ImageA,
                             const VBlob_V3& i_BlobB, const ByteImage& i_ImageB, int i_Margin,
                             double i_Scale);

/// Finds the patch around a blob of image A within `i_SearchRadius` pixels in image B. True when
/// (correlation + 3) / 4 exceeds `i_MinScore` and the move is shorter than `i_MaxDistance`, of
/// which `o_RelativeDistance` is the share. Writes nothing when the patch does not fit in the
/// window.
bool SearchPatchMatch(const VBlob_V3& i_Blob, const ByteImage& i_ImageA, const ByteImage& i_ImageB,
                      float i_MaxDistance, float i_MinScore, int i_Margin, int i_SearchRadius,
                      std::array<float, 2>& o_Position, double& o_RelativeDistance);

void ToZeroMeanFloatImage(const ByteImage& i_Patch, tic_image<float>& o_Image);

/// Of the template and the pixels under it, with no mean taken off; no number when either is zero.
float NormalisedCrossCorrelation(const float* i_Pixels, std::ptrdiff_t i_ColumnStep,
                                 std::ptrdiff_t i_RowStep, const tic_image<float>& i_Template);

/// That for every placement inside the image; empty when there is none.
void ComputeCrossCorrelationMap(const tic_image<float>& i_Image, const tic_image<float>& i_Template,
                                tic_image<float>& o_Map);

/// Shortens a rectangle to end before the last column and row, then moves a negative origin to 0.
void ClampRectangleToImage(std::array<int, 2>& io_Origin, std::array<int, 2>& io_Size, int i_Width,
                           int i_Height);

/// By the even-odd rule.
bool IsPointInsidePolygon(const TVector2& i_Point, const std::vector<TVector2>& i_Polygon);

}  // namespace Fenra
