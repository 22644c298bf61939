#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "core/src/codecs/jpeg2000/Geometry.h"

namespace quarnel::codecs::jpeg2000 {

/// Like `assign`, but quicker for a very large plane.
void assignZeros(std::vector<int>& samples, std::size_t count);

// The steps from decoded coefficients to samples, in their order. Between the first and the last,
// the `int`s of a component with the 9-7 filter hold the bits of floats.

/// `stepSize` applies to the 9-7 filter only, and already halves the doubled coefficients.
void dequantize(int* out, const int* coefficients, std::size_t count,
                Header::TransformEnum transform, float stepSize);

/// ISO/IEC 15444-1 Annex F. `levels` are the areas of the resolutions from the lowest; `samples`
/// has the size of the last, and holds each one's subbands side by side from its upper left.
/// `scratch` is working memory that may serve again.
void inverseWavelet(std::vector<int>& samples, std::vector<int>& scratch,
                    std::span<const Area> levels, Header::TransformEnum transform);

/// Annex G: the reversible or the irreversible one, to go with the wavelet.
void inverseComponentTransform(int* first, int* second, int* third, std::size_t count,
                               Header::TransformEnum transform);

/// Rounds, shifts an unsigned component's level back, and clamps to `depth` bits, at most 31. `out`
/// may be `samples`, or begin before it in the same memory.
void finishSamples(int* out, const int* samples, std::size_t count, Header::TransformEnum transform,
                   unsigned int depth, bool isSigned);

}  // namespace quarnel::codecs::jpeg2000
