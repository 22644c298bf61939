#pragma once

#include <vector>

#include "libs/imagecore/features/tic_keypoint.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"

/// Gives each keypoint the one to four dominant gradient directions within `radius` pixels of its
/// level, or the direction 0 if there is none or there are more. Keypoints within about `radius` +
/// 4 pixels of their level's border get none.
void tic_assign_orientations(const tic_grey_pyramid& pyramid, int radius,
                             std::vector<tic_keypoint>& keypoints);

/// Appends, level by level, a feature for each keypoint that lies 20 pixels inside its level. A
/// descriptor is the leading principal components of a log-polar histogram of gradients.
void tic_describe_keypoints(const tic_grey_pyramid& pyramid,
                            const std::vector<tic_keypoint>& keypoints,
                            std::vector<tic_feature>& features);
