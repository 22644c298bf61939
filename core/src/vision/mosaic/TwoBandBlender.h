#pragma once

#include <cstdint>
#include <type_traits>

#include "libs/imagecore/tic_image.h"
#include "libs/imagecore/warp/Warp.h"

// Blending in two frequency bands. The low band is averaged over all images, which hides their
// differences in exposure; the detail comes from one image alone, so that it does not ghost.
//
// `Image` is `tic_grey_image`, `tic_colour_image` or `tic_ushort_image`.
namespace quarnel::vision::mosaic {

template <class Image>
struct Bands {
    /// What `high` holds where the image has no detail.
    static constexpr int kNoDetail = 1 << (8 * sizeof(typename Image::value_type) - 1);

    Image low;
    /// The image less `low` plus `kNoDetail`, saturated.
    Image high;
};

/// The low band is the last level of a Gaussian pyramid of `levels`, expanded again. With fewer
/// than two it is a copy of the image. The pixels of `spare` are reused if they are of the right
/// size; those of its high band may be the image's own.
template <class Image>
Bands<Image> splitBands(const Image& image, int levels, Bands<Image> spare = {});

/// Takes from an image the detail that is lost when it is drawn so many times smaller, and would
/// show as false patterns there. The pixels of `spare` are reused if they are of the right size.
template <class Image>
void smoothForReduction(Image& image, double reduction, Image spare = {});

/// Weights that fall as a parabola along each axis, from `least + range` at (width / 2, height / 2)
/// to `least` in the first row and column.
tic_grey_image makeCentreWeights(int width, int height, int least, int range);

/// Blends warped images into one tile.
template <class Image>
class TwoBandBlender {
public:
    /// Shares the pixels of `tile`. Those that no image reaches keep their values.
    explicit TwoBandBlender(const Image& tile);

    /// Adds `sourceBox` of an image, as far as it lands in `tileBox`; both are clipped. `weights`
    /// has the image's size, and 0 leaves a pixel out. At equal weights the detail of the earlier
    /// image stays. Threads may add at once to boxes that do not overlap.
    imagecore::WarpResult add(const Bands<Image>& bands, const tic_grey_image& weights,
                              const tic_rectangle<int>& sourceBox,
                              const tic_rectangle<int>& tileBox,
                              const imagecore::Projection& sourceToTile,
                              imagecore::Interpolation weightInterpolation);

    /// Makes each pixel of `box` that was reached the mean low band plus the detail less `offset`,
    /// truncated and saturated. Call it once for each pixel, after the last `add`.
    void compose(const tic_rectangle<int>& box, int offset = Bands<Image>::kNoDetail);

    /// The highest weight that each pixel has seen: 0 where no image reached it.
    const tic_grey_image& getBestWeights() const { return _bestWeights; }

private:
    using Sample = typename Image::value_type;
    static constexpr int kChannels = std::is_same_v<Image, tic_colour_image> ? 3 : 1;

    /// True if some pixel of the block outweighs all before it.
    bool accumulate(const Image& low, const tic_grey_image& weights, const tic_rectangle<int>& box);
    void selectDetail(const Image& high, const tic_grey_image& weights,
                      const tic_rectangle<int>& box);

    Image _tile;  ///< Holds the detail until `compose`.
    tic_grey_image _bestWeights;
    tic_float_image _weightSums;
    tic_image<float, kChannels> _lowSums;
};

}  // namespace quarnel::vision::mosaic
