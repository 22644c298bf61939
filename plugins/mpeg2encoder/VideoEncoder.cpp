/*
 * Translates profile, level, rates and picture structure into the format and options of an
 * MPEG2Encoding, and hands that to the base class to run. The initialize overloads all lead to
 * open, which checks the settings, derives the codec's values from tables and remembers the
 * settings once the start has succeeded. The getters and a later initialize without arguments read
 * those remembered settings. The aspect ratio code and the performance level are kept apart from
 * them and must be set before initialising.
 */
#include "quarnel/thirdparty/mainconcept/mpeg2/VideoEncoder.h"

#include <cmath>

#include "libs/checks/Guarded.h"
#include "plugins/mpeg2encoder/MPEG2Encoding.h"

namespace quarnel::thirdparty::mainconcept::mpeg2 {
namespace {

using plugins::MPEG2Encoding;

constexpr unsigned int kHighestPerformanceLevel = 31;
constexpr unsigned int kDefaultPerformanceLevel = 15;

// ISO/IEC 13818-2 tables 6-4, 8-2 and 8-3, in the order of the enumerations.
constexpr AVRational kFrameRates[] = {{24000, 1001}, {24, 1}, {25, 1},       {30000, 1001},
                                      {30, 1},       {50, 1}, {60000, 1001}, {60, 1}};
constexpr int kProfileIndications[] = {5, 4, 1};
constexpr int kLevelIndications[] = {10, 8, 6, 4};

constexpr int kBufferUnitBits = 16384;
constexpr int kMPEG1BufferUnits = 1023;
/// The VBV size, by profile and level.
constexpr int kBufferUnits[3][4] = {
    {112, 112, 112, 112}, {29, 112, 448, 597}, {149, 149, 597, 746}};

/// Of those that a sequence header and its extension can state.
AVRational nearestFrameRate(double wanted) {
    const auto distance = [&](AVRational rate) { return std::abs(av_q2d(rate) - wanted); };
    AVRational nearest = kFrameRates[0];
    for (const AVRational& rate : kFrameRates) {
        // Tries each table rate times 1 to 4 over 1 to 32. For 15 the first exact match is 25 * 3
        // / 5, and the strict comparison keeps it when 30 * 1 / 2 gives the same value. The lowest
        // rate within reach is 24000/1001 / 32, about 0.75, so anything slower ends up there.
        for (int numerator = 1; numerator <= 4; ++numerator) {
            for (int denominator = 1; denominator <= 32; ++denominator) {
                const AVRational scaled = av_mul_q(rate, {numerator, denominator});
                if (distance(scaled) < distance(nearest)) nearest = scaled;
            }
        }
    }
    return nearest;
}

}  // namespace

VideoEncoder::VideoEncoder() : StreamEncoder(kHighestPerformanceLevel) {}

bool VideoEncoder::initialize() {
    Settings settings = _settings;
    // Keeps the average and returns the other members to their defaults, which drops the limits of
    // an earlier variable rate and makes it constant. Before any successful open, the defaults of
    // Settings are used.
    settings.rates = {.average = _settings.rates.average};
    return open(settings);
}

bool VideoEncoder::initialize(ProfileEnum profile, LevelEnum level, double frameRate,
                              VideoFormatEnum format, const Size& size, unsigned int n,
                              unsigned int m, unsigned int bitRate) {
    // The rate code only fills its place here, since a frame rate in numbers takes precedence over
    // it. The overloads that take such a number leave mpeg1 false, so the scaled rates are used
    // for MPEG-2 alone.
    return open({profile, level, FRAME_RATE_29_97, frameRate, format, size, n, m, {bitRate}});
}

bool VideoEncoder::initialize(ProfileEnum profile, LevelEnum level, FrameRateEnum frameRate,
                              VideoFormatEnum format, const Size& size, unsigned int n,
                              unsigned int m, unsigned int bitRate, bool mpeg1) {
    return open({profile, level, frameRate, std::nullopt, format, size, n, m, {bitRate}, mpeg1});
}

bool VideoEncoder::initialize(VideoFormatEnum format, const Size& size, unsigned int n,
                              unsigned int m, unsigned int bitRate, bool mpeg1) {
    const FrameRateEnum frameRate = format == FORMAT_PAL ? FRAME_RATE_25 : FRAME_RATE_29_97;
    return initialize(PROFILE_MAIN, LEVEL_MAIN, frameRate, format, size, n, m, bitRate, mpeg1);
}

bool VideoEncoder::initialize(ProfileEnum profile, LevelEnum level, double frameRate,
                              VideoFormatEnum format, const Size& size, unsigned int n,
                              unsigned int m, unsigned int averageBitRate,
                              unsigned int maximumBitRate, unsigned int minimumBitRate) {
    // The last member turns off the constant rate, so isValid will compare the three rates.
    const BitRates rates = {averageBitRate, maximumBitRate, minimumBitRate, false};
    return open({profile, level, FRAME_RATE_29_97, frameRate, format, size, n, m, rates});
}

bool VideoEncoder::initialize(ProfileEnum profile, LevelEnum level, FrameRateEnum frameRate,
                              VideoFormatEnum format, const Size& size, unsigned int n,
                              unsigned int m, unsigned int averageBitRate,
                              unsigned int maximumBitRate, unsigned int minimumBitRate,
                              bool mpeg1) {
    const BitRates rates = {averageBitRate, maximumBitRate, minimumBitRate, false};
    return open({profile, level, frameRate, std::nullopt, format, size, n, m, rates, mpeg1});
}

// The enumerations are unsigned, so an upper bound is enough to keep them inside the tables that
// open indexes with them; this check must therefore come first. At a constant rate the limits are
// 0 and are not compared with the average. A frame rate that is not a number fails the comparison
// with 0 and is refused.
bool VideoEncoder::Settings::isValid() const {
    const bool known = profile <= PROFILE_HIGH && level <= LEVEL_HIGH &&
                       frameRateCode <= FRAME_RATE_60 && format <= FORMAT_PAL;
    const bool ratesAgree =
        rates.constant || (rates.minimum <= rates.average && rates.average <= rates.maximum);
    return known && ratesAgree && size.getWidth() >= 16 && size.getHeight() >= 16 && n >= 1 &&
           n <= 128 && m >= 1 && m <= 8 && (!frameRate || (*frameRate > 0 && *frameRate <= 60));
}

bool VideoEncoder::open(const Settings& settings) {
    if (!settings.isValid()) return false;
    const BitRates& rates = settings.rates;
    // Main profile at main level gives 112 units of 16384, or 1,835,008 bits. MPEG-1 ignores
    // profile and level here.
    const int bufferUnits =
        settings.mpeg1 ? kMPEG1BufferUnits : kBufferUnits[settings.profile][settings.level];
    // With anchors m apart there are m - 1 B pictures between them, so m = 3 gives 2. A constant
    // rate has no limits of its own, so the average stands in for the maximum here and for the
    // minimum below.
    const plugins::VideoFormat format = {
        .size = settings.size,
        .frameRate = settings.frameRate ? nearestFrameRate(*settings.frameRate)
                                        : kFrameRates[settings.frameRateCode],
        .keyInterval = settings.n,
        .bPictures = settings.profile == PROFILE_SIMPLE ? 0 : settings.m - 1,
        .bitRate = rates.average,
        .maximumBitRate = rates.constant ? rates.average : rates.maximum,
        .bufferBits = bufferUnits * kBufferUnitBits};
    // The effort is the level as a share of the highest: the default gives 15 / 31, about 0.48.
    // Dividing by a double keeps the fraction, which integers would lose.
    const MPEG2Encoding::Options options = {
        .mpeg1 = settings.mpeg1,
        .profileIndication = kProfileIndications[settings.profile],
        .levelIndication = kLevelIndications[settings.level],
        .pal = settings.format == FORMAT_PAL,
        .aspectRatioCode = _aspectRatioCode,
        .minimumBitRate = rates.constant ? rates.average : rates.minimum,
        .effort = performanceLevel().value_or(kDefaultPerformanceLevel) /
                  double{kHighestPerformanceLevel}};
    // Fails while the encoder is initialised. The settings are stored only afterwards, so a
    // refused call leaves the getters describing the last successful one.
    if (!start(std::make_unique<MPEG2Encoding>(format, options))) return false;
    _settings = settings;
    return true;
}

bool VideoEncoder::encode(const Image& image, std::uint64_t timestamp, const Buffer& userData) {
    return putWithUserData(image, timestamp, userData);
}

bool VideoEncoder::encode(const Image& image, const Buffer& userData) {
    return putWithUserData(image, std::nullopt, userData);
}

bool VideoEncoder::putWithUserData(const Image& image, std::optional<std::uint64_t> timestamp,
                                   const Buffer& userData) {
    return checks::guarded([&] {
        // A unit begins with its own start code, so an empty one means that the user data was
        // rejected. The image is then not encoded at all, rather than encoded without its data.
        const plugins::Bytes unit = MPEG2Encoding::makeUnit(plugins::storedBytes(userData));
        return !unit.empty() && put(image, timestamp, unit);
    });
}

// A rate given in numbers comes back as the caller gave it, not as the nearest one chosen for the
// stream.
double VideoEncoder::getFrameRate() const {
    return _settings.frameRate.value_or(av_q2d(kFrameRates[_settings.frameRateCode]));
}

// The code is copied into the encoding's options by open, so a change after that would not reach
// the stream. It goes into the upper four bits of a header byte, which the range respects. reset
// and initialize leave it as it is.
bool VideoEncoder::setAspectRatioCode(unsigned int code) {
    if (isInitialized() || code < 1 || code > 14) return false;
    _aspectRatioCode = code;
    return true;
}

}  // namespace quarnel::thirdparty::mainconcept::mpeg2
