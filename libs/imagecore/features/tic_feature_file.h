#pragma once

#include <string>
#include <vector>

#include "libs/imagecore/features/tic_keypoint.h"

/// False when the file could not be written in full, or a feature has an impossible number of
/// orientations.
bool tic_write_feature_file(const std::string& path, const std::vector<tic_feature>& features);

/// False, with no features, when the file is missing, cut short or damaged in its counts.
bool tic_read_feature_file(const std::string& path, std::vector<tic_feature>& features);
