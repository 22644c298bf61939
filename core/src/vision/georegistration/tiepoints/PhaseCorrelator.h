#pragma once

#include <complex>
#include <vector>

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

namespace quarnel::vision::tiepoints {

struct Correlation {
    double peak = 0;        ///< At most the number of frequencies that are kept.
    double secondPeak = 0;  ///< Outside the 11 x 11 pixels around the first.
    tnl_vector_2 shift = tnl_vector_2::Zero();  ///< Takes the warped frame onto the reference.
};

/// Correlates images by the phases of their spectra alone, which makes it blind to their brightness
/// and contrast. No transform is scaled. Throws when memory runs out.
class PhaseCorrelator {
public:
    /// Whether whitening drops the high frequencies, where there is little but noise.
    void setLowPass(bool enabled) { _lowPass = enabled; }

    void setReference(const tic_grey_image& reference);

    Correlation correlate(const tic_grey_image& frame, const tnl_matrix_3x3& frameToReference);

    /// The image with all its frequencies equally strong.
    tic_float_image whitenImage(const tic_float_image& image);

private:
    /// Row by row, of the image's size. Only the columns up to the middle one count.
    using Spectrum = std::vector<std::complex<float>>;

    void whitenSpectrum(Spectrum& spectrum, int width, int height) const;

    bool _lowPass = false;
    Spectrum _referenceSpectrum;
    Spectrum _spectrum;
    tic_grey_image _warped;
    tic_float_image _surface;
};

}  // namespace quarnel::vision::tiepoints
