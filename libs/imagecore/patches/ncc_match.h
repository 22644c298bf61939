#pragma once

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

// Zero-mean normalised cross-correlation of a patch with every placement inside an image.
//
// scores(y, x), in [-1, 1], belongs to the placement whose top-left corner is (x, y). A constant
// patch or window scores 0. The result is false, and the scores are left alone, when the patch is
// empty or does not fit, a pixel is not finite, or the method is unknown.

enum ncc_method : int {
    ncc_production = 0,  ///< Vectorised, in single precision.
    ncc_reference = 1,   ///< The plain formula, in double precision.
};

bool ncc_match(const tic_image<float>& patch, const tic_image<float>& image, tnl_matrix& scores,
               int method = ncc_production);

/// For an image of any other pixel type.
template <class Pixel>
bool ncc_match(const tic_image<float>& patch, const tic_image<Pixel>& image, tnl_matrix& scores,
               int method = ncc_production) {
    return ncc_match(patch, image.template cast<float>(), scores, method);
}

/// The entries of `patch`, in storage order, as an image `patch.rows()` wide and `patch.cols()`
/// high. In a square patch pixel (x, y) is entry (y, x).
tic_image<float> ncc_patch_image(const tnl_matrix& patch);

template <class Pixel>
bool ncc_match(const tnl_matrix& patch, const tic_image<Pixel>& image, tnl_matrix& scores,
               int method = ncc_production) {
    return ncc_match(ncc_patch_image(patch), image, scores, method);
}

/// The score of `n` pixels from sums over the patch (t) and the window under it (i).
double ncc_score(double n, double sum_ti, double sum_i, double sum_ii, double sum_t, double sum_tt);

/// Compares the two methods on random data and reports on the standard error stream.
bool ttt_ncc_test();
