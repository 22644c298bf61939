/*
 * Holds what the video mosaic tests share: the frame area in both of its forms, a recorder that
 * runs an algorithm while collecting its messages and progress, and a measure of how far two maps
 * disagree.
 */
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "core/src/vision/mosaic/video/batch/Adapters.h"
#include "core/src/vision/mosaic/video/support/VTrackingData.h"
#include "tests/core/src/vision/mosaic/video/Pan.h"

namespace Tarrow {

using namespace quarnel::test;
using namespace quarnel::vision::BatchVideoMosaickerSupplement;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr AreaRect kArea{0, 0, Pan::kWidth - 2, Pan::kHeight - 2};
constexpr FrameRect kRect{0, 0, Pan::kWidth - 2, Pan::kHeight - 2};

struct Recorder : ILogCallback, IProgressCallback {
    void log(const char* text) override { lines.push_back(text); }
    void message(const char* text) override { lines.push_back(text); }
    void progress(double fraction) override { fractions.push_back(fraction); }

    int run(IAlgoBase& algorithm) {
        // The algorithm reports to this very object, so it has to live through the run.
        algorithm.setLogCallback(this);
        algorithm.setProgressCallback(this);
        return algorithm.run();
    }

    std::vector<std::string> lines;
    std::vector<double> fractions;
};

/// The farthest that two maps put a corner of a frame apart.
inline double cornerError(const Homography& a, const Homography& b) {
    double error = 0;
    for (const int x : {kRect.x0, kRect.x1}) {
        for (const int y : {kRect.y0, kRect.y1}) {
            const double distance = (mapPoint(a, {x, y}) - mapPoint(b, {x, y})).norm();
            // std::max(error, NaN) would keep the old error and hide a broken map, so a NaN counts
            // as infinitely far.
            error = std::isnan(distance) ? HUGE_VAL : std::max(error, distance);
        }
    }
    return error;
}

}  // namespace Tarrow
