// A C interface to what the learned detectors see of an image, so that they are trained on exactly
// that. Images are 8-bit, row after row without gaps.

#include <algorithm>
#include <fstream>
#include <opencv2/core.hpp>

#include "capture/detection/learned/EllipseFitterLearnedSearch.h"
#include "capture/detection/learned/SKLearnDetector.h"
#include "capture/detection/learned/Windows.h"

/// Describes at most `capacity` windows that pass the contrast test, and returns their number. Each
/// gets three `places` (its centre's x and y, and its side, in input pixels) and 241 `features`.
extern "C" [[gnu::visibility("default")]] int describe_windows(std::uint8_t* pixels, int width,
                                                               int height, bool isBlack,
                                                               int capacity, float* places,
                                                               float* features) {
    const cv::Mat image(height, width, CV_8UC1, pixels);
    Blob::PrepareOpenCvFor(image);
    cv::Mat buffer;
    std::vector<int> columns;
    Blob::WindowFeatures window;
    int count = 0;
    for (const Blob::WindowScale& scale : Blob::ListWindowScales(image, 1.5, 16, 200)) {
        const cv::Mat scaled = Blob::ScaleImage(image, scale, buffer);
        for (int y = 0; y < scaled.rows - Blob::kWindowSide; ++y) {
            Blob::FindContrastingWindows(scaled, y, isBlack, columns);
            for (const int x : columns) {
                if (count == capacity) return count;
                Blob::ExtractWindowFeatures(scaled, x, y, window);
                features = std::ranges::copy(window, features).out;
                *places++ = (x + 0.5f * Blob::kWindowSide) * width / scaled.cols - 0.5f;
                *places++ = (y + 0.5f * Blob::kWindowSide) * height / scaled.rows - 0.5f;
                *places++ = static_cast<float>(scale.side);
                ++count;
            }
        }
    }
    return count;
}

/// Writes the `side` x `side` values that the localizer sees around (x, y).
extern "C" [[gnu::visibility("default")]] void sample_patch(std::uint8_t* pixels, int width,
                                                            int height, float x, float y,
                                                            int extent, int side, double* patch) {
    std::vector<double> data;
    Blob::SampleNormalisedPatch(cv::Mat(height, width, CV_8UC1, pixels), x, y, extent, side, data);
    std::ranges::copy(data, patch);
}

/// Finds dark markers as a project does, with the models in two files, and writes at most
/// `capacity` ellipses as x, y, width, height and score. Returns their number, or -1.
extern "C" [[gnu::visibility("default")]] int find_markers(
    std::uint8_t* pixels, int width, int height, const char* forestPath, const char* localizerPath,
    double threshold, double minRadius, double maxRadius, int capacity, float* ellipses) {
    std::ifstream forests[2] = {std::ifstream(forestPath), std::ifstream(forestPath)};
    std::ifstream localizers[2] = {std::ifstream(localizerPath), std::ifstream(localizerPath)};
    Blob::VSKLearnDetector detector;
    Blob::VEllipseFitterLearnedSearch fitter;
    if (!detector.Load(forests[0], forests[1]) ||
        !fitter.ReadModels(localizers[0], localizers[1])) {
        return -1;
    }
    detector.m_DetectWhite = false;
    fitter.SetFitsSmallMarkers(minRadius < 4, false);
    detector.m_BlackThreshold = threshold;
    detector.m_BlackMinWindow = static_cast<int>(4 * minRadius);
    detector.m_BlackMaxWindow = static_cast<int>(4 * maxRadius);

    const cv::Mat image(height, width, CV_8UC1, pixels);
    std::vector<Blob::BlobCandidate> candidates;
    std::vector<Blob::FittedEllipse> fits;
    detector.Detect(image, candidates, false);
    fitter.Fit(image, candidates, fits);
    Blob::SuppressDuplicateEllipses(fits, 0.2, 0.5);
    int count = 0;
    for (const Blob::FittedEllipse& fit : fits) {
        const double size = std::max(fit.width, fit.height);
        if (size <= 2 * minRadius || size >= 2 * maxRadius || count == capacity) continue;
        ellipses = std::ranges::copy(std::array{fit.x, fit.y, fit.width, fit.height,
                                                static_cast<float>(fit.score)},
                                     ellipses)
                       .out;
        ++count;
    }
    return count;
}
