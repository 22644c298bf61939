/*
 * Finds the shift between two images from the phases of their spectra. The reference is
 * transformed and whitened once; then correlate() warps a frame to the reference's size, whitens
 * it, multiplies the two spectra and looks for the two highest peaks in the transformed product.
 * setReference() has to come first, because it sizes `_warped` and fills the spectrum that
 * correlate() multiplies by. `_spectrum` and `_surface` are scratch space that later calls
 * overwrite.
 */
#include "core/src/vision/georegistration/tiepoints/PhaseCorrelator.h"

#include <opencv2/core.hpp>

#include "core/src/vision/georegistration/tiepoints/RegistrationState.h"

namespace quarnel::vision::tiepoints {
namespace {

// Weaker frequencies are zeroed, as dividing by so small a magnitude would raise mere noise to
// full strength.
constexpr float kLeastMagnitude = 0.05F;
constexpr int kPeakRadius = 5;

cv::Mat view(const tic_float_image& image) {
    return cv::Mat(image.height(), image.width(), CV_32F, image.address(0, 0), image.stride());
}

void forwardTransform(const tic_float_image& image, std::vector<std::complex<float>>& spectrum) {
    spectrum.resize(image.size());
    // The destination already has the right size and type, so OpenCV writes into the vector rather
    // than allocating.
    cv::dft(view(image), cv::Mat(image.height(), image.width(), CV_32FC2, spectrum.data()),
            cv::DFT_COMPLEX_OUTPUT);
}

/// `image` has its size already.
void inverseTransform(std::vector<std::complex<float>>& spectrum, tic_float_image& image) {
    cv::idft(cv::Mat(image.height(), image.width(), CV_32FC2, spectrum.data()), view(image),
             cv::DFT_REAL_OUTPUT);
}

/// Rolls the surface so that no shift lies at (width / 2, height / 2).
void fftShift(tic_float_image& surface) {
    const int width = surface.width(), height = surface.height();
    for (int y = 0; y < height; ++y) {
        // Rounding up puts element 0 at width / 2 for odd widths too: with width 5 the row
        // restarts at element 3, and 0 lands at 2.
        std::rotate(surface.row(y), surface.row(y) + (width + 1) / 2, surface.row(y) + width);
    }
    std::rotate(surface.row(0), surface.row((height + 1) / 2), surface.row(height));
}

/// The first of the largest values, and 0 if none is positive.
double findPeak(const tic_float_image& surface, cv::Point& position) {
    double peak = 0;
    cv::minMaxLoc(view(surface), nullptr, &peak, nullptr, &position);
    return std::max(peak, 0.0);
}

/// Erases the first peak on the way.
double findSecondPeak(tic_float_image& surface, cv::Point first) {
    const tic_rectangle<int> peak(first.x, first.y, first.x + 1, first.y + 1);
    surface.view(tic_rectangle<int>::intersect(peak.grown(kPeakRadius), surface.bounds())).fill(0);
    return findPeak(surface, first);
}

}  // namespace

void PhaseCorrelator::setReference(const tic_grey_image& reference) {
    _warped.resize(reference.width(), reference.height());
    reference.to_float(_surface);
    forwardTransform(_surface, _referenceSpectrum);
    whitenSpectrum(_referenceSpectrum, reference.width(), reference.height());
}

Correlation PhaseCorrelator::correlate(const tic_grey_image& frame,
                                       const tnl_matrix_3x3& frameToReference) {
    const int width = _warped.width(), height = _warped.height();
    warpOnto(_warped, _warped.bounds(), 0, frame, frameToReference,
             imagecore::Interpolation::Linear);
    _warped.to_float(_surface);
    forwardTransform(_surface, _spectrum);
    whitenSpectrum(_spectrum, width, height);

    const cv::Mat product(height, width, CV_32FC2, _spectrum.data());
    const cv::Mat reference(height, width, CV_32FC2, _referenceSpectrum.data());
    const cv::Range half(0, width / 2 + 1);
    // Conjugating the frame rather than the reference makes the shift point from the frame to the
    // reference.
    cv::mulSpectrums(reference.colRange(half), product.colRange(half), product.colRange(half), 0,
                     /*conjB*/ true);
    inverseTransform(_spectrum, _surface);
    fftShift(_surface);

    cv::Point position;
    const double peak = findPeak(_surface, position);
    // Braces evaluate from left to right. The second search erases the first peak from `_surface`
    // but gets `position` by value, so the shift is still the first peak's: column width / 2 + 3
    // means 3 pixels.
    return {peak, findSecondPeak(_surface, position),
            tnl_vector_2(position.x - width / 2, position.y - height / 2)};
}

tic_float_image PhaseCorrelator::whitenImage(const tic_float_image& image) {
    // Overwrites `_spectrum` only, so the reference set for correlate() survives.
    forwardTransform(image, _spectrum);
    whitenSpectrum(_spectrum, image.width(), image.height());
    tic_float_image whitened(image.width(), image.height());
    inverseTransform(_spectrum, whitened);
    return whitened;
}

void PhaseCorrelator::whitenSpectrum(Spectrum& spectrum, int width, int height) const {
    const auto squared = [](float x, float y) { return x * x + y * y; };
    // Compared with squared distances, this is a radius of a quarter of the diagonal: 640 x 480
    // gives 640000 / 16 = 40000, so 200. Infinity drops nothing.
    const float cutOff = _lowPass ? squared(width, height) / 16 : HUGE_VALF;
    for (int y = 0; y < height; ++y) {
        std::complex<float>* row = &spectrum[static_cast<std::size_t>(y) * width];
        const int vertical = std::min(y, height - 1 - y);
        for (int x = 0; x <= width / 2; ++x) {
            const float power = squared(row[x].real(), row[x].imag());
            const bool kept = squared(std::min(x, width - 1 - x), vertical) <= cutOff &&
                              power > kLeastMagnitude * kLeastMagnitude;
            row[x] *= kept ? 1 / std::sqrt(power) : 0;
        }
    }
    // Drops the mean, which would add a constant to the whole surface and so blur the ratio of the
    // peaks.
    spectrum.front() = 0;
}

}  // namespace quarnel::vision::tiepoints
