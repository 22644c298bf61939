#pragma once

namespace quarnel {

/// What an image or matrix kernel answers. Callers treat everything but `Ok` as a failure.
enum class KernelStatus : int {
    Ok = 0,
    Unsupported = -2,    ///< A colour space, matrix type, mode or argument that does not suit.
    SizeMismatch = -6,   ///< A region that does not fit, or two sizes that differ.
    DivisionByZero = 6,  ///< The results were written, and some are infinite or not a number.
};

}  // namespace quarnel
