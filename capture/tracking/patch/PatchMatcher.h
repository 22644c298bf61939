#pragma once

/// Single steps of the patch tracker on images in memory. They keep no state.

#include <array>

#include "capture/tracking/patch/btt_exemplar.h"

namespace Fenra {

/// False when the patch, with one more column and row for interpolation, leaves the image.
bool MakePatchExemplar(const ByteImage& i_Image, double i_X, double i_Y, int i_HalfWidth,
                       int i_HalfHeight, btt_exemplar& o_Exemplar);

/// Looks for the exemplar around (`i_X`, `i_Y`). A best score below the minimum gives false, and is
/// written all the same.
bool MatchPatchExemplar(const btt_exemplar& i_Exemplar, const ByteImage& i_Image, double i_X,
                        double i_Y, int i_SearchHalfWidth, int i_SearchHalfHeight,
                        double i_MinScore, double& o_X, double& o_Y, double& o_Score);

/// Cuts a patch from image A and looks for it around the same place in image B.
bool TrackPatch(const ByteImage& i_ImageA, const ByteImage& i_ImageB, double i_X, double i_Y,
                int i_HalfWidth, int i_HalfHeight, int i_SearchHalfWidth, int i_SearchHalfHeight,
                double i_MinScore, double& o_X, double& o_Y, double& o_Score);

/// With a patch of 25 by 25 pixels.
bool TrackPatch(const ByteImage& i_ImageA, const ByteImage& i_ImageB,
                const std::array<float, 2>& i_Point, int i_SearchHalfWidth, int i_SearchHalfHeight,
                double i_MinScore, double& o_X, double& o_Y, double& o_Score);

}  // namespace Fenra
