/*
 * Refines a blob's position by fitting ellipses to the pixels around it. `RelocaliseBlob` wraps
 * the image for OpenCV, has the regions from `RegionsAround` fitted, and takes the first ellipse
 * that agrees with the blob in place and size. If none does, the blob keeps its old values.
 */
#include "capture/tracking/matching/Relocalisation.h"

#include <opencv2/core/mat.hpp>

#include "capture/detection/learned/EllipseFitter.h"
#include "capture/tracking/matching/CandidateAcceptance.h"
#include "capture/tracking/patch/Pixels.h"

namespace Fenra {
namespace {

constexpr double kRelocalisationTolerance = 2.0;
constexpr int kRegionMargin = 20;

/// The square around the blob, once for each colour that it may have.
std::vector<Blob::BlobCandidate> RegionsAround(const VBlob_V3& blob) {
    const int side = ToPixel(2 * std::max(blob.width, blob.height) + 0.5f);
    std::vector<Blob::BlobCandidate> regions;
    // A blob of unspecified colour yields two regions, white first; a white or black one yields
    // only its own.
    for (const EDetectionColor colour : {EDetectionColorWhite, EDetectionColorBlack}) {
        if (blob.DetectionColor != EDetectionColorUnspecified && blob.DetectionColor != colour) {
            continue;
        }
        regions.push_back({ToPixel(blob.x - blob.width + 0.5f),
                           ToPixel(blob.y - blob.height + 0.5f), side, side,
                           colour == EDetectionColorBlack});
    }
    return regions;
}

// Works on a copy, so fields that an ellipse does not supply keep the blob's values.
VBlob_V3 WithEllipse(VBlob_V3 blob, const Blob::FittedEllipse& ellipse) {
    blob.x = ellipse.x;
    blob.y = ellipse.y;
    blob.width = ellipse.width;
    blob.height = ellipse.height;
    blob.angle = ellipse.angle;
    blob.DetectionColor = ellipse.isBlack ? EDetectionColorBlack : EDetectionColorWhite;
    blob.LocalizationStatus = ELocalizationStatusDetected;
    return blob;
}

// Each axis is tested by itself and the limit is exclusive: an offset of (1.9, 1.9) passes. The
// angle is not compared.
bool AreClose(const VBlob_V3& a, const VBlob_V3& b) {
    const auto close = [](double p, double q) {
        return std::abs(p - q) < kRelocalisationTolerance;
    };
    return close(a.x, b.x) && close(a.y, b.y) && close(a.width, b.width) &&
           close(a.height, b.height);
}

}  // namespace

bool RelocaliseBlob(const ByteImage& i_Image, float i_MaxSizeDifference, VBlob_V3& io_Blob) {
    if (i_Image.empty()) return false;
    // `cv::Mat` expects adjacent pixels and a row step no shorter than a row; other layouts are
    // cloned first.
    const bool hasPlainRows = i_Image.x_step() == 1 && i_Image.y_step() >= i_Image.width();
    ByteImage pixels = hasPlainRows ? i_Image : i_Image.clone();
    // The matrix does not own its pixels, so `pixels` must outlive it.
    const cv::Mat matrix(pixels.height(), pixels.width(), CV_8UC1, pixels.row(0), pixels.y_step());

    std::vector<Blob::FittedEllipse> ellipses;
    Blob::FitEllipses(matrix, RegionsAround(io_Blob), ellipses, kRegionMargin, /*parallel=*/false,
                      /*keepFailed=*/false);
    for (const Blob::FittedEllipse& ellipse : ellipses) {
        const VBlob_V3 fitted = WithEllipse(io_Blob, ellipse);
        // Two pixels mean much for a small blob, hence the relative test. Going from 4 by 4 to 5.5
        // by 5.5 is close, but measures 0.13 and fails a threshold of 0.1.
        if (AreClose(fitted, io_Blob) &&
            AreBlobSizesCompatible(fitted, io_Blob, i_MaxSizeDifference)) {
            io_Blob = fitted;
            return true;
        }
    }
    return false;
}

}  // namespace Fenra
