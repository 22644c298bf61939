#pragma once

#include <array>

#include "core/src/codecs/mpeg2/video/kernels/MotionCompensator.h"
#include "core/src/codecs/mpeg2/video/slices/Raster.h"
#include "core/src/codecs/mpeg2/video/slices/SliceBits.h"
#include "quarnel/codecs/mpeg2/video/Picture.h"

namespace quarnel::codecs::mpeg2 {

/// The values of frame_motion_type and field_motion_type.
enum class MotionType {
    Zero = 0,
    Field = 1,
    Frame = 2,  ///< In field pictures: 16 x 8.
    DualPrime = 3,
};

/// The top left luma sample of a macroblock, in its frame or field.
struct Position {
    int x = 0;
    int y = 0;

    bool operator==(const Position&) const = default;
};

/// Reads motion vectors and forms predictions (ISO/IEC 13818-2, 7.6). A vector that points out of
/// the reference is clamped to its edge. `directions` is a set of `kForward` and `kBackward`.
class MotionPredictor {
public:
    explicit MotionPredictor(const MotionCompensator& compensator) : _compensator(compensator) {}

    void startPicture(const Picture& picture, const PictureFrames& frames);
    void resetPredictors() { _directions[0].predictors = _directions[1].predictors = {}; }

    void readConcealmentVector(SliceBits& bits);
    void predictCoded(SliceBits& bits, unsigned directions, MotionType type, Position at);
    /// Predicts `count` macroblocks of one row with the vectors in force.
    void predictSkipped(unsigned directions, Position at, int count);

private:
    /// In half samples.
    struct Vector {
        int x = 0;
        int y = 0;
    };

    struct Direction {
        Planes aligned;  ///< The frame, or in a field picture the field of the same parity.
        std::array<Planes, 2> fields;
        std::array<Vector, 2> predictors;
        Vector rangeCodes;  ///< f_code - 1.
        int fullPel = 0;
    };

    /// Where predictions go: the picture, or one field of a frame picture.
    struct Target {
        Raster raster;
        Planes planes;
    };

    static Vector readVector(SliceBits& bits, const Direction& direction, Vector predictor);

    void predictDirection(SliceBits& bits, Direction& direction, MotionType type, Position at,
                          bool average);
    void predictFieldsOfFrame(SliceBits& bits, Direction& direction, Position at, bool average);
    void predictHalvesOfField(SliceBits& bits, Direction& direction, Position at, bool average);
    void predictDualPrime(SliceBits& bits, Direction& direction, Position at);
    void predictBlock(const Target& target, const Planes& reference, Position at, int rows,
                      Vector vector, bool average) const;

    const MotionCompensator& _compensator;
    std::array<Direction, 2> _directions{};
    Target _picture{};
    std::array<Target, 2> _fields{};
    bool _isFrame = true;
    int _parity = 0;
    bool _topFieldFirst = false;
};

}  // namespace quarnel::codecs::mpeg2
