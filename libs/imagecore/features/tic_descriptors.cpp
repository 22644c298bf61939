/*
 * Describes keypoints by projecting their gradient histograms onto trained directions and storing
 * each component as a byte. `tic_describe_keypoints` gathers the usable keypoints of one level,
 * and `describe` then handles them as a batch, so that a single matrix product covers all their
 * orientations.
 */
#include "libs/imagecore/features/tic_descriptors.h"

#include <algorithm>

#include "libs/imagecore/features/LogPolarHistogram.h"
#include "libs/numerics/tnl_matrix.h"

using tic_detail::LogPolarHistogram;

namespace {

constexpr int kLength = LogPolarHistogram::kLength;
using float_matrix = tnl_matrix_fixed<Eigen::Dynamic, Eigen::Dynamic, float>;

/// The mean histogram, and then the principal directions. descriptor_table.py trains them.
constexpr float kTable[(1 + tic_descriptor_length) * kLength] = {
#include "libs/imagecore/features/descriptor_table.inc"
};

std::uint8_t quantise(float component) {
    // Component 0 becomes 127 and 0.1 becomes 153, while values beyond about half a unit either
    // way saturate. The clamp must precede the cast, which is undefined for floats outside the
    // range of a byte.
    return static_cast<std::uint8_t>(std::clamp(component * 256 + 127.5F, 0.0F, 255.0F));
}

/// Fills in the descriptors of features of one level.
void describe(LogPolarHistogram& histogram, const tic_grey_image& image,
              std::span<tic_feature> features) {
    int count = 0;
    for (const tic_feature& feature : features) count += feature.n_orientations;

    float_matrix histograms(count, kLength);
    std::vector<tic_descriptor*> descriptors;
    for (tic_feature& feature : features) {
        for (int k = 0; k < feature.n_orientations; ++k) {
            // Row i of the matrix belongs to `descriptors[i]`. The histogram is written straight
            // into the row, which relies on the elements of a row being adjacent in memory.
            const std::span<float, kLength> row(&histograms(std::ssize(descriptors), 0), kLength);
            histogram.compute(image, feature.level_x, feature.level_y, feature.orientations[k],
                              row);
            descriptors.push_back(&feature.descriptors[k]);
        }
    }

    const auto table = float_matrix::Map(kTable, 1 + tic_descriptor_length, kLength);
    histograms.rowwise() -= table.row(0);
    const float_matrix components =
        histograms * table.bottomRows(tic_descriptor_length).transpose();
    for (int i = 0; i < count; ++i) {
        std::ranges::transform(std::span(&components(i, 0), tic_descriptor_length),
                               descriptors[i]->begin(), quantise);
    }
}

}  // namespace

void tic_describe_keypoints(const tic_grey_pyramid& pyramid,
                            const std::vector<tic_keypoint>& keypoints,
                            std::vector<tic_feature>& features) {
    LogPolarHistogram histogram;
    for (int level = 0; level < pyramid.n_levels(); ++level) {
        const std::size_t first = features.size();
        for (tic_keypoint keypoint : keypoints) {
            if (keypoint.level != level ||
                !LogPolarHistogram::fits(pyramid[level], keypoint.level_x, keypoint.level_y)) {
                continue;
            }
            // Works on a copy, so the caller's keypoint keeps its count. The limit protects the
            // fixed arrays that `describe` indexes. A count of 0 still yields a feature, without
            // descriptors.
            keypoint.n_orientations = std::clamp(keypoint.n_orientations, 0, tic_max_orientations);
            features.push_back({keypoint});
        }
        // Taken after the last `push_back` of the level, since growing the vector would invalidate
        // the span. Starting at `first` leaves earlier features untouched.
        describe(histogram, pyramid[level], std::span(features).subspan(first));
    }
}
