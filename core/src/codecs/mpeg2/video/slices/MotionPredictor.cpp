/*
 * Reads motion vectors and writes the predicted samples into the current picture. `startPicture`
 * must run first: it sets the targets, references and range codes that the rest reads.
 * `predictCoded` sends each direction through `predictDirection`, which decodes vectors relative
 * to the stored predictors and leaves the sample work to `predictBlock`. The predictors carry
 * state from one macroblock to the next: coded vectors replace them, and `predictSkipped` reuses
 * them without reading bits. A second prediction for the same samples is averaged into the first,
 * so the order of the calls matters.
 */
#include "core/src/codecs/mpeg2/video/slices/MotionPredictor.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/video/slices/CodeTables.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// Free of branches, as zero and other deltas alternate at random.
inline int readDelta(SliceBits& bits, int rangeCode) {
    const int magnitude = kMotionCodes.read(bits);
    // All ones for a nonzero magnitude, else 0. It masks both the count of bits still to be read
    // and the result, so a zero delta takes nothing beyond its own code.
    const int coded = -(magnitude != 0);
    const int sign = bits.maskAt(1);
    // Takes the sign bit, which `maskAt` only looked at, together with the residual, then masks
    // the sign off. With `rangeCode` 2, magnitude 3, residual 1 and the sign set, the delta is (2
    // << 2) + 1 + 1 = 10, negated to -10.
    const int residual = bits.read((rangeCode + 1) & coded) & ((1 << rangeCode) - 1);
    const int delta = ((magnitude - 1) << rangeCode) + residual + 1;
    return ((delta ^ sign) - sign) & coded;
}

inline int readComponent(SliceBits& bits, int predictor, int rangeCode, int fullPel = 0) {
    // The sum wraps around within the range of the f_code instead of saturating. With `rangeCode`
    // 0 that is five bits, -16 to 15, so predictor 15 plus delta 3 gives 18 - 32 = -14. Full-pel
    // deltas are doubled into half samples, and the range grows by one bit to match.
    const int sum = predictor + (readDelta(bits, rangeCode) << fullPel);
    return bytes::signExtend(sum, 5 + rangeCode + fullPel);
}

/// The vertical component of a field vector in a frame picture, whose predictor counts frame lines.
/// Table 7-8 gives it only half the range, so it needs no wrapping.
int readFieldComponent(SliceBits& bits, int predictor, int rangeCode) {
    constexpr int kBeyondAnyPicture = 1 << 24;  // keeps damaged vectors from overflowing
    // The result counts field lines, so callers must double it before they store it as a
    // predictor: predictor 6 and delta 2 give 3 + 2 = 5, stored as 10.
    const int sum = (predictor >> 1) + readDelta(bits, rangeCode);
    return std::clamp(sum, -kBeyondAnyPicture, kBeyondAnyPicture);
}

// Table B-11.
int readDualPrimeDelta(SliceBits& bits) {
    // The codes are 0 for 0, 10 for 1 and 11 for -1.
    if (!bits.read(1)) return 0;
    return bits.read(1) ? -1 : 1;
}

/// Scales a component from a distance of two fields to one of `fields`.
int scaleToDistance(int component, int fields) {
    // Rounds halves away from zero: over one field, 3 becomes 4 >> 1 = 2 and -3 becomes -3 >> 1 =
    // -2. The added 1 is needed only for positive values, as the shift rounds down.
    return (component * fields + (component > 0)) >> 1;
}

int halfSampleIndex(int x, int y) {
    // Bit 0 asks for interpolation between columns, bit 1 for interpolation between lines.
    return (y & 1) << 1 | (x & 1);
}

}  // namespace

void MotionPredictor::startPicture(const Picture& picture, const PictureFrames& frames) {
    const Raster& raster = frames.raster;
    _isFrame = picture.getStructure() == Picture::STRUCTURE_FRAME;
    _parity = picture.getStructure() == Picture::STRUCTURE_BOTTOM_FIELD;
    _topFieldFirst = picture.getTopFieldFirstFlag();
    for (int parity : {0, 1}) {
        _fields[parity] = {raster.ofFields(), raster.field(frames.current, parity)};
    }
    // A field picture is written as a raster of half the height and twice the stride, so
    // `predictBlock` needs no case for it.
    _picture = _isFrame ? Target{raster, frames.current} : _fields[_parity];

    for (int index : {0, 1}) {
        Direction& direction = _directions[index];
        const Planes& reference = index == 0 ? frames.forward : frames.backward;
        direction.fields = {raster.field(reference, 0), raster.field(reference, 1)};
        direction.aligned = _isFrame ? reference : direction.fields[_parity];

        const bool extended = picture._hasCodingExtension;
        const Picture::VectorCoding coding = picture._vectorCodings[index];
        const auto rangeCode = [&](int axis) {
            // Without the coding extension one f_code serves both axes. The lower bound keeps an
            // f_code of 0 from becoming a negative shift count in `readDelta`.
            return std::max((extended ? picture.getFCode(index, axis) : coding.fCode) - 1, 0);
        };
        direction.rangeCodes = {rangeCode(0), rangeCode(1)};
        direction.fullPel = !extended && coding.fullPel;
    }
    // The second field of a reference frame can predict from the first, which lies in the current
    // frame. Only the opposite parity is redirected; `aligned` and the field of the same parity
    // stay in the older frame.
    if (frames.secondField && !_isFrame && picture.getCodingType() != Picture::CODING_B) {
        _directions[0].fields[1 - _parity] = _fields[1 - _parity].planes;
    }
}

[[gnu::always_inline]] inline MotionPredictor::Vector MotionPredictor::readVector(
    SliceBits& bits, const Direction& direction, Vector predictor) {
    // One refill covers both components: at f_code 15 each takes at most 10 bits of code, a sign
    // and 14 residual bits, 50 in all.
    bits.refill();
    const int x = readComponent(bits, predictor.x, direction.rangeCodes.x, direction.fullPel);
    const int y = readComponent(bits, predictor.y, direction.rangeCodes.y, direction.fullPel);
    return {x, y};
}

[[gnu::always_inline]] inline void MotionPredictor::predictBlock(const Target& target,
                                                                 const Planes& reference,
                                                                 Position at, int rows,
                                                                 Vector vector,
                                                                 bool average) const {
    const Raster& raster = target.raster;
    // Coordinates are in half samples from here on. The upper bound is even, so a block clamped to
    // the edge is not interpolated with samples beyond it: at width 720, position 704 and vector 5
    // give 1413, which becomes 1408.
    const int x = std::min(std::max(2 * at.x + vector.x, 0), 2 * (raster.width - 16));
    const int y = std::min(std::max(2 * at.y + vector.y, 0), 2 * (raster.height - rows));
    const Planes destination = raster.at(target.planes, at.x, at.y);
    const auto& kernels = _compensator.kernels(average);

    const std::uint8_t* luma = reference[0] + (y >> 1) * raster.lumaStride + (x >> 1);
    kernels[halfSampleIndex(x, y)](destination[0], luma, raster.lumaStride, rows);

    // Halving the clamped vector towards zero keeps chroma inside its planes too.
    const int chromaX = raster.chromaShiftX ? at.x + (x - 2 * at.x) / 2 : x;
    const int chromaY = raster.chromaShiftY ? at.y + (y - 2 * at.y) / 2 : y;
    const int offset = (chromaY >> 1) * raster.chromaStride + (chromaX >> 1);
    const auto kernel = kernels[halfSampleIndex(chromaX, chromaY) +
                                raster.chromaShiftX * MotionCompensator::kNarrow];
    const int chromaRows = rows >> raster.chromaShiftY;
    kernel(destination[1], reference[1] + offset, raster.chromaStride, chromaRows);
    kernel(destination[2], reference[2] + offset, raster.chromaStride, chromaRows);
}

void MotionPredictor::readConcealmentVector(SliceBits& bits) {
    Direction& forward = _directions[0];
    // The field choice can be dropped because the vector predicts nothing here; it only replaces
    // both forward predictors.
    if (!_isFrame) bits.skip(1);  // motion_vertical_field_select
    forward.predictors.fill(readVector(bits, forward, forward.predictors[0]));
    bits.skip(1);  // marker_bit
}

[[gnu::always_inline]] inline void MotionPredictor::predictDirection(SliceBits& bits,
                                                                     Direction& direction,
                                                                     MotionType type, Position at,
                                                                     bool average) {
    const Planes* reference = &direction.aligned;
    Vector vector;
    // One vector covers the whole macroblock when the type matches the picture structure. `Zero`
    // matches no branch and reads no bits, so the vector stays zero and clears the predictors
    // below.
    if (type == (_isFrame ? MotionType::Frame : MotionType::Field)) [[likely]] {
        if (!_isFrame) reference = &direction.fields[bits.read(1)];
        vector = readVector(bits, direction, direction.predictors[0]);
    } else if (type == MotionType::DualPrime) {
        return predictDualPrime(bits, direction, at);
    } else if (type != MotionType::Zero) {
        return _isFrame ? predictFieldsOfFrame(bits, direction, at, average)
                        : predictHalvesOfField(bits, direction, at, average);
    }
    // Both predictors take the single vector, as a later macroblock with two vectors reads its
    // second one relative to `predictors[1]`.
    direction.predictors.fill(vector);
    predictBlock(_picture, *reference, at, 16, vector, average);
}

void MotionPredictor::predictCoded(SliceBits& bits, unsigned directions, MotionType type,
                                   Position at) {
    // Forward has to come first: it overwrites the target, and backward averages with it only if
    // it was there. A lone backward prediction overwrites too.
    if (directions & kForward) predictDirection(bits, _directions[0], type, at, false);
    if (directions & kBackward) {
        predictDirection(bits, _directions[1], type, at, directions & kForward);
    }
}

// Each macroblock is predicted as one 16 x 16 block from `predictors[0]`, even after one with two
// vectors, and in a field picture from the field of the same parity. The caller must keep `count`
// within the row, as `at.x` is not wrapped.
void MotionPredictor::predictSkipped(unsigned directions, Position at, int count) {
    const auto& [forward, backward] = _directions;
    for (; count > 0; --count, at.x += 16) {
        if (directions & kForward) {
            predictBlock(_picture, forward.aligned, at, 16, forward.predictors[0], false);
        }
        if (directions & kBackward) {
            predictBlock(_picture, backward.aligned, at, 16, backward.predictors[0],
                         directions & kForward);
        }
    }
}

void MotionPredictor::predictFieldsOfFrame(SliceBits& bits, Direction& direction, Position at,
                                           bool average) {
    for (int parity : {0, 1}) {
        Vector& predictor = direction.predictors[parity];
        const Planes& reference = direction.fields[bits.read(1)];
        bits.refill();
        const Vector vector{readComponent(bits, predictor.x, direction.rangeCodes.x),
                            readFieldComponent(bits, predictor.y, direction.rangeCodes.y)};
        // Stored in frame lines again, the unit in which `readFieldComponent` and whole-frame
        // vectors expect it. The prediction itself uses the field vector, on 8 lines of one field.
        predictor = {vector.x, 2 * vector.y};
        predictBlock(_fields[parity], reference, {at.x, at.y / 2}, 8, vector, average);
    }
}

void MotionPredictor::predictHalvesOfField(SliceBits& bits, Direction& direction, Position at,
                                           bool average) {
    for (int half : {0, 1}) {
        Vector& predictor = direction.predictors[half];
        const Planes& reference = direction.fields[bits.read(1)];
        // Each half has its own predictor. Target and reference are both fields, so the vertical
        // component needs no scaling.
        predictor = readVector(bits, direction, predictor);
        predictBlock(_picture, reference, {at.x, at.y + 8 * half}, 8, predictor, average);
    }
}

void MotionPredictor::predictDualPrime(SliceBits& bits, Direction& direction, Position at) {
    const int frameShift = _isFrame;  // the predictors of a frame picture count frame lines
    const Vector predictor = direction.predictors[0];
    Vector same, delta;
    // Vector and delta alternate, x before y. They take at most 2 * (25 + 2) = 54 bits, so this
    // refill lasts for all four.
    bits.refill();
    same.x = readComponent(bits, predictor.x, direction.rangeCodes.x);
    delta.x = readDualPrimeDelta(bits);
    same.y = _isFrame ? readFieldComponent(bits, predictor.y, direction.rangeCodes.y)
                      : readComponent(bits, predictor.y, direction.rangeCodes.y);
    delta.y = readDualPrimeDelta(bits);
    direction.predictors.fill({same.x, same.y << frameShift});

    for (int parity : {0, 1}) {
        if (!_isFrame && parity != _parity) continue;
        // The opposite field of the reference frame is one field away from the field shown first,
        // but three from the second. With the top field first, parity 1 comes second and gets
        // distance 3.
        const bool comesSecond = _isFrame && _topFieldFirst == (parity == 1);
        const int distance = comesSecond ? 3 : 1;
        // The last term makes up for the half line between fields of opposite parity. For `same.y`
        // 4, distance 3 and the bottom field, y is (12 + 1) >> 1 = 6, plus 1, plus the delta.
        const Vector opposite{scaleToDistance(same.x, distance) + delta.x,
                              scaleToDistance(same.y, distance) + delta.y + (parity ? 1 : -1)};
        const Position inField{at.x, at.y >> frameShift};
        const int rows = 16 >> frameShift;
        predictBlock(_fields[parity], direction.fields[parity], inField, rows, same, false);
        // Averages with the prediction from the same parity, which the line before must have
        // written.
        predictBlock(_fields[parity], direction.fields[1 - parity], inField, rows, opposite, true);
    }
}

}  // namespace quarnel::codecs::mpeg2
