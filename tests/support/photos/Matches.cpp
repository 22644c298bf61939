/*
 * Turns a photograph into a matrix of described corners and scores two such matrices against a
 * known homography. Each row holds x, y and a descriptor, and this layout is what ties the
 * describing to the matching. The true map of the graffiti pair is read from its XML file.
 */
#include "tests/support/photos/Matches.h"

#include <sstream>

#include "libs/imagecore/features/tic_corner_detector.h"
#include "libs/imagecore/features/tic_descriptors.h"
#include "tests/support/Files.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::test {

MatchCount countMatches(const tnl_matrix& first, const tnl_matrix& second,
                        const tnl_matrix_3x3& truth) {
    const Eigen::Index length = first.cols() - 2;
    MatchCount count;
    for (Eigen::Index i = 0; i < first.rows(); ++i) {
        tnl_vector distances =
            (second.rightCols(length).rowwise() - first.row(i).tail(length)).rowwise().norm();
        Eigen::Index nearest = 0;
        const double least = distances.minCoeff(&nearest);
        // With the nearest out of the way, the same search yields the next nearest. If `second`
        // has a single row, that is infinity and the match passes.
        distances[nearest] = std::numeric_limits<double>::infinity();
        // Distances of 0.7 and 1.0 pass, 0.85 and 1.0 do not. Two equally near rows fail as
        // ambiguous, even at distance zero.
        if (least >= 0.8 * distances.minCoeff()) continue;
        ++count.matches;
        const tnl_vector_2 expected = mapPoint(truth, {first(i, 0), first(i, 1)});
        count.correct +=
            (expected - tnl_vector_2(second(nearest, 0), second(nearest, 1))).norm() <= 3;
    }
    return count;
}

tnl_matrix describePhotograph(const tic_grey_image& image, int firstLevel, float density) {
    const tic_grey_pyramid pyramid = tic_make_dyadic_pyramid(image, 4);
    tic_multiscale_corner_params params;
    params.set_levels(firstLevel, 0);
    params.set_threshold(0.25F);
    params.set_density(density);
    std::vector<tic_keypoint> keypoints;
    std::vector<tic_feature> features;
    // The keypoints go through the steps in this order: found, given orientations, then described.
    tic_detect_multiscale_corners(params, pyramid, keypoints);
    tic_assign_orientations(pyramid, 15, keypoints);
    tic_describe_keypoints(pyramid, keypoints, features);

    std::vector<double> rows;
    for (const tic_feature& feature : features) {
        for (int k = 0; k < feature.n_orientations; ++k) {
            // A corner with two orientations yields two rows at the same place, and one with none
            // yields no row.
            rows.insert(rows.end(), {feature.x, feature.y});
            rows.insert(rows.end(), feature.descriptors[k].begin(), feature.descriptors[k].end());
        }
    }
    constexpr int kColumns = 2 + tic_descriptor_length;
    // The map only views `rows`; returning a matrix copies the values before the vector is gone.
    // They lie row by row, so the matrix type has to store by rows.
    return tnl_matrix::Map(rows.data(), std::ssize(rows) / kColumns, kColumns);
}

tnl_matrix_3x3 graffitiHomography() {
    const std::string text = readText(photographPath("H1to3p.xml"));
    // `sizeof` counts the closing zero, so this skips seven characters: the six of the tag and one
    // after it, which must not belong to the first number.
    std::istringstream numbers(text.substr(text.find("<data>") + sizeof "<data>"));
    tnl_matrix_3x3 map;
    for (int k = 0; k < map.size(); ++k) numbers >> map(k);
    return map;
}

}  // namespace quarnel::test
