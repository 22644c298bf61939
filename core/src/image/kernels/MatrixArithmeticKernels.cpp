// MatrixKernels: element-wise arithmetic over regions.

#include <algorithm>
#include <complex>
#include <functional>

#include "core/src/image/Planes.h"
#include "core/src/image/kernels/MatrixKernels.h"
#include "core/src/image/matrix/Elements.h"

namespace quarnel {
namespace {

using Floats = MatrixKernels::Floats;
using Complex = std::complex<float>;

/// A region of a matrix.
struct Window {
    const Floats& matrix;
    Rectangle region;

    // An empty size never fits, so the loops that follow this check have at least one element to
    // work on.
    bool fits(const Size& size) const {
        return region.getSize() == size && !planes::isEmpty(size) &&
               elements::contains(matrix, region);
    }

    // Views the floats of a row as `Element`. This suits complex matrices because
    // `std::complex<float>` is laid out as two floats, the real part first. The constness is cast
    // away so that one type can describe both results and operands; rows of operands must only be
    // read.
    template <typename Element>
    Element* row(int y) const {
        return reinterpret_cast<Element*>(MatrixKernels::getElementAddress(
            const_cast<Floats&>(matrix), region.getX(), region.getY() + y));
    }
};

Window whole(const Floats& matrix) {
    return {matrix, elements::bounds(matrix)};
}

// Checks nothing: a corner from which `size` runs past the matrix is turned down later, by `fits`.
Window windowAt(const Floats& matrix, const MatrixKernels::Corner& corner, const Size& size) {
    return {matrix,
            Rectangle(static_cast<int>(corner.getX()), static_cast<int>(corner.getY()), size)};
}

// Walks all the windows in step and calls `combine` with one value from each operand, in the order
// in which the operands are passed. An operand may be the `out` window itself, because the values
// at x are read before the result at x is written. A window of the same matrix that is shifted
// against `out` would instead yield results already written. The callers must have checked that
// the windows fit.
template <typename Element, typename Combine, typename... Windows>
void combineElements(const Window& out, Combine combine, const Windows&... operands) {
    const std::size_t width = out.region.getWidth();
    const auto combineRow = [&](Element* results, const auto*... values) {
        for (std::size_t x = 0; x < width; ++x) results[x] = combine(values[x]...);
    };
    for (int y = 0; y < static_cast<int>(out.region.getHeight()); ++y) {
        combineRow(out.row<Element>(y), operands.template row<Element>(y)...);
    }
}

/// out = combine(operands...), for real matrices.
template <typename Combine, typename... Windows>
KernelStatus combineReal(const Window& out, Combine combine, const Windows&... operands) {
    const Size size = out.region.getSize();
    // Sizes are checked before types, so a complex matrix with a bad region gives `SizeMismatch`.
    // Nothing has been written when either check fails.
    if (!out.fits(size) || !(operands.fits(size) && ...)) return KernelStatus::SizeMismatch;
    if (!out.matrix.isReal() || !(operands.matrix.isReal() && ...)) {
        return KernelStatus::Unsupported;
    }
    combineElements<float>(out, combine, operands...);
    return KernelStatus::Ok;
}

/// out = combine(operands...), for matrices that are all real or all complex.
template <typename Combine, typename... Windows>
KernelStatus combineAlike(const Window& out, Combine combine, const Windows&... operands) {
    const Size size = out.region.getSize();
    // Unlike `combineReal`, this answers `Unsupported` for regions that don't fit as well as for
    // types that differ.
    if (!out.fits(size) ||
        !((operands.fits(size) && operands.matrix.getType() == out.matrix.getType()) && ...)) {
        return KernelStatus::Unsupported;
    }
    // Both branches are compiled for every `combine`, so it must accept floats and complex numbers
    // alike, as `std::minus<>` or a lambda with `auto` parameters does.
    if (out.matrix.isReal()) {
        combineElements<float>(out, combine, operands...);
    } else {
        combineElements<Complex>(out, combine, operands...);
    }
    return KernelStatus::Ok;
}

template <typename Compare>
void compareRows(Image& mask, const Rectangle& maskRegion, const Window& values, float constant,
                 Compare compare) {
    // The two regions have the same size but may have different corners, so each row is addressed
    // from its own region. A comparison that fails writes 0, so the mask region is overwritten
    // completely.
    for (int y = 0; y < static_cast<int>(maskRegion.getHeight()); ++y) {
        const float* row = values.row<float>(y);
        std::transform(row, row + maskRegion.getWidth(),
                       planes::row(mask, maskRegion.getY() + y) + maskRegion.getX(),
                       [=](float value) { return compare(value, constant) ? 255 : 0; });
    }
}

}  // namespace

KernelStatus MatrixKernels::copyFloatRegion(Floats& destination, const Rectangle& destinationRegion,
                                            const Floats& source, const Rectangle& sourceRegion) {
    // The regions of one matrix may overlap.
    Floats snapshot;
    // Copying columns 0 and 1 of the row 1 2 3 onto columns 1 and 2 would give 1 1 1 without the
    // snapshot, since the first write changes the second value to be read. With it the row becomes
    // 1 1 2.
    const bool inPlace = destination.getBaseAddress() == source.getBaseAddress();
    if (inPlace && !source.copy(snapshot)) return KernelStatus::Unsupported;
    return combineReal({destination, destinationRegion}, std::identity(),
                       Window{inPlace ? snapshot : source, sourceRegion});
}

KernelStatus MatrixKernels::addInPlace(Floats& destination, const Rectangle& destinationRegion,
                                       const Floats& source, const Rectangle& sourceRegion) {
    const Window out{destination, destinationRegion};
    // `out` is both the result and the first operand, which makes this a running sum.
    return combineReal(out, std::plus(), out, Window{source, sourceRegion});
}

KernelStatus MatrixKernels::addSquareInPlace(Floats& destination,
                                             const Rectangle& destinationRegion,
                                             const Floats& source, const Rectangle& sourceRegion) {
    const Window out{destination, destinationRegion};
    // The parameters follow the order of the operands below: a sum of 10 and a value of 3 give 19.
    const auto addSquare = [](float sum, float value) { return sum + value * value; };
    return combineReal(out, addSquare, out, Window{source, sourceRegion});
}

KernelStatus MatrixKernels::addConstant(Floats& destination, const Rectangle& destinationRegion,
                                        const Floats& source, const Rectangle& sourceRegion,
                                        float constant) {
    const auto add = [=](float value) { return value + constant; };
    return combineReal({destination, destinationRegion}, add, Window{source, sourceRegion});
}

KernelStatus MatrixKernels::addConstantInPlace(Floats& matrix, const Rectangle& region,
                                               float constant) {
    return addConstant(matrix, region, matrix, region, constant);
}

KernelStatus MatrixKernels::subtractInPlace(Floats& destination, const Rectangle& destinationRegion,
                                            const Floats& source, const Rectangle& sourceRegion) {
    const Window out{destination, destinationRegion};
    // Goes through `combineAlike`, so complex matrices can be subtracted, while `addInPlace` takes
    // real ones only.
    return combineAlike(out, std::minus(), out, Window{source, sourceRegion});
}

KernelStatus MatrixKernels::multiply(Floats& destination, const Floats& first,
                                     const Floats& second) {
    if (!elements::haveSameLayout(first, second) || !elements::shapeLike(destination, first)) {
        return KernelStatus::Unsupported;
    }
    // The windows are made after `shapeLike`, so they use the bounds that the destination has by
    // then. The product is taken element by element, not as a matrix product; for complex
    // matrices, 1 + 2i times 3 + 4i gives -5 + 10i.
    return combineAlike(whole(destination), std::multiplies(), whole(first), whole(second));
}

KernelStatus MatrixKernels::multiply(Floats& destination, const Floats& first, const Floats& second,
                                     const Size& size, const Corner& firstCorner,
                                     const Corner& secondCorner, const Corner& destinationCorner) {
    // This overload doesn't shape the destination, which must already hold a window of `size` at
    // its corner.
    return combineAlike(windowAt(destination, destinationCorner, size), std::multiplies(),
                        windowAt(first, firstCorner, size), windowAt(second, secondCorner, size));
}

KernelStatus MatrixKernels::multiplyInPlace(Floats& destination, const Floats& source) {
    return multiply(destination, destination, source);
}

KernelStatus MatrixKernels::multiplyInPlace(Floats& destination, const Floats& source,
                                            const Size& size, const Corner& destinationCorner,
                                            const Corner& sourceCorner) {
    // The destination's corner is passed twice, for the first factor and for the result, so each
    // element is replaced by its own product.
    return multiply(destination, destination, source, size, destinationCorner, sourceCorner,
                    destinationCorner);
}

KernelStatus MatrixKernels::multiplyByConstant(Floats& destination,
                                               const Rectangle& destinationRegion,
                                               const Floats& source, const Rectangle& sourceRegion,
                                               float constant) {
    // `auto` lets the factor scale complex values too: 1 + 2i times 2 is 2 + 4i.
    const auto scale = [=](auto value) { return value * constant; };
    return combineAlike({destination, destinationRegion}, scale, Window{source, sourceRegion});
}

KernelStatus MatrixKernels::multiplyByConstantInPlace(Floats& matrix, const Rectangle& region,
                                                      float constant) {
    // Checked here so that a bad region gives `SizeMismatch`; `combineAlike` would call it
    // `Unsupported`.
    if (!Window{matrix, region}.fits(region.getSize())) return KernelStatus::SizeMismatch;
    return multiplyByConstant(matrix, region, matrix, region, constant);
}

KernelStatus MatrixKernels::square(Floats& destination, const Rectangle& destinationRegion,
                                   const Floats& source, const Rectangle& sourceRegion) {
    const auto squared = [](float value) { return value * value; };
    return combineReal({destination, destinationRegion}, squared, Window{source, sourceRegion});
}

KernelStatus MatrixKernels::squareInPlace(Floats& matrix, const Rectangle& region) {
    return square(matrix, region, matrix, region);
}

KernelStatus MatrixKernels::divide(Floats& destination, const Rectangle& destinationRegion,
                                   const Floats& numerator, const Rectangle& numeratorRegion,
                                   const Floats& denominator, const Rectangle& denominatorRegion) {
    unsigned int sawZero = 0;
    const auto quotient = [&](auto dividend, auto divisor) {
        // Captured by reference, so the flag survives the copies made of the lambda. A complex
        // divisor counts as zero only if both of its parts are. The division goes ahead
        // regardless: 1 / 0 gives infinity and 0 / 0 gives NaN.
        sawZero |= divisor == 0.0F;
        return dividend / divisor;
    };
    const KernelStatus status =
        combineAlike({destination, destinationRegion}, quotient, Window{numerator, numeratorRegion},
                     Window{denominator, denominatorRegion});
    // The flag can only be set once the checks have passed and elements are being divided, so it
    // never hides a failed check.
    return sawZero ? KernelStatus::DivisionByZero : status;
}

KernelStatus MatrixKernels::divideInPlace(Floats& destination, const Rectangle& destinationRegion,
                                          const Floats& source, const Rectangle& sourceRegion) {
    return divide(destination, destinationRegion, destination, destinationRegion, source,
                  sourceRegion);
}

KernelStatus MatrixKernels::threshold(Floats& matrix, const Rectangle& region, float limit,
                                      bool upper) {
    const Window out{matrix, region};
    // With a limit of 5, the values 3 and 7 become 3 and 5 if `upper` is set, and 5 and 7
    // otherwise. NaN stays NaN in both cases, because `std::min` and `std::max` return their first
    // argument when the comparison fails.
    if (upper) {
        return combineReal(
            out, [=](float value) { return std::min(value, limit); }, out);
    }
    return combineReal(
        out, [=](float value) { return std::max(value, limit); }, out);
}

KernelStatus MatrixKernels::compareToMask(Image& mask, const Rectangle& maskRegion,
                                          const Floats& matrix, const Rectangle& region,
                                          float constant, Comparison comparison) {
    const Window values{matrix, region};
    if (!values.fits(maskRegion.getSize()) || !planes::contains(mask, maskRegion)) {
        return KernelStatus::SizeMismatch;
    }
    if (!matrix.isReal()) return KernelStatus::Unsupported;
    // Turns the run-time choice into a type once per call, so that the loop over the pixels
    // doesn't have to switch.
    const auto by = [&](auto compare) {
        compareRows(mask, maskRegion, values, constant, compare);
        return KernelStatus::Ok;
    };
    switch (comparison) {
        case Comparison::Less: return by(std::less());
        case Comparison::LessOrEqual: return by(std::less_equal());
        case Comparison::Equal: return by(std::equal_to());
        case Comparison::GreaterOrEqual: return by(std::greater_equal());
        case Comparison::Greater: return by(std::greater());
    }
    // Reached only with a value that is none of the enumerators; the mask is then unchanged.
    return KernelStatus::Unsupported;
}

}  // namespace quarnel
