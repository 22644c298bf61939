// Corners with descriptors on a 2000 x 1500 photograph, against cv::SIFT with as many points, on
// one thread. Also how well each matches a wall seen from two directions.

#include <opencv2/features2d.hpp>

#include "benchmarks/support/Bench.h"
#include "tests/support/photos/Matches.h"
#include "tests/support/photos/Photographs.h"

namespace {

using namespace quarnel::test;

/// In the layout of `describePhotograph`.
tnl_matrix describeWithSift(tic_grey_image image, int count) {
    // Wraps the caller's pixels without copying them.
    const cv::Mat pixels(image.height(), image.width(), CV_8UC1, image.data(), image.stride());
    std::vector<cv::KeyPoint> keypoints;
    cv::Mat1f descriptors;
    cv::SIFT::create(count)->detectAndCompute(pixels, cv::noArray(), keypoints, descriptors);
    // The position takes two columns and the descriptor the rest: with SIFT's 128 values, a row
    // has 130. Row i of the descriptors belongs to keypoint i.
    tnl_matrix rows(descriptors.rows, 2 + descriptors.cols);
    for (int i = 0; i < descriptors.rows; ++i) {
        rows(i, 0) = keypoints[i].pt.x;
        rows(i, 1) = keypoints[i].pt.y;
        std::copy_n(descriptors[i], descriptors.cols, &rows(i, 2));
    }
    return rows;
}

// Gives our matches first and SIFT's second. In each photograph SIFT may keep about as many points
// as we found there, and both sides are judged by the same homography, so the counts can be
// compared.
std::pair<MatchCount, MatchCount> matchGraffiti() {
    const tic_grey_image first = greyPhotograph("graf1.png"), second = greyPhotograph("graf3.png");
    const tnl_matrix a = describePhotograph(first, 0, 0.002F),
                     b = describePhotograph(second, 0, 0.002F);
    return {countMatches(a, b, graffitiHomography()),
            countMatches(describeWithSift(first, a.rows()), describeWithSift(second, b.rows()),
                         graffitiHomography())};
}

}  // namespace

int main() {
    cv::setNumThreads(1);
    // The largest of the sample photographs is 1282 x 1110.
    const tic_grey_image image =
        warped(greyPhotograph("aloeR.jpg"), similarity(0, 1.57, {0, 0}), 2000, 1500);
    // Our run sets the limit for SIFT, so it has to come first: with `ours` still 0, SIFT would
    // keep all the points it finds.
    int ours = 0, theirs = 0;
    const auto timing =
        quarnel::bench::compare([&] { ours = describePhotograph(image, 0, 0.001F).rows(); },
                                [&] { theirs = describeWithSift(image, ours).rows(); }, 3);
    // Matching is done once, outside the timing. It appears only in the message and does not
    // affect the ratio.
    const auto [matched, siftMatched] = matchGraffiti();
    quarnel::bench::report("describe", timing.ratio(),
                           "%d descriptors in %.0f ms, SIFT %d in %.0f ms; on graf1 and graf3 %d "
                           "of %d matches are right, SIFT %d of %d",
                           ours, timing.ours * 1e3, theirs, timing.peer * 1e3, matched.correct,
                           matched.matches, siftMatched.correct, siftMatched.matches);
}
