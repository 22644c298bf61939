/*
 * Encodes MPEG-4 Visual through libavcodec and touches up each picture that comes out. Every
 * initialize ends in open, which checks the settings, translates them into a VideoFormat and
 * starts an MPEG4Encoding; the settings are remembered only once that has worked. The encoding
 * declares profile and level before the codec opens, then adds the colour description and any
 * stuffing to the finished pictures. Aspect ratios have to be set before initialize.
 */
#include "quarnel/thirdparty/mainconcept/mpeg4/VideoEncoder.h"

#include <algorithm>
#include <utility>

#include "libs/bytes/BitWriter.h"
#include "plugins/libav/encoding/MPEGEncoding.h"
#include "plugins/support/AspectRatios.h"

namespace quarnel::thirdparty::mainconcept::mpeg4 {
namespace {

constexpr unsigned int kHighestPerformanceLevel = 15;
constexpr unsigned int kDefaultPerformanceLevel = 9;
constexpr int kFinestTimeResolution = 65535;

/// profile_and_level_indication (ISO/IEC 14496-2 table G-1) of each video type.
constexpr std::uint8_t kIndications[] = {0x08, 0x09, 0x01, 0x02, 0x03, 0x04, 0x05,
                                         0xF0, 0xF1, 0xF2, 0xF3, 0xF4, 0xF5};

/// Says in the visual object header that the samples are those of BT.601, which libavcodec leaves
/// out: without it, players take high definition for BT.709 (ISO/IEC 14496-2, 6.2.2).
void declareColors(plugins::Bytes& picture) {
    constexpr std::uint8_t kVisualObjectCode = 0xB5;
    constexpr std::size_t kBytesBefore = plugins::kStartCodeLength + 2;  // code, version, priority
    constexpr int kVideoObject = 1, kUnspecified = 2, kBT601 = 6, kUnspecifiedFormat = 5;
    const auto header =
        plugins::findUnit(picture, [](std::uint8_t code) { return code == kVisualObjectCode; });
    // Pictures without a visual object header stay as they are.
    if (!header) return;

    plugins::Bytes signal;
    // The fields take 35 bits. The last zero and the ones that fill up the byte are the standard's
    // own stuffing, which brings them to 5 bytes.
    bytes::BitWriter(signal)
        .write(4, kVideoObject)
        .flag(true)  // video_signal_type
        .write(3, kUnspecifiedFormat)
        .flag(false)  // video_range
        .flag(true)   // colour_description
        .write(8, kUnspecified)
        .write(8, kUnspecified)
        .write(8, kBT601)
        .flag(false)
        .alignToByte(true);
    // This one byte held the object type, the cleared signal flag and stuffing. Five bytes take
    // its place, so the picture grows by four.
    const auto old = picture.begin() + *header + kBytesBefore;
    picture.insert(picture.erase(old), signal.begin(), signal.end());
}

class MPEG4Encoding : public plugins::MPEGEncoding {
public:
    MPEG4Encoding(const plugins::VideoFormat& format, std::uint8_t indication,
                  std::int64_t minimumBitRate, double effort)
        : MPEGEncoding("mpeg4", format, minimumBitRate, effort), _indication(indication) {}

private:
    bool configure(AVCodecContext& context) override {
        // The indication holds the profile in its upper four bits and the level in the lower: 0xF5
        // becomes profile 15, level 5.
        context.profile = _indication >> 4;
        context.level = _indication & 0x0F;
        return MPEGEncoding::configure(context);
    }

    /// The stuffing goes before the next picture. Behind its own, parsers would take its start code
    /// for the next picture's first, and give that the wrong timestamp.
    void edit(plugins::Bytes& picture, plugins::ByteSpan) override {
        declareColors(picture);
        constexpr std::uint8_t kStuffingStartCode[] = {0, 0, 1, 0xC3};
        // Swaps the bytes owed by the previous picture for those this one will owe. The size is
        // taken after declareColors has lengthened the picture, but before the older stuffing goes
        // in front. If the first picture owes 100 bytes, they open the second; the first itself
        // gets none.
        const std::size_t length = std::exchange(_stuffing, stuffingAfter(picture.size()));
        // Fewer than four bytes cannot hold the start code, so nothing is inserted.
        if (length < sizeof kStuffingStartCode) return;
        plugins::Bytes stuffing(length, 0xFF);
        std::ranges::copy(kStuffingStartCode, stuffing.begin());
        picture.insert(picture.begin(), stuffing.begin(), stuffing.end());
    }

    std::uint8_t _indication;
    std::size_t _stuffing = 0;  ///< The bytes due after the last picture.
};

}  // namespace

VideoEncoder::VideoEncoder() : StreamEncoder(kHighestPerformanceLevel) {}

// Until another initialize has succeeded, these are the defaults of Settings.
bool VideoEncoder::initialize() {
    return open(_settings);
}

bool VideoEncoder::initialize(VideoTypeEnum type, const Size& size, double frameRate) {
    return open({type, size, frameRate});
}

bool VideoEncoder::initialize(VideoTypeEnum type, const Size& size, unsigned int groupLength,
                              unsigned int bVOPCount, unsigned int bitRate, double frameRate) {
    // Target and maximum are the same rate here, and open makes it the minimum as well.
    return open({type, size, frameRate, groupLength, bVOPCount, true, bitRate, bitRate});
}

bool VideoEncoder::initialize(VideoTypeEnum type, const Size& size, unsigned int groupLength,
                              unsigned int bVOPCount, unsigned int targetBitRate,
                              unsigned int maximumBitRate, double frameRate) {
    return open(
        {type, size, frameRate, groupLength, bVOPCount, false, targetBitRate, maximumBitRate});
}

// The check on type also keeps the index into kIndications within its 13 entries.
bool VideoEncoder::Settings::isValid() const {
    return type < std::size(kIndications) && size.getWidth() <= 1920 && size.getHeight() <= 1080 &&
           groupLength > 0 && bVOPCount <= 3 && maximumBitRate >= targetBitRate;
}

bool VideoEncoder::open(const Settings& settings) {
    if (!settings.isValid()) return false;
    // The limit keeps both parts of the frame rate within 16 bits, as the tick rate in the stream
    // has no more: 29.97 becomes 2997/100. Simple profile types get no B-pictures whatever was
    // asked, though getBVOPCount still reports the number asked for. The buffer holds one second
    // at the maximum rate.
    const plugins::VideoFormat format = {
        .size = settings.size,
        .frameRate = av_d2q(settings.frameRate, kFinestTimeResolution),
        .keyInterval = settings.groupLength,
        .bPictures = settings.type < ADVANCED_SIMPLE_L0 ? 0 : settings.bVOPCount,
        .sampleAspectRatio = _pixelAspectRatio,
        .bitRate = settings.targetBitRate,
        .maximumBitRate = settings.maximumBitRate,
        .bufferBits = settings.maximumBitRate};
    const unsigned int minimumBitRate = settings.constantBitRate ? settings.targetBitRate : 0;
    // The default gives 9 / 15 = 0.6. The double in the divisor prevents an integer division,
    // which would yield 0 for levels below 15.
    const double effort =
        performanceLevel().value_or(kDefaultPerformanceLevel) / double{kHighestPerformanceLevel};
    if (!start(std::make_unique<MPEG4Encoding>(format, kIndications[settings.type], minimumBitRate,
                                               effort))) {
        return false;
    }
    // After a failure the previous settings remain, for the getters and for initialize without
    // arguments.
    _settings = settings;
    return true;
}

bool VideoEncoder::setAspectRatioCode(unsigned int code) {
    const bool named = code >= 1 && code <= plugins::kLastMPEG4AspectRatio;
    if (isInitialized() || (!named && code != plugins::kExtendedAspectRatio)) return false;
    _aspectRatioCode = code;
    // The extended code leaves the ratio as it was, for setPixelAspectRatio to replace.
    if (named) _pixelAspectRatio = plugins::sampleAspectRatio(code);
    return true;
}

bool VideoEncoder::setPixelAspectRatio(const Size& ratio) {
    // Also turns the call away once the encoder is initialised, before the ratio changes.
    if (!setAspectRatioCode(plugins::kExtendedAspectRatio)) return false;
    _pixelAspectRatio = ratio;
    return true;
}

}  // namespace quarnel::thirdparty::mainconcept::mpeg4
