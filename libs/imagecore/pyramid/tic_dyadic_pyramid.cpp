/*
 * Fills a pyramid by preparing its finest level and then reducing each level from the one before.
 * The 16-bit variant goes through a float pyramid and converts the finished levels back.
 */
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/pyramid/tic_decimate.h"

template <class Image>
void tic_build_dyadic_pyramid(const Image& image, int n_levels, int finest_level,
                              tic_dyadic_pyramid<Image>& pyr) {
    QUARNEL_CHECK_AS(pyr.is_empty() || n_levels - finest_level == pyr.n_levels(),
                     "pyr.is_empty() || (n_levels-finest_level) == pyr.n_levels()");
    // Starting from the old level 0 offers its pixels to `tic_decimate` for reuse. With `n_levels`
    // 5 and `finest_level` 2, the pyramid gets 3 levels, and its level 0 is the image's level 2.
    Image base = finest_level == 0 ? image : pyr.is_empty() ? Image() : pyr[0];
    if (finest_level > 0) tic_decimate(image, finest_level, base);
    pyr.reset(base.width(), base.height(),
              pyr.is_empty() ? n_levels - finest_level : pyr.n_levels());
    if (pyr.is_empty()) return;

    if (finest_level > 0) {
        pyr[0] = base;
    } else {
        // Copied, since sharing would tie the pyramid to the caller's pixels.
        base.copy_to(pyr[0]);
    }
    // Must run upwards, as each level is the next one's source. `reset` rounds sizes up just as
    // `tic_reduce` demands.
    for (int i = 1; i < pyr.n_levels(); ++i) tic_reduce(pyr[i - 1], pyr[i]);
}

template void tic_build_dyadic_pyramid(const tic_grey_image&, int, int, tic_grey_pyramid&);
template void tic_build_dyadic_pyramid(const tic_colour_image&, int, int,
                                       tic_dyadic_pyramid<tic_colour_image>&);
template void tic_build_dyadic_pyramid(const tic_float_image&, int, int, tic_float_pyramid&);

tic_dyadic_pyramid<tic_ushort_image> tic_make_dyadic_pyramid_16u(const tic_ushort_image& image,
                                                                 int n_levels, int finest_level) {
    const tic_float_pyramid exact =
        tic_make_dyadic_pyramid(tic_ushort_to_float(image), n_levels, finest_level);
    std::vector<tic_ushort_image> levels;
    for (int i = 0; i < exact.n_levels(); ++i) levels.push_back(tic_float_to_ushort(exact[i]));
    return tic_dyadic_pyramid(std::move(levels));
}
