/*
 * Turns 32 subband samples at a time into 32 sound samples of one channel. Each call transforms
 * the subbands, spreads the result into a 64-value vector held as two halves, and stores it in a
 * ring of the last 16 vectors. The output is then a windowed sum over one half of each stored
 * vector. The ring carries over from call to call, so a channel needs its own object and its
 * blocks in playing order.
 */
#include "core/src/codecs/mpeg2/audio/SynthesisFilter.h"

#include <cmath>
#include <numbers>

namespace quarnel::codecs::mpeg2 {
namespace {

// The low-pass filter behind the window D of ISO/IEC 11172-3 table 3-B.3, up to its centre and in
// units of 2^-16. D is this filter with every second run of 64 values negated.
// clang-format off
constexpr int kLowPass[257] = {
         0,     -1,     -1,     -1,     -1,     -1,     -1,     -2,
        -2,     -2,     -2,     -3,     -3,     -4,     -4,     -5,
        -5,     -6,     -7,     -7,     -8,     -9,    -10,    -11,
       -13,    -14,    -16,    -17,    -19,    -21,    -24,    -26,
       -29,    -31,    -35,    -38,    -41,    -45,    -49,    -53,
       -58,    -63,    -68,    -73,    -79,    -85,    -91,    -97,
      -104,   -111,   -117,   -125,   -132,   -139,   -147,   -154,
      -161,   -169,   -176,   -183,   -190,   -196,   -202,   -208,
      -213,   -218,   -222,   -225,   -227,   -228,   -228,   -227,
      -224,   -221,   -215,   -208,   -200,   -189,   -177,   -163,
      -146,   -127,   -106,    -83,    -57,    -29,      2,     36,
        72,    111,    153,    197,    244,    294,    347,    401,
       459,    519,    581,    645,    711,    779,    848,    919,
       991,   1064,   1137,   1210,   1283,   1356,   1428,   1498,
      1567,   1634,   1698,   1759,   1817,   1870,   1919,   1962,
      2001,   2032,   2057,   2075,   2085,   2087,   2080,   2063,
      2037,   2000,   1952,   1893,   1822,   1739,   1644,   1535,
      1414,   1280,   1131,    970,    794,    605,    402,    185,
       -45,   -288,   -545,   -814,  -1095,  -1388,  -1692,  -2006,
     -2330,  -2663,  -3004,  -3351,  -3705,  -4063,  -4425,  -4788,
     -5153,  -5517,  -5879,  -6237,  -6589,  -6935,  -7271,  -7597,
     -7910,  -8209,  -8491,  -8755,  -8998,  -9219,  -9416,  -9585,
     -9727,  -9838,  -9916,  -9959,  -9966,  -9935,  -9863,  -9750,
     -9592,  -9389,  -9139,  -8840,  -8492,  -8092,  -7640,  -7134,
     -6574,  -5959,  -5288,  -4561,  -3776,  -2935,  -2037,  -1082,
       -70,    998,   2122,   3300,   4533,   5818,   7154,   8540,
      9975,  11455,  12980,  14548,  16155,  17799,  19478,  21189,
     22929,  24694,  26482,  28289,  30112,  31947,  33791,  35640,
     37489,  39336,  41176,  43006,  44821,  46617,  48390,  50137,
     51853,  53534,  55178,  56778,  58333,  59838,  61289,  62684,
     64019,  65290,  66494,  67629,  68692,  69679,  70590,  71420,
     72169,  72835,  73415,  73908,  74313,  74630,  74856,  74992,
     75038,
};
// clang-format on

/// D, scaled to samples of 16 bits.
constexpr auto kWindow = [] {
    std::array<SubbandSamples, 16> window{};
    for (std::size_t i = 0; i < 512; ++i) {
        // The filter is symmetric about entry 256, so entry 300 reads kLowPass[212]. Units of
        // 2^-16 times a full scale of 32768 leave a factor of one half. Odd runs of 64 change
        // sign: entries 64 to 127 do, 128 to 191 do not.
        window[i / kSubbands][i % kSubbands] =
            kLowPass[i <= 256 ? i : 512 - i] / (i / 64 % 2 ? -2.0 : 2.0);
    }
    return window;
}();

/// A 32-point DCT-II.
SubbandSamples transform(const SubbandSamples& input) {
    // Row k is the share of subband k in the 32 outputs. The table is computed on the first call
    // and then shared by all channels.
    static const auto basis = [] {
        std::array<SubbandSamples, kSubbands> rows;
        for (std::size_t k = 0; k < kSubbands; ++k) {
            for (std::size_t n = 0; n < kSubbands; ++n) {
                rows[k][n] = std::cos(std::numbers::pi * (2 * k + 1) * n / 64);
            }
        }
        return rows;
    }();
    SubbandSamples output;
    combineRows(input.data(), basis, {&output, 1});
    return output;
}

/// The standard's 64 x 32 matrixing holds each value of the DCT twice.
void unfold(const SubbandSamples& cosines, SubbandSamples (&v)[2]) {
    // Entry i of the 64 is the cosine sum at 16 + i, which the DCT holds directly up to 31.
    for (std::size_t i = 0; i < 16; ++i) v[0][i] = cosines[16 + i];
    // At 32 each cosine is taken at an odd multiple of pi/2, hence zero.
    v[0][16] = 0;
    // Beyond 32 the sums mirror with opposite sign: entry 17, at 33, is minus the sum at 31.
    for (std::size_t i = 17; i < 32; ++i) v[0][i] = -cosines[48 - i];
    for (std::size_t i = 0; i < 16; ++i) v[1][i] = -cosines[16 - i];
    for (std::size_t i = 16; i < 32; ++i) v[1][i] = -cosines[i - 16];
}

}  // namespace

void SynthesisFilter::synthesize(const SubbandSamples& subbands, std::int16_t* sound,
                                 std::size_t stride) {
    // Stepping back, as from 0 to 15, overwrites the oldest vector and leaves the one of age n at
    // _newest + n.
    _newest = (_newest + kTaps - 1) % kTaps;
    unfold(transform(subbands), _history[_newest]);

    const SubbandSamples* halves[kTaps];
    for (std::size_t age = 0; age < kTaps; ++age) {
        // Even ages supply their first half and odd ages their second, one for each row of the
        // window.
        halves[age] = &_history[(_newest + age) % kTaps][age % 2];
    }
    applyWindow(kWindow, halves, sound, stride);
}

}  // namespace quarnel::codecs::mpeg2
