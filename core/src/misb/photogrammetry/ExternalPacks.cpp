// The packs that tell where the platform and the sensor are, and how they move.

#include "core/src/misb/photogrammetry/Layout.h"
#include "quarnel/misb/photogrammetry/GPSDOP.h"
#include "quarnel/misb/photogrammetry/PlatformOrientation.h"
#include "quarnel/misb/photogrammetry/PlatformOrientationRate.h"
#include "quarnel/misb/photogrammetry/PlatformPosition.h"
#include "quarnel/misb/photogrammetry/PlatformVelocity.h"
#include "quarnel/misb/photogrammetry/SensorAbsoluteOrientation.h"
#include "quarnel/misb/photogrammetry/SensorAbsoluteOrientationRate.h"
#include "quarnel/misb/photogrammetry/SensorAbsolutePosition.h"
#include "quarnel/misb/photogrammetry/SensorAbsoluteVelocity.h"
#include "quarnel/misb/photogrammetry/SlantRange.h"

namespace quarnel::misb::photogrammetry {

using namespace items;

// The rows are in wire order, so moving one shifts the bytes of those after it. The last argument
// of `imapb` counts the binary digits after the point: 8 gives steps of 1/256, so 1 is coded as 0
// and 100 as 99 * 256 = 25344, which stays below the top bit of 2 bytes.
struct GPSDOP::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {GDOP, imapb(2, {1, 100}, 8)},
        {PDOP, imapb(2, {1, 100}, 8)},
        {TDOP, imapb(2, {1, 100}, 8)},
        {HDOP, imapb(2, {1, 100}, 8)},
        {VDOP, imapb(2, {1, 100}, 8)},
    };
    // clang-format on
};

// `constinit` has the compiler insist on a value that is fixed before any code runs, so packs with
// static storage can rely on their layout.
constinit const Layout GPSDOP::LAYOUT{makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 07 00 00 00"),
                                      Definition::kItems};

// Shared by the positions of the platform and of the sensor. Coordinates go in steps of 1/128:
// -7000000 is coded as 0, and 0 as 7000000 * 128 = 896000000. The elements take 3 * 4 + 6 * 2 = 24
// bytes, 34 with the header.
struct PositionElements::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {POSITION_X, imapb(4, {-7000000, 7000000}, 7)},
        {POSITION_Y, imapb(4, {-7000000, 7000000}, 7)},
        {POSITION_Z, imapb(4, {-7000000, 7000000}, 7)},
        {SIGMA_X,    imapb(2, {0, 650}, 5)},
        {SIGMA_Y,    imapb(2, {0, 650}, 5)},
        {SIGMA_Z,    imapb(2, {0, 650}, 5)},
        {RHO_XY,     kCorrelation},
        {RHO_XZ,     kCorrelation},
        {RHO_YZ,     kCorrelation},
    };
    // clang-format on
};

constinit const Layout PlatformPosition::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 03 00 00 00"), Definition::kItems};

// The elements are those of PlatformPosition, so only the key, with 0A instead of 03 as its
// thirteenth byte, tells the two packs apart.
constinit const Layout SensorAbsolutePosition::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 0A 00 00 00"), Definition::kItems};

// A span of 1800 needs 11 bits before the point, which leaves 4 of the 15 below the top bit: a
// velocity of 10 is coded as 910 * 16 = 14560. The sigmas span only 70, need 7 bits and keep 8.
struct VelocityElements::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {VELOCITY_X,      imapb(2, {-900, 900}, 4)},
        {VELOCITY_Y,      imapb(2, {-900, 900}, 4)},
        {VELOCITY_Z,      imapb(2, {-900, 900}, 4)},
        {SIGMA_X_DOT,     imapb(2, {0, 70}, 8)},
        {SIGMA_Y_DOT,     imapb(2, {0, 70}, 8)},
        {SIGMA_Z_DOT,     imapb(2, {0, 70}, 8)},
        {RHO_X_DOT_Y_DOT, kCorrelation},
        {RHO_X_DOT_Z_DOT, kCorrelation},
        {RHO_Y_DOT_Z_DOT, kCorrelation},
    };
    // clang-format on
};

constinit const Layout PlatformVelocity::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 05 00 00 00"), Definition::kItems};

constinit const Layout SensorAbsoluteVelocity::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 0B 00 00 00"), Definition::kItems};

// `readWith` replaces the factor for reading and leaves the rest of the coding alone.
// 9.3132257462e-10 is 2^-30 rounded to eleven digits, so a pitch of 0, coded as 0x40000000, reads
// back as about 5e-12. Comparisons of values read back need a tolerance.
struct OrientationElements::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {HEADING,       readWith(9.3132257462e-10, imapb(4, {0, 2}, 30))},
        {PITCH,         readWith(9.3132257462e-10, imapb(4, {-1, 1}, 30))},
        {ROLL,          readWith(9.3132257462e-10, imapb(4, {-1, 1}, 30))},
        {SIGMA_HEADING, readWith(7.6293945313e-06, imapb(2, {0, 0.2}, 17))},
        {SIGMA_PITCH,   readWith(7.6293945313e-06, imapb(2, {0, 0.2}, 17))},
        {SIGMA_ROLL,    readWith(7.6293945313e-06, imapb(2, {0, 0.2}, 17))},
        {FIRST_RHO,     kCorrelation},
        {SECOND_RHO,    kCorrelation},
        {THIRD_RHO,     kCorrelation},
    };
    // clang-format on
};

constinit const Layout PlatformOrientation::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 04 00 00 00"), Definition::kItems};

constinit const Layout SensorAbsoluteOrientation::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 10 00 00 00"), Definition::kItems};

// With 14 digits after the point, a rate of -1 is coded as 0, a rate of 0 as 16384 and a rate of 1
// as 32768. The sigmas span half as much, which frees a fifteenth digit.
struct OrientationRateElements::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {HEADING_RATE,                imapb(2, {-1, 1}, 14)},
        {PITCH_RATE,                  imapb(2, {-1, 1}, 14)},
        {ROLL_RATE,                   imapb(2, {-1, 1}, 14)},
        {SIGMA_HEADING_RATE,          imapb(2, {0, 1}, 15)},
        {SIGMA_PITCH_RATE,            imapb(2, {0, 1}, 15)},
        {SIGMA_ROLL_RATE,             imapb(2, {0, 1}, 15)},
        {RHO_HEADING_RATE_PITCH_RATE, kCorrelation},
        {RHO_HEADING_RATE_ROLL_RATE,  kCorrelation},
        {RHO_PITCH_RATE_ROLL_RATE,    kCorrelation},
    };
    // clang-format on
};

constinit const Layout PlatformOrientationRate::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 08 00 00 00"), Definition::kItems};

constinit const Layout SensorAbsoluteOrientationRate::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 09 00 00 00"), Definition::kItems};

// The range is a plain float and has no bounds in its coding, unlike its sigma. With the header
// the pack takes 10 + 4 + 2 + 1 = 17 bytes.
struct SlantRange::Definition {
    // clang-format off
    static constexpr Item kItems[] = {
        {SLANT_RANGE,          floatingPoint(4)},
        {SLANT_RANGE_SIGMA,    imapb(2, {0, 650}, 5)},
        {SLANT_RANGE_PEDIGREE, unsignedInteger(1)},
    };
    // clang-format on
};

constinit const Layout SlantRange::LAYOUT{
    makeKey("06 0E 2B 34 02 05 01 01 0E 01 03 01 06 00 00 00"), Definition::kItems};

}  // namespace quarnel::misb::photogrammetry
