/*
 * Slides an 11 x 11 window over ever smaller copies of an image and lets one forest for each
 * colour decide which windows show a marker. Detect calls ScanScales for each wanted colour; that
 * shrinks the image, has ScanWindows classify it in stripes and gathers the accepted boxes in
 * input pixels. Duplicates are removed last, once the boxes of all scales lie in one list. Forests
 * and settings must not change meanwhile, as the threads read them without a lock.
 */
#include "capture/detection/learned/SKLearnDetector.h"

#include <algorithm>
#include <iostream>
#include <opencv2/core.hpp>

#include "capture/detection/common/DuplicateGrid.h"
#include "capture/detection/learned/Windows.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

namespace Blob {
namespace {

bool ReadForest(std::istream& stream, const char* colour, RandomForest& forest) {
    if (!forest.Read(stream)) {
        std::cerr << "Could not read the " << colour << " blobs classifier " << std::endl;
        return false;
    }
    if (forest.GetFeatureNumber() != kFeatureCount) {
        std::cerr << "Features number in " << colour << " blobs Forest file ("
                  << forest.GetFeatureNumber() << ") does not match feature number in detector "
                  << kFeatureCount << std::endl;
        return false;
    }
    return true;
}

/// Classifies the windows of one scaled image, a stripe of rows at a time.
struct VRandomForestInvoker {
    static constexpr int kStripeRows = 64;
    static constexpr std::size_t kMarkerClass = 1;

    const RandomForest& forest;
    double threshold;
    bool isBlack;
    int step;
    WindowScale scale;
    cv::Mat scaled;

    // A row y below this count has y + 10 inside the image. 100 rows give 89 starts in 2 stripes,
    // rows 0 to 63 and 64 to 88. ListWindowScales stops at images of 11 rows or fewer, so there is
    // at least one.
    int RowCount() const { return scaled.rows - kWindowSide; }
    std::size_t StripeCount() const { return (RowCount() + kStripeRows - 1) / kStripeRows; }

    void operator()(std::size_t stripe, std::vector<BlobCandidate>& accepted) const {
        std::vector<int> columns;
        std::vector<float> probabilities;
        WindowFeatures features;
        const int firstRow = static_cast<int>(stripe) * kStripeRows;
        for (int y = firstRow; y < std::min(firstRow + kStripeRows, RowCount()); ++y) {
            // Tests the row within the image, not within the stripe, so the sampled grid does not
            // depend on where stripes begin: with a step of 3 the second stripe starts at row 66.
            if (y % step != 0) continue;
            FindContrastingWindows(scaled, y, isBlack, columns);
            for (const int x : columns) {
                if (x % step != 0) continue;
                ExtractWindowFeatures(scaled, x, y, features);
                forest.Apply(features, probabilities);
                // Index 1 exists because RandomForest::Read refuses fewer than two classes. The
                // comparison is strict: a probability of 0.5 fails a threshold of 0.5.
                if (probabilities[kMarkerClass] > threshold) {
                    accepted.push_back({cvRound(x * scale.factor), cvRound(y * scale.factor),
                                        scale.side, scale.side, isBlack,
                                        probabilities[kMarkerClass]});
                }
            }
        }
    }
};

/// The accepted windows in the candidates' own order, which no split among threads can change.
std::vector<BlobCandidate> ScanWindows(const VRandomForestInvoker& invoker, bool parallel) {
    std::vector<std::vector<BlobCandidate>> stripes(invoker.StripeCount());
    // Each stripe writes to a vector of its own, so the threads need no lock.
    quarnel::parallel::forEach(stripes.size(), parallel ? quarnel::parallel::availableThreads() : 1,
                               [&](std::size_t stripe) { invoker(stripe, stripes[stripe]); });

    std::vector<BlobCandidate> accepted;
    for (const auto& stripe : stripes) {
        accepted.insert(accepted.end(), stripe.begin(), stripe.end());
    }
    std::sort(accepted.begin(), accepted.end());
    accepted.erase(std::unique(accepted.begin(), accepted.end()), accepted.end());
    return accepted;
}

// Centre and mean side in whole numbers: a box of side 25 at x = 10 has its centre at 10 + 12 =
// 22. The sums take 64 bits because x plus half a width could overflow an int.
Footprint FootprintOf(const BlobCandidate& box) {
    return {static_cast<float>(std::int64_t{box.x} + box.width / 2),
            static_cast<float>(std::int64_t{box.y} + box.height / 2),
            static_cast<float>((std::int64_t{box.width} + box.height) / 2)};
}

}  // namespace

bool VSKLearnDetector::Load(std::istream& blackForest, std::istream& whiteForest) {
    RandomForest black;
    RandomForest white;
    // Reading into locals leaves the members as they were after a refusal or an exception. If the
    // black forest fails, the white stream is not touched.
    if (!ReadForest(blackForest, "black", black) || !ReadForest(whiteForest, "white", white)) {
        return false;
    }
    m_BlackForest = std::move(black);
    m_WhiteForest = std::move(white);
    return true;
}

void VSKLearnDetector::SetParameters(double nmsDistanceRatio, double nmsSizeRatio,
                                     double i_ScaleFactor, std::int32_t i_ImSampleStep) {
    m_NmsDistanceRatio = nmsDistanceRatio;
    m_NmsSizeRatio = nmsSizeRatio;
    if (VANTRACE_CHECK(i_ScaleFactor > 1)) m_ScaleFactor = i_ScaleFactor;
    if (i_ImSampleStep > 0) {
        m_ImageSampleStep = i_ImSampleStep;
    } else {
        Vantrace::CallAssertFailHandler("i_ImSampleStep>0", __FILE__, __LINE__);
    }
}

void VSKLearnDetector::Detect(const cv::Mat& image, std::vector<BlobCandidate>& out,
                              bool parallel) const {
    PrepareOpenCvFor(image);
    out.clear();
    // Load sets both forests together, so an empty black one means that neither is loaded.
    if (m_BlackForest.IsEmpty()) return;
    if (m_DetectBlack) ScanScales(image, true, parallel, out);
    if (m_DetectWhite) ScanScales(image, false, parallel, out);
    SuppressDuplicateCandidates(out, m_NmsDistanceRatio, m_NmsSizeRatio);
}

void VSKLearnDetector::ScanScales(const cv::Mat& image, bool isBlack, bool parallel,
                                  std::vector<BlobCandidate>& out) const {
    const int minSide = isBlack ? m_BlackMinWindow : m_WhiteMinWindow;
    const int maxSide = isBlack ? m_BlackMaxWindow : m_WhiteMaxWindow;
    // One buffer serves all scales. The first listed scale gives the largest image, so later ones
    // fit without a new allocation, but each overwrites the one before: a scan must end before the
    // next ScaleImage.
    cv::Mat buffer;
    for (const WindowScale& scale : ListWindowScales(image, m_ScaleFactor, minSide, maxSide)) {
        const VRandomForestInvoker invoker{
            .forest = isBlack ? m_BlackForest : m_WhiteForest,
            .threshold = isBlack ? m_BlackThreshold : m_WhiteThreshold,
            .isBlack = isBlack,
            .step = m_ImageSampleStep,
            .scale = scale,
            .scaled = ScaleImage(image, scale, buffer)};
        const std::vector<BlobCandidate> accepted = ScanWindows(invoker, parallel);
        out.insert(out.end(), accepted.begin(), accepted.end());
    }
}

void SuppressDuplicateCandidates(std::vector<BlobCandidate>& candidates, double distanceRatio,
                                 double sizeRatio) {
    SuppressDuplicates(candidates, {distanceRatio, sizeRatio}, &BlobCandidate::score, FootprintOf);
}

}  // namespace Blob
