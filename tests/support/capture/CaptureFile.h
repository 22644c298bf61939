#pragma once

#include <string>
#include <vector>

#include "libs/imagecore/tic_image.h"

namespace quarnel::test {

struct CaptureRecipe {
    std::string path;
    /// Fields of capture_file.py's `Take`, as JSON members: `"channel": 1, "lead_in": 9`.
    std::string fields;
};

/// Writes capture files of a moving test pattern, and beside each its bare video (`videoOf`).
void makeCaptureFiles(const std::vector<CaptureRecipe>& recipes);

inline std::string videoOf(const std::string& capturePath) {
    return capturePath + ".h264";
}

/// A made file's pictures as ffmpeg decodes them, one for each record.
std::vector<ByteImage> referencePictures(const std::string& capturePath, int width, int height);

/// The largest difference between two pixels at the same place; 256 when the sizes differ.
int largestDifference(const ByteImage& a, const ByteImage& b);

}  // namespace quarnel::test
