/*
 * Finds the motion that lays a template over an image, on one level or from coarse to fine. For
 * one level, the template's gradients and inverse normal matrix are prepared once and kept until
 * the template, mask or model changes. Each iteration then warps the image onto the template,
 * turns the difference into a parameter step and composes that step with the current map. The
 * multiscale part runs a new aligner on each level and carries the transform along in level 0
 * pixels.
 */
#include "libs/imagecore/registration/tic_image_aligner.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>
#include <limits>

#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/ops/tic_crop.h"
#include "libs/imagecore/pyramid/tic_level_conversions.h"
#include "libs/imagecore/warp/tic_warp.h"

namespace {

using pixel_array = Eigen::Array<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
using pixel_map = Eigen::Map<pixel_array, 0, Eigen::OuterStride<>>;

/// A Sobel response is this many times the derivative.
constexpr double kSobelGain = 8;

// The map points at the pixels, not at the image object, so it outlives this parameter as long as
// another image shares them. It is writable even for a const image.
pixel_map values(tic_float_image image) {
    return {image.row(0), image.height(), image.width(), Eigen::OuterStride<>(image.y_step())};
}

/// Each row is summed in single precision and the rows in double.
double dot(const tic_float_image& a, const tic_float_image& b) {
    const pixel_map left = values(a), right = values(b);
    double sum = 0;
    for (int y = 0; y < a.height(); ++y) sum += (left.row(y) * right.row(y)).sum();
    return sum;
}

tnl_matrix_3x3 translation(double x, double y) {
    return tnl_matrix_3x3{{1, 0, x}, {0, 1, y}, {0, 0, 1}};
}

bool is_smaller(const tic_rectangle<int>& a, const tic_rectangle<int>& b) {
    return tic_rectangle_to_double(a).width() < tic_rectangle_to_double(b).width() &&
           tic_rectangle_to_double(a).height() < tic_rectangle_to_double(b).height();
}

/// How the template changes with each parameter, about its centre.
std::vector<tic_float_image> compute_steepest_descent(const tic_float_image& pixels, int model) {
    // Yields 2 images for a translation, 3 for a rigid motion, 4 for a similarity and 6 for an
    // affine one. Their order is that of the parameters which increment() passes to set_params(),
    // so the two must change together.
    const int width = pixels.width(), height = pixels.height();
    std::vector<tic_float_image> images(2);
    pixels.sobel(images[0], images[1]);
    for (tic_float_image& image : images) tic_clear_border(image, 1, 1, width - 3, height - 3);

    const pixel_map Ix = values(images[0]), Iy = values(images[1]);
    const pixel_array X = pixel_array::NullaryExpr(
        height, width, [&](Eigen::Index, Eigen::Index x) { return x - width * 0.5F; });
    const pixel_array Y = pixel_array::NullaryExpr(
        height, width, [&](Eigen::Index y, Eigen::Index) { return y - height * 0.5F; });
    const auto add = [&](const auto& expression) {
        values(images.emplace_back(width, height)) = expression;
    };
    if (model == tic_motion_rigid || model == tic_motion_similarity) add(Ix * Y - Iy * X);
    if (model == tic_motion_similarity) add(Ix * X + Iy * Y);
    if (model == tic_motion_affine) {
        add(Ix * X);
        add(Ix * Y);
        add(Iy * X);
        add(Iy * Y);
    }
    return images;
}

tnl_matrix compute_normal_matrix(const std::vector<tic_float_image>& images,
                                 const tic_float_image& weights) {
    const int n = static_cast<int>(images.size());
    tnl_matrix normal(n, n);
    for (int k = 0; k < n; ++k) {
        // Weighting happens in place, hence the clone: without it the weights would be multiplied
        // into the steepest-descent images themselves.
        const tic_float_image weighted = weights.empty() ? images[k] : images[k].clone();
        if (!weights.empty()) values(weighted) *= values(weights);
        for (int l = k; l < n; ++l) normal(k, l) = normal(l, k) = dot(weighted, images[l]);
    }
    // Each product holds two Sobel responses, so the gain enters squared, 64 in all;
    // compute_gradient() has one response in each product and divides by 8.
    return normal / (kSobelGain * kSobelGain);
}

/// False when the matrix is singular as far as sums of floats can tell.
bool invert(const tnl_matrix& normal, tnl_matrix& inverse) {
    constexpr double kRoundingNoise = 1e-6;
    // With a unit diagonal, the rank does not depend on the parameters' units.
    const tnl_vector scale = normal.diagonal().cwiseSqrt().cwiseInverse();
    // A parameter without any texture has a zero on the diagonal, whose scale is infinite; the
    // product is then not finite and the matrix is refused below.
    const tnl_matrix balanced = scale.asDiagonal() * normal * scale.asDiagonal();
    if (!balanced.allFinite()) return false;
    Eigen::FullPivLU<tnl_matrix> lu(balanced);
    if (!lu.setThreshold(kRoundingNoise).isInvertible()) return false;
    // Undoes the balancing: if B = D * N * D, then the inverse of N is D * B^-1 * D.
    inverse = scale.asDiagonal() * lu.inverse() * scale.asDiagonal();
    return true;
}

tnl_matrix_3x3 increment(int kind, const tnl_vector& step) {
    const auto motion = tic_motion_model::create(kind);
    motion->set_params({step.begin(), step.end()});
    return motion->to_matrix();
}

}  // namespace

bool tic_image_aligner::rectangles_fit() const {
    return is_smaller(template_rect, image_rect) &&
           (mask.empty() ||
            (mask.bounds().contains(mask_rect) && mask_rect.width() == template_rect.width() &&
             mask_rect.height() == template_rect.height()));
}

bool tic_image_aligner::prepare(const tic_rectangle<int>& area) {
    // Steepest-descent images double as the mark that everything here is ready. A new image to
    // align with does not clear them, as nothing here depends on it.
    if (!steepest_descent.empty()) return true;
    weights.release();
    if (!mask.empty()) {
        // Shifts the mask by as much as the template was clipped: with a template from x = -4, an
        // area from 0 and a mask from 10, the view starts at 14.
        weights = tic_to_float(mask.view(mask_rect.x0 + area.x0 - template_rect.x0,
                                         mask_rect.y0 + area.y0 - template_rect.y0, area.width(),
                                         area.height()));
    }
    auto images = compute_steepest_descent(template_image.view(area), model);
    if (!invert(compute_normal_matrix(images, weights), inverse_normal_matrix)) return false;
    // Stored only after the inversion has succeeded, so that a failure is not taken for a finished
    // preparation by the next call.
    steepest_descent = std::move(images);
    return true;
}

/// Gives the pixels that the image does not show neither an error nor a weight, and returns how
/// many it does show.
std::int64_t tic_image_aligner::compare(const tic_rectangle<int>& area,
                                        const tnl_matrix_3x3& image_to_template,
                                        tic_float_image& error, tic_float_image& shown) const {
    const auto motion = tic_motion_model::create(model);
    motion->set_from_matrix(image_to_template);
    const auto warp = model == tic_motion_translation ? tic_warp_translation_32f_C1
                      : model == tic_motion_rigid     ? tic_warp_rotation_32f_C1
                                                      : tic_warp_affine_32f_C1;
    // Pixels that the warp does not write stay NaN, which is how they are told from shown ones
    // below.
    error.fill(std::numeric_limits<double>::quiet_NaN());
    try {
        warp(image, tic_rectangle<int>::intersect(image_rect, image.bounds()), error,
             error.bounds(), *motion, tic_linear);
    } catch (const tic_ipp_exception&) {
        // A failed warp counts as showing nothing, which makes align() return false.
        return 0;
    }
    const pixel_map errors = values(error);
    const std::int64_t count = errors.isFinite().count();
    // Must come before the next statement, which overwrites the NaNs in the same pixels with
    // zeros.
    values(shown) = errors.isFinite().cast<float>();
    values(error) = errors.isFinite().select(errors - values(template_image.view(area)), 0.0F);
    if (!weights.empty()) {
        values(error) *= values(weights);
        values(shown) *= values(weights);
    }
    return count;
}

tnl_vector tic_image_aligner::compute_gradient(const tic_float_image& error) const {
    tnl_vector gradient(steepest_descent.size());
    for (int k = 0; k < gradient.size(); ++k) {
        gradient[k] = dot(steepest_descent[k], error) / kSobelGain;
    }
    return gradient;
}

bool tic_image_aligner::align(tnl_matrix_3x3& transform) {
    constexpr double kSmallestStep = 1e-6;
    const auto area = tic_rectangle<int>::shared_area(template_rect, template_image.bounds());
    if (model < tic_motion_translation || model > tic_motion_affine || !area.valid ||
        !rectangles_fit() || !prepare(area)) {
        return false;
    }

    // Parameters act about the template's centre, where they depend on each other least.
    const tnl_matrix_3x3 centre = translation(area.width() * 0.5, area.height() * 0.5);
    // Offsets from the centre become template pixels: for an area from x = 20 that is 40 wide,
    // offset 0 is 40.
    const tnl_matrix_3x3 centred_to_template = translation(area.x0, area.y0) * centre;
    tnl_matrix_3x3 centred_to_image = transform * centred_to_template;
    tic_float_image error(area.width(), area.height()), shown(area.width(), area.height());
    for (int iteration = 0; iteration < std::max(max_iterations, 1); ++iteration) {
        const std::int64_t count = compare(area, centre * centred_to_image.inverse(), error, shown);
        if (count == 0) return false;
        tnl_matrix inverse = inverse_normal_matrix;
        const bool is_cut = count < static_cast<std::int64_t>(error.size());
        // Hidden pixels add nothing to the gradient, so they must leave the matrix too. With half
        // of an evenly textured template hidden, the full matrix would make the step half as long.
        if (is_cut && !invert(compute_normal_matrix(steepest_descent, shown), inverse))
            return false;
        // The minus sign stands in for inverting the increment, which is the same to first order.
        // If the image shows the template one pixel further right, the error is about -Ix, the
        // gradient negative and the step +1.
        const tnl_vector step = -(inverse * compute_gradient(error));
        if (!step.allFinite()) return false;
        error_rms = std::sqrt(dot(error, error) / static_cast<double>(count)) * 255;
        centred_to_image *= increment(model, step);
        if (step.norm() <= kSmallestStep) break;
    }
    // The last column is where the template's centre lands. It is tested before `transform` is
    // written, so a failure leaves the caller's map alone.
    const tnl_vector_2 middle = centred_to_image.col(2).hnormalized();
    if (!tic_rectangle_to_double(image_rect).contains(middle.x(), middle.y())) return false;
    transform = centred_to_image * centred_to_template.inverse();
    return true;
}

bool tic_multiscale_image_aligner::align_level(int level) {
    const auto has_level = [&](const auto& pyramid) {
        return level >= 0 && level < pyramid.n_levels();
    };
    // Widening can make a small template as large as the image's rectangle, and the level then
    // fails: on level 3 both 10 to 20 and 8 to 22 become 1 to 3.
    const auto on_level = [&](const tic_rectangle<int>& rect) {
        return tic_dyadic_pyramid_covering_rect(tic_rectangle_to_double(rect), level);
    };
    const bool is_masked = !mask_pyramid.is_empty();
    if (!has_level(template_pyramid) || !has_level(image_pyramid) ||
        (is_masked && !has_level(mask_pyramid))) {
        return false;
    }

    tic_image_aligner aligner;
    aligner.set_template(template_pyramid[level], on_level(template_rect));
    aligner.set_image(image_pyramid[level], on_level(image_rect));
    if (is_masked) aligner.set_mask(mask_pyramid[level], on_level(mask_rect));
    aligner.set_model(model);
    aligner.set_max_iterations(max_iterations);

    // A shift of 8 pixels on level 0 is 1 pixel on level 3, so coarse levels leave only small
    // corrections to the finer ones.
    tnl_matrix_3x3 scaled = tic_dyadic_pyramid_convert_homography(0, transform, level);
    if (!aligner.align(scaled)) return false;
    transform = tic_dyadic_pyramid_convert_homography(level, scaled, 0);
    // A run that fails leaves the value from before.
    if (level == stop_level) error_rms = aligner.get_error_rms();
    return true;
}

bool tic_multiscale_image_aligner::run() {
    // With no levels in the image pyramid this gives -1, which the next check refuses for a stop
    // level of 0 or more.
    const int first = start_level == -1 ? image_pyramid.n_levels() - 1 : start_level;
    if (!is_smaller(template_rect, image_rect) || first < stop_level) return false;
    for (int level = first; level >= stop_level; --level) {
        if (!align_level(level)) return false;
    }
    return true;
}
