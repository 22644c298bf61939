#include "plugins/mpeg2encoder/MPEG2Encoding.h"

namespace quarnel::plugins {
namespace {

// ISO/IEC 13818-2 table 6-1.
constexpr std::uint8_t kFirstSliceCode = 0x01;
constexpr std::uint8_t kUserDataCode = 0xB2;
constexpr std::uint8_t kSequenceHeaderCode = 0xB3;
constexpr std::uint8_t kSequenceEnd[] = {0, 0, 1, 0xB7};

/// From the start code of a sequence header to the byte that begins with the aspect ratio.
constexpr std::size_t kAspectRatioOffset = 7;

}  // namespace

MPEG2Encoding::MPEG2Encoding(const VideoFormat& format, const Options& options)
    : MPEGEncoding(options.mpeg1 ? "mpeg1video" : "mpeg2video", format, options.minimumBitRate,
                   options.effort),
      _options(options) {}

Bytes MPEG2Encoding::makeUnit(ByteSpan data) {
    if (find(data, kStartCode)) return {};
    Bytes unit = {0, 0, 1, kUserDataCode};
    append(unit, data);
    return unit;
}

bool MPEG2Encoding::configure(AVCodecContext& context) {
    if (!MPEGEncoding::configure(context)) return false;
    // Or libavcodec would write frame rate codes and sizes that the standard reserves or forbids.
    context.strict_std_compliance = FF_COMPLIANCE_NORMAL;
    if (_options.mpeg1) return true;
    context.profile = _options.profileIndication;
    context.level = _options.levelIndication;
    return setOption("seq_disp_ext", "always") &&
           setOption("video_format", _options.pal ? "pal" : "ntsc");
}

void MPEG2Encoding::edit(Bytes& picture, ByteSpan insert) {
    const auto slice = findUnit(picture, [](std::uint8_t code) { return code == kFirstSliceCode; });
    if (!slice) return;
    const auto header = findUnit(ByteSpan(picture).first(*slice),
                                 [](std::uint8_t code) { return code == kSequenceHeaderCode; });
    if (header) {  // libavcodec would derive the code from a ratio, and cannot reach every one
        std::uint8_t& codes = picture[*header + kAspectRatioOffset];
        codes = _options.aspectRatioCode << 4 | (codes & 0x0F);
    }
    picture.insert(picture.begin() + *slice, insert.begin(), insert.end());
    picture.insert(picture.end(), stuffingAfter(picture.size()), 0);
}

ByteSpan MPEG2Encoding::trailer() const {
    return kSequenceEnd;
}

}  // namespace quarnel::plugins
