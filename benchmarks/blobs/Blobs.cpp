// Blobs with oriented descriptors in a 1280 x 720 photograph, against cv::SIFT on one thread.

#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>

#include "benchmarks/support/Bench.h"
#include "quarnel/vision/FeatureDetector.h"
#include "tests/support/frames/Frames.h"

using namespace quarnel;

int main() {
    cv::setNumThreads(1);
    test::GreyFrame photo("aero1.jpg");
    cv::Mat pixels;
    // The inner Mat only wraps the photograph's pixels; the resized copy gets memory of its own.
    cv::resize(cv::Mat(photo.getHeight(), photo.getWidth(), CV_8U, photo.getBaseAddress(),
                       photo.getStride()),
               pixels, {1280, 720}, 0, 0, cv::INTER_CUBIC);
    Image frame;
    // Both detectors work on this one buffer, so `pixels` must stay allocated and unchanged while
    // `frame` is in use. OpenCV allocates its rows without gaps, so no stride is given.
    frame.assignReference(pixels.data, {1280, 720}, Image::GREYSCALE, Image::TOP_LEFT);

    vision::FeatureDetector detector;
    std::list<vision::Feature> blobs;
    const auto detect = [&] {
        detector.detectBlobs(blobs, frame, 0.0002, true, false, false, true);
    };
    detector.initialize();
    // This run has to come before SIFT is created, because the number of blobs it finds becomes
    // SIFT's limit. A limit of 0 would mean no limit at all.
    detect();

    // The peer describes at most as many points as we do.
    const auto sift = cv::SIFT::create(static_cast<int>(blobs.size()));
    std::vector<cv::KeyPoint> points;
    cv::Mat descriptors;
    const bench::Timing timing = bench::compare(
        detect, [&] { sift->detectAndCompute(pixels, cv::noArray(), points, descriptors); });
    bench::report("blobs", timing.ratio(), "%zu blobs in %.1f ms; %zu points in %.1f ms",
                  blobs.size(), timing.ours * 1e3, points.size(), timing.peer * 1e3);
}
