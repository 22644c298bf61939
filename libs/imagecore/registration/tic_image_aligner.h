#pragma once

#include <vector>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/imagecore/warp/tic_motion_model.h"

/// Refines the map from a template's image to another image by inverse-compositional Gauss-Newton
/// steps on the squared differences. Intensities are 0 ... 1. Images are shared, not copied, and
/// their rectangles are clipped to them. A part of the template that the image does not show does
/// not count.
class tic_image_aligner {
public:
    void set_template(const tic_float_image& pixels, const tic_rectangle<int>& rect) {
        template_image = pixels;
        template_rect = rect;
        steepest_descent.clear();
    }
    void set_image(const tic_float_image& pixels, const tic_rectangle<int>& rect) {
        image = pixels;
        image_rect = rect;
    }
    /// Weights, from 0 to 255 for a full one, in a rectangle as large as the template's.
    void set_mask(const tic_grey_image& pixels, const tic_rectangle<int>& rect) {
        mask = pixels;
        mask_rect = rect;
        steepest_descent.clear();
    }
    /// A `tic_motion_kind` up to the affine one.
    void set_model(int kind) {
        model = kind;
        steepest_descent.clear();
    }
    /// One iteration runs in any case.
    void set_max_iterations(int iterations) { max_iterations = iterations; }

    /// False, leaving `transform` alone, when the template is not smaller than the image's
    /// rectangle, the mask does not fit, the template's texture does not determine the model, or
    /// its middle is driven out of the image's rectangle.
    /// True does not mean convergence: judge by the error.
    bool align(tnl_matrix_3x3& transform);

    /// Before the last step, in 8-bit grey levels.
    double get_error_rms() const { return error_rms; }

private:
    bool rectangles_fit() const;
    bool prepare(const tic_rectangle<int>& area);
    std::int64_t compare(const tic_rectangle<int>& area, const tnl_matrix_3x3& image_to_template,
                         tic_float_image& error, tic_float_image& shown) const;
    tnl_vector compute_gradient(const tic_float_image& error) const;

    tic_float_image template_image;
    tic_float_image image;
    tic_grey_image mask;
    tic_rectangle<int> template_rect;
    tic_rectangle<int> image_rect;
    tic_rectangle<int> mask_rect;
    double error_rms = 0;
    int max_iterations = 10;
    int model = tic_motion_translation;

    // What depends on the template alone. There are no steepest-descent images until it is ready.
    std::vector<tic_float_image> steepest_descent;
    tic_float_image weights;
    tnl_matrix inverse_normal_matrix;
};

/// Aligns level by level, from coarse to fine. Rectangles and the transform belong to level 0.
class tic_multiscale_image_aligner {
public:
    void set_template(const tic_float_pyramid& pyramid, const tic_rectangle<int>& rect) {
        template_pyramid = pyramid;
        template_rect = rect;
    }
    void set_image(const tic_float_pyramid& pyramid, const tic_rectangle<int>& rect) {
        image_pyramid = pyramid;
        image_rect = rect;
    }
    void set_mask(const tic_grey_pyramid& pyramid, const tic_rectangle<int>& rect) {
        mask_pyramid = pyramid;
        mask_rect = rect;
    }
    void set_model(int kind) { model = kind; }
    /// On each level.
    void set_max_iterations(int iterations) { max_iterations = iterations; }
    /// -1, the default, stands for the coarsest.
    void set_start_level(int level) { start_level = level; }
    void set_stop_level(int level) { stop_level = level; }
    /// Where the search starts.
    void set_transform(const tnl_matrix_3x3& start) { transform = start; }

    /// False when a level is missing or fails; the transform is then that of the level before.
    bool run();

    tnl_matrix_3x3 get_transform() const { return transform; }
    /// Of the last level.
    double get_error_rms() const { return error_rms; }

private:
    bool align_level(int level);

    tic_float_pyramid template_pyramid;
    tic_float_pyramid image_pyramid;
    tic_grey_pyramid mask_pyramid;
    tic_rectangle<int> template_rect;
    tic_rectangle<int> image_rect;
    tic_rectangle<int> mask_rect;
    int model = tic_motion_similarity;
    tnl_matrix_3x3 transform = tnl_matrix_3x3::Identity();
    double error_rms = 0;
    int max_iterations = 5;
    int start_level = -1;
    int stop_level = 0;
};
