#pragma once

#include <memory>

#include "libs/imagecore/tic_image.h"

namespace Tessel {

/// Finds the translation between two images of one size by phase correlation. Each image is
/// transformed once, so through a video: `setCurrent`, `correlate`, `swapImages`.
class ImageCorrelator {
public:
    ImageCorrelator();
    ~ImageCorrelator();

    /// Forgets both images and the results.
    void reset();
    /// The outer tenth of each side is not looked at.
    void setReference(const tic_grey_image& image) { setImage(0, image); }
    void setCurrent(const tic_grey_image& image) { setImage(1, image); }
    void swapImages() { std::swap(_dft[0], _dft[1]); }

    /// Shifts of up to half the image are found. All results are 0 when an image is missing, and
    /// when the two differ so much in size that it goes to the assertion hook.
    void correlate();
    /// What lies at p in the reference lies at p + (dx, dy) in the current image.
    void getShift(float& dx, float& dy) const;
    /// The heights of the correlation's peak and of its strongest rival, which is 0 below a tenth
    /// of the peak. They grow with the image; their ratio says how distinct the shift is.
    void getPeaks(float& best, float& second) const;

private:
    class Transforms;

    struct Result {
        float dx = 0;
        float dy = 0;
        float peak = 0;
        float secondPeak = 0;
    };

    void setImage(int slot, const tic_grey_image& image);
    void findPeaks();

    int _imageWidth = 0;
    int _imageHeight = 0;
    std::unique_ptr<Transforms> _transforms;  ///< Planned for the padded size.
    tic_float_image _work;
    tic_float_image _surface;
    tic_float_image _dft[2];  ///< The whitened spectra of the reference and the current image.
    Result _result;
};

}  // namespace Tessel
