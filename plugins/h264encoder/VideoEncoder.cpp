/*
 * Turns the presets and the explicit settings into one `Settings` value, and from that builds the
 * format and options that start a libx264 encoding. Each public `initialize` ends in `open`, which
 * stores the settings only once `start` has succeeded, so the getters keep their former values
 * after a failure. The aspect ratio and the low delay flag are members read by `open`, so they
 * must be set before it runs. Pictures that carry a message go through `putWithMessage`, which
 * makes the SEI unit and hands it to `put` together with the image.
 */
#include "quarnel/thirdparty/mainconcept/h264/VideoEncoder.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "libs/checks/Guarded.h"
#include "plugins/h264encoder/H264Encoding.h"
#include "plugins/support/AspectRatios.h"

namespace quarnel::thirdparty::mainconcept::h264 {
namespace {

using codecs::h264::SEIMessage;
using plugins::H264Encoding;

constexpr double kNTSCRate = 30000.0 / 1001;
constexpr double kPALRate = 25;
constexpr unsigned int kDefaultPerformanceLevel = 9;
constexpr unsigned int kMostBPictures = 16;
constexpr unsigned int kRegisteredUserData = 4;
constexpr unsigned int kUnregisteredUserData = 5;

// A reordering delay of 1 means no B pictures, and 3 means two in a row. The width serves both
// formats, while the height depends on the format.
struct Preset {
    VideoEncoder::ProfileEnum profile;
    unsigned int level, reorderingDelay;
    unsigned int width, ntscHeight, palHeight;
    unsigned int kilobits, maximumKilobits;  ///< A second; equal for a constant rate.
};

using enum VideoEncoder::ProfileEnum;
// Indexed by `VideoTypeEnum`, so the rows must stay in the order of its values. For example,
// `TYPE_D1` in PAL gives 720 by 576 at 25 frames a second, with 3,000,000 bits on average and
// 6,000,000 at most.
constexpr Preset kPresets[] = {
    {PROFILE_BASELINE, 13, 1, 320, 240, 240, 600, 600},      // TYPE_BASELINE
    {PROFILE_MAIN, 20, 3, 352, 240, 288, 1150, 1150},        // TYPE_CIF
    {PROFILE_MAIN, 31, 3, 720, 480, 576, 3000, 3000},        // TYPE_MAIN
    {PROFILE_MAIN, 30, 3, 480, 480, 576, 1500, 2500},        // TYPE_TWO_THIRDS_D1
    {PROFILE_MAIN, 30, 3, 720, 480, 576, 3000, 6000},        // TYPE_D1
    {PROFILE_HIGH, 40, 3, 1920, 1080, 1080, 8000, 8000},     // TYPE_HIGH
    {PROFILE_HIGH, 31, 3, 720, 480, 576, 6000, 9000},        // TYPE_DISC_SD
    {PROFILE_HIGH, 41, 3, 1920, 1080, 1080, 20000, 30000},   // TYPE_DISC_HD
    {PROFILE_HIGH, 40, 3, 1440, 1080, 1080, 10000, 10000},   // TYPE_BROADCAST_HD
    {PROFILE_BASELINE, 11, 1, 176, 144, 144, 128, 192},      // TYPE_MOBILE
    {PROFILE_HIGH, 31, 3, 1280, 720, 720, 5000, 10000},      // TYPE_720P
    {PROFILE_HIGH, 40, 3, 1920, 1080, 1080, 10000, 20000}};  // TYPE_1080P

}  // namespace

VideoEncoder::VideoEncoder() : StreamEncoder(H264Encoding::kHighestPerformanceLevel) {}

bool VideoEncoder::initialize() {
    return _usesVideoType ? initialize(_videoType, _videoFormat) : initializeExplicitly(_settings);
}

// Both enums are checked because a caller can cast any number to them, and the type is used as an
// index. No IDR interval is given to `open`, so a preset has the 15 of `Settings`. The type and
// format are remembered last, so that a failed call does not change what the plain `initialize`
// repeats.
bool VideoEncoder::initialize(VideoTypeEnum type, VideoFormatEnum format) {
    if (type >= std::size(kPresets) || format > FORMAT_PAL) return false;
    const Preset& preset = kPresets[type];
    const bool pal = format == FORMAT_PAL;
    if (!open({.profile = preset.profile,
               .level = preset.level,
               .reorderingDelay = preset.reorderingDelay,
               .size = Size(preset.width, pal ? preset.palHeight : preset.ntscHeight),
               .frameRate = pal ? kPALRate : kNTSCRate,
               .constantBitRate = preset.kilobits == preset.maximumKilobits,
               .bitRate = 1000 * preset.kilobits,
               .maximumBitRate = 1000 * preset.maximumKilobits})) {
        return false;
    }
    _usesVideoType = true;
    _videoType = type;
    _videoFormat = format;
    return true;
}

bool VideoEncoder::initialize(ProfileEnum profile, unsigned int level, unsigned int idrInterval,
                              unsigned int reorderingDelay, const Size& size, double frameRate,
                              unsigned int bitRate) {
    // The maximum is told as twice the rate, but `open` ignores it when the rate is constant.
    // Halving `UINT_MAX` first keeps the doubling from wrapping round.
    return initializeExplicitly({profile, level, idrInterval, reorderingDelay, size, frameRate,
                                 true, bitRate, 2 * std::min(bitRate, UINT_MAX / 2)});
}

bool VideoEncoder::initialize(ProfileEnum profile, unsigned int level, unsigned int idrInterval,
                              unsigned int reorderingDelay, const Size& size, double frameRate,
                              unsigned int bitRate, unsigned int maximumBitRate) {
    return initializeExplicitly({profile, level, idrInterval, reorderingDelay, size, frameRate,
                                 false, bitRate, maximumBitRate});
}

// A delay of 17 is the largest accepted, as it stands for 16 B pictures. A maximum below the
// average is refused only for a variable rate. `settings` may be `_settings` itself, when the last
// form is repeated.
bool VideoEncoder::initializeExplicitly(const Settings& settings) {
    if (settings.profile > PROFILE_HIGH || settings.reorderingDelay > kMostBPictures + 1) {
        return false;
    }
    if (!settings.constantBitRate && settings.maximumBitRate < settings.bitRate) return false;
    if (!open(settings)) return false;
    _usesVideoType = false;
    _videoFormat = FORMAT_NTSC;
    return true;
}

// A rate of 0 is encoded with NTSC timing but marked as not fixed. `_settings` keeps the 0, so
// `getFrameRate` tells it and a repeated `initialize` acts the same way.
bool VideoEncoder::open(const Settings& settings) {
    const bool fixedFrameRate = settings.frameRate > 0;
    const double frameRate = fixedFrameRate ? settings.frameRate : kNTSCRate;
    const std::int64_t peak = settings.constantBitRate ? settings.bitRate : settings.maximumBitRate;
    const plugins::VideoFormat format = {
        .size = settings.size,
        .frameRate = av_d2q(frameRate, 1'001'000),
        .keyInterval = settings.idrInterval,
        .bPictures = std::max(settings.reorderingDelay, 1u) - 1,
        .sampleAspectRatio = _sampleAspectRatio,
        .bitRate = settings.bitRate,
        .maximumBitRate = peak,
        .bufferBits = std::llround(peak * std::max(1.0, 8 / frameRate)),  // a second, or 8 frames
        .fit = plugins::FramePreparer::Fit::Decimate};
    const H264Encoding::Options options = {
        .profile = settings.profile,
        .level = settings.level,
        .performanceLevel = performanceLevel().value_or(kDefaultPerformanceLevel),
        .constantBitRate = settings.constantBitRate,
        .fixedFrameRate = fixedFrameRate,
        .lowDelay = _lowDelay};
    if (!start(std::make_unique<H264Encoding>(format, options))) return false;
    _settings = settings;
    return true;
}

bool VideoEncoder::encode(const Image& image, std::uint64_t timestamp, const SEIMessage& message) {
    return putWithMessage(image, timestamp, message);
}

bool VideoEncoder::encode(const Image& image, const SEIMessage& message) {
    return putWithMessage(image, std::nullopt, message);
}

// Other message types are refused before the image is touched. Without a timestamp, `put` receives
// an empty optional.
bool VideoEncoder::putWithMessage(const Image& image, std::optional<std::uint64_t> timestamp,
                                  const SEIMessage& message) {
    if (message.getType() != kRegisteredUserData && message.getType() != kUnregisteredUserData) {
        return false;
    }
    return checks::guarded([&] { return put(image, timestamp, H264Encoding::makeUnit(message)); });
}

// Codes above the extended one are stored as the extended one. That code has no ratio of its own,
// so the ratio in numbers stays as it was.
bool VideoEncoder::setAspectRatioCode(unsigned int code) {
    if (isInitialized()) return false;
    _aspectRatioCode = std::min(code, plugins::kExtendedAspectRatio);
    if (code < plugins::kExtendedAspectRatio) _sampleAspectRatio = plugins::sampleAspectRatio(code);
    return true;
}

bool VideoEncoder::setSampleAspectRatio(const Size& ratio) {
    // Goes through the other setter first, which refuses once initialised and marks the ratio as
    // given in numbers.
    if (!setAspectRatioCode(plugins::kExtendedAspectRatio)) return false;
    _sampleAspectRatio = ratio;
    return true;
}

}  // namespace quarnel::thirdparty::mainconcept::h264
