/*
 * Sets up libx264 through libavcodec and puts the caller's SEI messages into the coded pictures.
 * `configure` checks the format and level first, then turns the options into a preset, a profile
 * and a parameter string. `makeUnit` codes one message as a NAL unit with its start code, and
 * `edit` places the caller's bytes in front of the first slice of a picture.
 */
#include "plugins/h264encoder/H264Encoding.h"

#include <algorithm>

#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::plugins {
namespace {

using codecs::h264::NALU;

struct Profile {
    const char* name;
    const char* tools;  ///< Named, since libx264 signals the lowest profile that has those in use.
};

// Indexed by `_options.profile`, so the order matters. Main and high ask for CABAC outright, as
// the fastest preset turns it off.
constexpr Profile kProfiles[] = {
    {"baseline", "cabac=0:8x8dct=0"}, {"main", "cabac=1:8x8dct=0"}, {"high", "cabac=1:8x8dct=1"}};

// Indexed by the performance level, from fastest to slowest. A list shorter than the array would
// leave null pointers at its end.
constexpr const char* kPresetOfLevel[H264Encoding::kHighestPerformanceLevel + 1] = {
    "ultrafast", "ultrafast", "ultrafast", "superfast", "superfast", "superfast",
    "veryfast",  "veryfast",  "veryfast",  "veryfast",  "faster",    "fast",
    "medium",    "slow",      "slower",    "veryslow"};

constexpr const char* kFixedStructure = ":scenecut=0:b-adapt=0:b-pyramid=none:aud=1";

/// Checked here, as libavcodec leaks memory when libx264 refuses its settings.
bool isAcceptable(const VideoFormat& format, unsigned int level) {
    constexpr unsigned int kLevels[] = {9,  10, 11, 12, 13, 20, 21, 22, 30, 31,
                                        32, 40, 41, 42, 50, 51, 52, 60, 61, 62};
    return std::ranges::count(kLevels, level) > 0 && format.bitRate >= 1000 &&
           format.size.getWidth() % 2 == 0 && format.size.getHeight() % 2 == 0;
}

// H.264 clause 7.3.2.3.1.
void appendNumber(Bytes& rbsp, std::size_t number) {
    // One 0xFF for each full 255, then the rest: 600 becomes 0xFF 0xFF 0x5A. The last byte is
    // written even when it is 0, so 255 becomes 0xFF 0x00.
    rbsp.insert(rbsp.end(), number / 0xFF, 0xFF);
    rbsp.push_back(number % 0xFF);
}

}  // namespace

Bytes H264Encoding::makeUnit(const codecs::h264::SEIMessage& message) {
    constexpr std::uint8_t kTrailingBits = 0x80;
    Buffer payload;
    message.getPayload(payload);

    Bytes rbsp = {NALU::SEI};
    appendNumber(rbsp, message.getType());
    appendNumber(rbsp, message.getPayloadSize());
    append(rbsp, storedBytes(payload));
    rbsp.push_back(kTrailingBits);

    NALU unit;
    unit.set(rbsp.data(), rbsp.size(), true);
    Buffer escaped;
    writeBytes(escaped, kStartCode);
    unit.get(escaped, true);
    return storedBytes(escaped);
}

bool H264Encoding::configure(AVCodecContext& context) {
    if (!isAcceptable(format(), _options.level)) return false;
    const Profile& profile = kProfiles[_options.profile];
    context.level = static_cast<int>(_options.level);
    // Frame threads hold pictures back while they work side by side, so low delay splits each
    // picture into slices instead. B pictures would add a wait for later ones.
    context.thread_type = _options.lowDelay ? FF_THREAD_SLICE : FF_THREAD_FRAME;
    if (_options.lowDelay) context.max_b_frames = 0;

    std::string parameters = std::string(profile.tools) + kFixedStructure;
    if (_options.constantBitRate) parameters += ":filler=1";
    if (_options.fixedFrameRate) parameters += ":force-cfr=1";
    return setOption("preset", kPresetOfLevel[_options.performanceLevel]) &&
           setOption("profile", profile.name) && setOption("forced-idr", "1") &&
           setOption("x264-params", parameters) &&
           (!_options.lowDelay || setOption("tune", "zerolatency"));
}

// The only SEI unit that libx264 writes here is its banner, which readers would take for the
// caller's user data. So the caller's unit replaces all that lies between it and the first slice.
void H264Encoding::edit(Bytes& picture, ByteSpan insert) {
    const auto slice = findUnit(picture, [](std::uint8_t header) {
        // The low five bits hold the unit type. The bits above vary between slices with
        // nal_ref_idc.
        return (header & 0x1F) == NALU::NON_IDR_SLICE || (header & 0x1F) == NALU::IDR_SLICE;
    });
    if (!slice) return;
    // Only the bytes before the slice are searched. Without a banner the range to erase is empty,
    // and the insert still goes right before the slice.
    const auto banner = findUnit(ByteSpan(picture).first(*slice),
                                 [](std::uint8_t header) { return header == NALU::SEI; });
    const auto place =
        picture.erase(picture.begin() + banner.value_or(*slice), picture.begin() + *slice);
    picture.insert(place, insert.begin(), insert.end());
}

}  // namespace quarnel::plugins
