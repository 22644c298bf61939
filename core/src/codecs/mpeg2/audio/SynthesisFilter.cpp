#include "core/src/codecs/mpeg2/audio/SynthesisFilter.h"

#include "core/src/codecs/mpeg2/audio/CosineTransform.h"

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

constexpr auto kWindow = [] {
    std::array<double, 512> window;
    for (std::size_t i = 0; i < window.size(); ++i) {
        window[i] = kLowPass[i <= 256 ? i : 512 - i] / (i / 64 % 2 ? -65536.0 : 65536.0);
    }
    return window;
}();

/// A 32-point DCT-II, as two of half the size.
SubbandSamples transform(const SubbandSamples& input) {
    constexpr std::size_t kHalf = kSubbands / 2;
    static const CosineTransform<kHalf> toEven(2, 0, 64);
    static const CosineTransform<kHalf> toOdd(2, 1, 64);

    double sums[kHalf];
    double differences[kHalf];
    for (std::size_t k = 0; k < kHalf; ++k) {
        sums[k] = input[k] + input[kSubbands - 1 - k];
        differences[k] = input[k] - input[kSubbands - 1 - k];
    }
    const auto even = toEven(sums);
    const auto odd = toOdd(differences);

    SubbandSamples output;
    for (std::size_t n = 0; n < kHalf; ++n) {
        output[2 * n] = even[n];
        output[2 * n + 1] = odd[n];
    }
    return output;
}

/// The standard's 64 x 32 matrixing holds each value of the DCT twice.
void unfold(const SubbandSamples& cosines, std::array<double, 2 * kSubbands>& v) {
    for (std::size_t i = 0; i < 16; ++i) v[i] = cosines[16 + i];
    v[16] = 0;
    for (std::size_t i = 17; i < 48; ++i) v[i] = -cosines[48 - i];
    for (std::size_t i = 48; i < 64; ++i) v[i] = -cosines[i - 48];
}

}  // namespace

SubbandSamples SynthesisFilter::synthesize(const SubbandSamples& subbands) {
    _newest = (_newest + kTaps - 1) % kTaps;
    unfold(transform(subbands), _history[_newest]);

    SubbandSamples sound{};
    for (std::size_t age = 0; age < kTaps; ++age) {
        const double* half = &_history[(_newest + age) % kTaps][age % 2 * kSubbands];
        for (std::size_t j = 0; j < kSubbands; ++j)
            sound[j] += kWindow[age * kSubbands + j] * half[j];
    }
    return sound;
}

}  // namespace quarnel::codecs::mpeg2
