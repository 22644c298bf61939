// The packs that describe the sensor itself.

#include "core/src/misb/photogrammetry/Layout.h"
#include "quarnel/misb/photogrammetry/AffineCorrection.h"
#include "quarnel/misb/photogrammetry/Boresight.h"
#include "quarnel/misb/photogrammetry/FocalPlane.h"
#include "quarnel/misb/photogrammetry/RadialDistortion.h"
#include "quarnel/misb/photogrammetry/TangentialDecentering.h"

namespace quarnel::misb::photogrammetry {

using namespace items;

namespace {

/// Codes from 0xC000 up would be read as infinities and NaNs.
constexpr Coding kFocalLengthSigma = imapb(2, {0, 0xBFFF / 64.0}, 6);

}  // namespace

// Two parameters, their sigmas and the one correlation between them. The floats have no range in
// their coding, so only the correlation is bounded by it. The elements take 4 * 4 + 2 = 18 bytes,
// 28 with the header.
struct AffineCorrection::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {DIFFERENTIAL_SCALE_CORRECTION,               floatingPoint(4)},
        {SKEWNESS_CORRECTION,                         floatingPoint(4)},
        {SIGMA_DIFFERENTIAL_SCALE_CORRECTION,         floatingPoint(4)},
        {SIGMA_SKEWNESS_CORRECTION,                   floatingPoint(4)},
        {RHO_DIFFERENTIAL_SCALE_SKEWNESS_CORRECTIONS, kCorrelation},
    };
    // clang-format on
};

// The layout holds a span, which refers to the rows without copying them, so `kItems` has to have
// static storage.
constinit const Layout AffineCorrection::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 05 00 00 00"), Definition::kItems};

// Six parameters have six sigmas and 6 * 5 / 2 = 15 correlations, which pair each parameter with
// those after it: five for X, four for Y, and so on. The elements take 60 bytes, 70 with the
// header. An angle spans only 0.5, so its 4 bytes leave 32 binary digits after the point. The
// constant it is read with is 2^-32 rounded to eleven digits, so an angle of 0, coded as
// 0x40000000, reads back as about -4e-12 rather than exactly 0.
struct Boresight::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {OFFSET_DELTA_X,                   imapb(2, {-300, 300}, 5)},
        {OFFSET_DELTA_Y,                   imapb(2, {-300, 300}, 5)},
        {OFFSET_DELTA_Z,                   imapb(2, {-300, 300}, 5)},
        {DELTA_ANGLE_1,                    readWith(2.3283064365e-10, imapb(4, {-0.25, 0.25}, 32))},
        {DELTA_ANGLE_2,                    readWith(2.3283064365e-10, imapb(4, {-0.25, 0.25}, 32))},
        {DELTA_ANGLE_3,                    readWith(2.3283064365e-10, imapb(4, {-0.25, 0.25}, 32))},
        {SIGMA_OFFSET_DELTA_X,             imapb(2, {0, 650}, 5)},
        {SIGMA_OFFSET_DELTA_Y,             imapb(2, {0, 650}, 5)},
        {SIGMA_OFFSET_DELTA_Z,             imapb(2, {0, 650}, 5)},
        {SIGMA_DELTA_ANGLE_1,              imapb(2, {0, 2}, 14)},
        {SIGMA_DELTA_ANGLE_2,              imapb(2, {0, 2}, 14)},
        {SIGMA_DELTA_ANGLE_3,              imapb(2, {0, 2}, 14)},
        {RHO_OFFSET_DELTA_X_DELTA_Y,       kCorrelation},
        {RHO_OFFSET_DELTA_X_DELTA_Z,       kCorrelation},
        {RHO_OFFSET_DELTA_X_DELTA_ANGLE_1, kCorrelation},
        {RHO_OFFSET_DELTA_X_DELTA_ANGLE_2, kCorrelation},
        {RHO_OFFSET_DELTA_X_DELTA_ANGLE_3, kCorrelation},
        {RHO_OFFSET_DELTA_Y_DELTA_Z,       kCorrelation},
        {RHO_OFFSET_DELTA_Y_DELTA_ANGLE_1, kCorrelation},
        {RHO_OFFSET_DELTA_Y_DELTA_ANGLE_2, kCorrelation},
        {RHO_OFFSET_DELTA_Y_DELTA_ANGLE_3, kCorrelation},
        {RHO_OFFSET_DELTA_Z_DELTA_ANGLE_1, kCorrelation},
        {RHO_OFFSET_DELTA_Z_DELTA_ANGLE_2, kCorrelation},
        {RHO_OFFSET_DELTA_Z_DELTA_ANGLE_3, kCorrelation},
        {RHO_DELTA_ANGLE_1_DELTA_ANGLE_2,  kCorrelation},
        {RHO_DELTA_ANGLE_1_DELTA_ANGLE_3,  kCorrelation},
        {RHO_DELTA_ANGLE_2_DELTA_ANGLE_3,  kCorrelation},
    };
    // clang-format on
};

constinit const Layout Boresight::LAYOUT{makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 06 00 00 00"),
                                         Definition::kItems};

// `kFocalLengthSigma` has 6 binary digits after the point, although a span of almost 768 leaves
// just 5 below the top bit of 2 bytes. Its codes therefore use that bit from 512 up: 600 is coded
// as 600 * 64 = 38400, or 0x9600, and the upper limit, 767.984375, as 0xBFFF. Raising the limit at
// this scale would run into the codes for infinities and NaNs. The other two sigmas span 1 and
// keep 15 digits.
struct FocalPlane::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {LINE_PRINCIPAL_POINT_OFFSET,         imapb(2, {-25, 25}, 9)},
        {SAMPLE_PRINCIPAL_POINT_OFFSET,       imapb(2, {-25, 25}, 9)},
        {SENSOR_FOCAL_LENGTH,                 imapb(4, {0, 10000}, 17)},
        {SIGMA_LINE_PRINCIPAL_POINT_OFFSET,   imapb(2, {0, 1}, 15)},
        {SIGMA_SAMPLE_PRINCIPAL_POINT_OFFSET, imapb(2, {0, 1}, 15)},
        {SIGMA_SENSOR_FOCAL_LENGTH,           kFocalLengthSigma},
        {RHO_LINE_PPO_SAMPLE_PPO,             kCorrelation},
        {RHO_LINE_PPO_SENSOR_FOCAL_LENGTH,    kCorrelation},
        {RHO_SAMPLE_PPO_SENSOR_FOCAL_LENGTH,  kCorrelation},
    };
    // clang-format on
};

constinit const Layout FocalPlane::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 01 00 00 00"), Definition::kItems};

// The constant parameter counts as one of four, which gives four sigmas and 4 * 3 / 2 = 6
// correlations. The valid range has neither a sigma nor a correlation. The elements take 9 * 4 + 6
// * 2 = 48 bytes, 58 with the header.
struct RadialDistortion::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {VALID_RANGE,                    floatingPoint(4)},
        {CONSTANT_PARAMETER,             floatingPoint(4)},
        {FIRST_PARAMETER,                floatingPoint(4)},
        {SECOND_PARAMETER,               floatingPoint(4)},
        {THIRD_PARAMETER,                floatingPoint(4)},
        {SIGMA_CONSTANT_PARAMETER,       floatingPoint(4)},
        {SIGMA_FIRST_PARAMETER,          floatingPoint(4)},
        {SIGMA_SECOND_PARAMETER,         floatingPoint(4)},
        {SIGMA_THIRD_PARAMETER,          floatingPoint(4)},
        {RHO_CONSTANT_FIRST_PARAMETERS,  kCorrelation},
        {RHO_CONSTANT_SECOND_PARAMETERS, kCorrelation},
        {RHO_CONSTANT_THIRD_PARAMETERS,  kCorrelation},
        {RHO_FIRST_SECOND_PARAMETERS,    kCorrelation},
        {RHO_FIRST_THIRD_PARAMETERS,     kCorrelation},
        {RHO_SECOND_THIRD_PARAMETERS,    kCorrelation},
    };
    // clang-format on
};

constinit const Layout RadialDistortion::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 03 00 00 00"), Definition::kItems};

// Three parameters, three sigmas and three correlations take 6 * 4 + 3 * 2 = 30 bytes, 40 with the
// header. An element's place follows from its row and not from its name: FIRST_PARAMETER comes
// first here but third in RadialDistortion, after the valid range and the constant parameter.
struct TangentialDecentering::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {FIRST_PARAMETER,             floatingPoint(4)},
        {SECOND_PARAMETER,            floatingPoint(4)},
        {THIRD_PARAMETER,             floatingPoint(4)},
        {SIGMA_FIRST_PARAMETER,       floatingPoint(4)},
        {SIGMA_SECOND_PARAMETER,      floatingPoint(4)},
        {SIGMA_THIRD_PARAMETER,       floatingPoint(4)},
        {RHO_FIRST_SECOND_PARAMETERS, kCorrelation},
        {RHO_FIRST_THIRD_PARAMETERS,  kCorrelation},
        {RHO_SECOND_THIRD_PARAMETERS, kCorrelation},
    };
    // clang-format on
};

constinit const Layout TangentialDecentering::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 02 04 00 00 00"), Definition::kItems};

}  // namespace quarnel::misb::photogrammetry
