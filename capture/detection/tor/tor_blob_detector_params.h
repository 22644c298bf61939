#pragma once

#include <cstdint>

/// The settings of `tor_blob_detector`. Radii are pixels of the input; thresholds are grey levels.
struct tor_blob_detector_params {
    float min_radius = 2.0f;
    float max_radius = 16.0f;

    /// Stage I: by how much, and from what share of a window's border, its centre must differ.
    std::int32_t s1_grey_thresh = 30;
    std::uint32_t s1_pass_percentage = 80;

    /// Stage II: what contrast must hold across what share of a blob's edge.
    std::int32_t s2_grey_thresh = 30;
    std::uint32_t s2_pass_percentage = 98;

    bool verbose = false;  ///< Console output; given to the constructor, also timing files.
    bool find_black_blobs = true;
    bool find_white_blobs = false;
    bool ellipse_fitter = false;     ///< Stage II tries the elongated shapes too.
    bool skip_circle_model = false;  ///< Stage II tries only those.

    /// Stage III: checks each blob's edge again, along its measured ellipse.
    bool remove_false_positives = false;
    std::int32_t s3_grey_thresh = 30;
    std::uint32_t s3_pass_percentage = 95;

    bool suppress_nonmaxima = true;
    bool best_thresh = false;       ///< Stage III also measures the weakest edge contrast.
    bool lowpass_filter = false;    ///< Smooths the input first.
    bool disable_cull = false;      ///< Keeps a blob whose final centroid test fails.
    bool disable_optimize = false;  ///< Leaves that test out.

    bool operator==(const tor_blob_detector_params&) const = default;
};
