/*
 * Passes each video packet to a PictureWatch, tells whether the decoder has to be prepared before
 * it reads that packet, and resets an MPEG-2 decoder there.
 */
#include "core/src/codecs/transcoding/GapWatch.h"

#include <utility>

#include "quarnel/codecs/mpeg2/video/VideoDecoder.h"

namespace quarnel::codecs {

bool GapWatch::precedes(const mpeg2::PESPacket& packet, std::uint64_t offset, std::uint64_t losses,
                        const VideoDecoder& decoder) {
    if (!_pictures) {
        _isMPEG2 = dynamic_cast<const mpeg2::VideoDecoder*>(&decoder);
        _pictures.emplace(_isMPEG2 ? VideoCodec::MPEG2 : VideoCodec::H264);
        // The baseline, so that losses from before the first packet do not count as a gap.
        _losses = losses;
    }
    const std::optional<std::uint64_t> pts = packet.hasPresentationTimestamp()
                                                 ? std::optional(packet.getPresentationTimestamp())
                                                 : std::nullopt;
    _pictures->follow(packet, offset, pts, losses != std::exchange(_losses, losses));
    return _isMPEG2 ? _pictures->lacksReference() : _pictures->followsGap();
}

void GapWatch::cross(VideoDecoder& decoder) {
    if (!_isMPEG2) return;
    // Saved first, so that the setting holds whatever the reset does to it.
    const unsigned int framesToSkip = decoder.getFramesToSkip();
    decoder.reset();
    decoder.setFramesToSkip(framesToSkip);
    _pictures->beginAnew();
}

}  // namespace quarnel::codecs
