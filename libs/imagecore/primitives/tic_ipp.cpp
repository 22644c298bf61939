/*
 * Carries the checks and conversions that the primitives rest on. An image is first examined by
 * `validate`, whose negative status keeps the work from starting, and is then wrapped by `mat` as
 * an OpenCV matrix over the same memory. The status goes back to the caller, where `tic_ipp_check`
 * can turn it into an exception with a readable text.
 */
#include "libs/imagecore/primitives/tic_ipp.h"

#include <string>

#include "libs/imagecore/primitives/Views.h"

namespace {

const char* describe(int status) {
    constexpr std::pair<int, const char*> kTexts[] = {
        {tic_ipp_bad_argument, "Invalid argument"},
        {tic_ipp_bad_size, "Invalid size"},
        {tic_ipp_null_pointer, "Null pointer"},
        {tic_ipp_bad_step, "Invalid step"},
        {tic_ipp_bad_interpolation, "Invalid interpolation"},
        {tic_ipp_bad_coefficients, "The transform cannot be inverted"},
        {tic_ipp_bad_rectangle, "The rectangle leaves its image"},
    };
    for (const auto& [code, text] : kTexts) {
        if (code == status) return text;
    }
    return "The operation failed";
}

}  // namespace

int tic_ipp_check(int status) {
    if (status < 0) throw tic_ipp_exception(std::string("error : ") + describe(status));
    return status;
}

int tic_ipp::validate(const image& pixels) {
    if (!pixels.address(0, 0)) return tic_ipp_null_pointer;
    if (pixels.width() <= 0 || pixels.height() <= 0) return tic_ipp_bad_size;
    // The product is computed in 64 bits, so that a huge width cannot overflow and pass for a row
    // that fits.
    const bool rows_fit = pixels.stride() >= std::int64_t{pixels.width()} * pixels.pixel_step();
    return rows_fit && pixels.has_adjacent_pixels() ? tic_ipp_ok : tic_ipp_bad_step;
}

const cv::Mat tic_ipp::mat(const image& pixels) {
    // The pixel type is the index, so this order has to follow that of its enumerators.
    constexpr int kDepths[] = {CV_8U, CV_16U, CV_16S, CV_32S, CV_32F, CV_64F};
    const int type =
        CV_MAKETYPE(kDepths[pixels.pixel_type()], tic_elements_per_pixel(pixels.format()));
    return {pixels.height(), pixels.width(), type, pixels.address(0, 0),
            static_cast<std::size_t>(pixels.stride())};
}
