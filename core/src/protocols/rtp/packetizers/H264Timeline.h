#pragma once

#include "core/src/protocols/rtp/Bytes.h"
#include "libs/avc/PictureOrder.h"
#include "quarnel/codecs/h264/PictureParameterSet.h"
#include "quarnel/codecs/h264/SequenceParameterSet.h"
#include "quarnel/protocols/rtp/H264VideoPacketizer.h"

namespace quarnel::protocols::rtp {

/// Tells from the headers of H.264 slices where pictures end and when they are shown.
class H264Timeline {
public:
    /// How much of a slice is read to tell which picture it belongs to.
    static constexpr std::size_t kSliceStartLength =
        1 + H264VideoPacketizer::SLICE_HEADER_SIZE_GUESS * 3 / 2;

    H264Timeline(const codecs::h264::SequenceParameterSet& sequence,
                 const codecs::h264::PictureParameterSet& picture, double frameRate);

    /// The starts of the units are enough for both of these.
    bool isAccessUnitFinished(ByteSpan unit, ByteSpan next) const;
    /// Takes the first slice of each picture in turn, and gives its time in 90 kHz ticks. Nothing
    /// for a data partition without a header.
    std::optional<std::uint32_t> advance(ByteSpan slice);
    void restart() { _progress = {}; }

private:
    /// All of it counts modulo 2^32, so that no stream can overflow it.
    struct Progress {
        std::uint32_t base = 0;     ///< The time of the last picture with the order count 0.
        std::uint32_t elapsed = 0;  ///< The duration of the pictures from that one on.
        avc::PictureOrder order;
    };

    std::optional<avc::SlicedPicture> parseSliceHeader(ByteSpan slice) const;

    codecs::h264::SequenceParameterSet _sequence;
    codecs::h264::PictureParameterSet _pictureSet;
    std::uint32_t _frameTicks;
    Progress _progress;
};

}  // namespace quarnel::protocols::rtp
