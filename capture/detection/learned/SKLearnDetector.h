#pragma once

#include <cstdint>
#include <iosfwd>
#include <vector>

#include "capture/detection/learned/BlobCandidate.h"
#include "capture/detection/learned/OpenCv.h"
#include "capture/detection/learned/RandomForest.h"

namespace Blob {

/// Finds marker candidates by showing a random forest the contrasting 11 x 11 windows of ever
/// smaller copies of an image. Threads may detect side by side while nothing is changed.
class VSKLearnDetector {
public:
    /// Reads both forests, or neither: a text that `RandomForest::Read` refuses, or that is not for
    /// 241 features, is reported on the standard error stream and gives false. Throws as that does.
    bool Load(std::istream& blackForest, std::istream& whiteForest);

    /// A step below 1 or a scale factor of 1 or less is reported to the assertion handler, and the
    /// former value stays.
    void SetParameters(double nmsDistanceRatio, double nmsSizeRatio, double i_ScaleFactor,
                       std::int32_t i_ImSampleStep);

    /// Replaces `out` by the black candidates and then the white ones, each by descending score;
    /// none before a successful `Load`. `parallel` does not change the result.
    void Detect(const cv::Mat& image, std::vector<BlobCandidate>& out, bool parallel) const;

    bool m_DetectBlack = true;
    bool m_DetectWhite = true;

    /// The probability that a window must exceed.
    double m_BlackThreshold = 0.5;
    double m_WhiteThreshold = 0.5;

    /// Limits of a window's side, in input pixels: about four times a marker's radius.
    std::int32_t m_BlackMinWindow = 16;
    std::int32_t m_BlackMaxWindow = 60;
    std::int32_t m_WhiteMinWindow = 16;
    std::int32_t m_WhiteMaxWindow = 60;

private:
    void ScanScales(const cv::Mat& image, bool isBlack, bool parallel,
                    std::vector<BlobCandidate>& out) const;

    double m_ScaleFactor = 1.5;
    double m_NmsDistanceRatio = 0.35;
    double m_NmsSizeRatio = 0.5;
    std::int32_t m_ImageSampleStep = 1;
    RandomForest m_BlackForest;
    RandomForest m_WhiteForest;
};

/// Keeps the best-scoring box of each blob: the black ones first, each by descending score. The
/// ratios are shares of the larger box's side.
void SuppressDuplicateCandidates(std::vector<BlobCandidate>& candidates, double distanceRatio,
                                 double sizeRatio);

}  // namespace Blob
