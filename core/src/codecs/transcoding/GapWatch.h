#pragma once

#include <optional>

#include "core/src/codecs/pictures/PictureWatch.h"
#include "quarnel/codecs/VideoDecoder.h"

namespace quarnel::codecs {

/// Finds where lost pictures would have a decoder show others out of order, and one of MPEG-2 lean
/// on wrong ones.
///
///     if (gaps.precedes(packet, offset, losses, decoder)) {
///         endVideo(decoder);  // and take the last pictures
///         gaps.cross(decoder);
///     }
///     decoder.read(...);
class GapWatch {
public:
    /// To be asked about each packet of the video, in order, before the decoder gets it. `losses`
    /// counts those of the stream so far.
    bool precedes(const mpeg2::PESPacket& packet, std::uint64_t offset, std::uint64_t losses,
                  const VideoDecoder& decoder);
    /// Prepares the decoder for that packet.
    void cross(VideoDecoder& decoder);

private:
    bool _isMPEG2 = false;
    std::optional<PictureWatch> _pictures;  ///< From the first packet on.
    std::uint64_t _losses = 0;
};

}  // namespace quarnel::codecs
