/*
 * Runs our detector and OpenCV's over the same drawn scene, reports the times and counts of both,
 * and lets our count alone decide the exit status.
 */
#pragma once

#include <opencv2/features2d.hpp>

#include "benchmarks/support/Bench.h"
#include "capture/data/DataManager.h"
#include "capture/detection/BlobDetectorHelper.h"
#include "tests/support/markers/Discs.h"

/// Times one of our detectors, with a new project's settings, against cv::SimpleBlobDetector: 100
/// markers in 1280 x 720, on one thread. Returns the exit status.
inline int compareDetectors(const char* name, bool useTor) {
    using namespace quarnel;
    // Zero makes OpenCV run its functions sequentially; our own detector is held to one thread by
    // its `Parallelize` property below.
    cv::setNumThreads(0);
    // Ten by ten cells of 128 x 72 pixels fill the 1280 x 720 image.
    test::DiscScene scene({10, 10, 128, 72, 5, 10});

    const Fenra::VDataManager project(std::make_shared<Fenra::VDatabase>());
    const auto properties = project.GetPropertyManager();
    Fenra::UseEmbeddedBlobModels(*properties);
    properties->SetValue("BlobParameters.UseTorDetector", useTor);
    properties->SetValue("BlobParameters.Parallelize", false);
    Fenra::VBlobDetectorHelper ours(properties);
    std::vector<VBlob_V3> blobs;

    const auto peer = cv::SimpleBlobDetector::create();
    const cv::Mat pixels(scene.image.height(), scene.image.width(), CV_8UC1, scene.image.row(0),
                         scene.image.stride());
    std::vector<cv::KeyPoint> points;

    const bench::Timing time = bench::compare([&] { ours.Detect(scene.image, blobs); },
                                              [&] { peer->detect(pixels, points); }, 20);
    const std::size_t found = scene.errorsOf(blobs).size();
    bench::report(name, time.ratio(), "%.1f ms, %zu found; SimpleBlobDetector %.1f ms, %zu found",
                  time.ours * 1e3, found, time.peer * 1e3, points.size());
    // Two of the 100 markers may be missed: 98 found passes and 97 fails, however fast the
    // detector was.
    return found >= 98 ? 0 : 1;
}
