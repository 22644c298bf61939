#pragma once

#include <vector>

#include "libs/imagecore/features/tic_keypoint.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"

/// What a search for corners asks for.
struct tic_corner_settings {
    void set_threshold(float value) { threshold = value; }
    /// Of the count and the density, the one set last is in force.
    void set_max_count(int value) {
        max_count = value;
        density = 0;
    }
    void set_density(float value) {
        density = value;
        max_count = 0;
    }
    void set_subpixel(bool value) { subpixel = value; }
    void set_bucketed(bool value) { bucketed = value; }

    float threshold = 2.5F;  ///< The least response.
    int max_count = 0;
    float density = 0.001F;  ///< Corners per pixel.
    bool subpixel = false;
    /// Spreads the corners over the image, which may give more than were asked for. Otherwise the
    /// strongest are taken.
    bool bucketed = true;
};

/// Finds the corners of Shi and Tomasi: maxima of the smaller eigenvalue of the gradients'
/// covariance.
class tic_corner_detector : public tic_corner_settings {
public:
    /// Replaces `keypoints`, whose level position is the pixel before refinement. None lies within
    /// four pixels of the border.
    void detect(const tic_grey_image& image, std::vector<tic_keypoint>& keypoints);

    /// Shares the pixels that the next detection overwrites.
    tic_float_image response_image() const { return m_response; }

private:
    void compute_response(const tic_grey_image& image);

    tic_float_image m_response;
};

/// The count or density holds for the first level. Each further one is asked for sqrt(2) times as
/// many corners per pixel.
struct tic_multiscale_corner_params : tic_corner_settings {
    tic_multiscale_corner_params() { subpixel = true; }

    void set_levels(int first, int last) {
        first_level = first;
        last_level = last;
    }

    int first_level = 0;
    int last_level = 0;  ///< 0 stands for the coarsest.
};

/// Replaces `keypoints` by the corners of those chosen levels that the pyramid has.
void tic_detect_multiscale_corners(const tic_multiscale_corner_params& params,
                                   const tic_grey_pyramid& pyramid,
                                   std::vector<tic_keypoint>& keypoints);
