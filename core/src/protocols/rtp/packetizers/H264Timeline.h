#pragma once

#include "core/src/protocols/rtp/Bytes.h"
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
    /// What all slices of a picture agree in (H.264 clause 7.4.1.2.4). Absent elements are 0.
    struct Picture {
        bool isReference = false;
        bool isIDR = false;
        std::uint32_t parameterSetID = 0;
        std::uint32_t frameNumber = 0;
        bool isField = false;
        bool isBottomField = false;
        std::uint32_t idrID = 0;
        std::uint32_t orderLSB = 0;
        std::int32_t orderDelta = 0;
        std::int32_t bottomOrderDelta = 0;

        bool operator==(const Picture&) const = default;
    };

    /// All of it counts modulo 2^32, so that no stream can overflow it.
    struct Progress {
        std::uint32_t base = 0;     ///< The time of the last picture with the order count 0.
        std::uint32_t elapsed = 0;  ///< The duration of the pictures from that one on.
        std::uint32_t orderLSB = 0;
        std::uint32_t orderMSB = 0;
        std::uint32_t frameNumber = 0;
        std::uint32_t frameNumberOffset = 0;
    };

    std::optional<Picture> parseSliceHeader(ByteSpan slice) const;
    std::int32_t deriveOrderCount(const Picture& picture);
    std::uint32_t unwrapOrderLSB(const Picture& picture);
    std::uint32_t unwrapFrameNumber(const Picture& picture);
    std::uint32_t expectOrderCount(std::uint32_t frame, bool isReference) const;

    codecs::h264::SequenceParameterSet _sequence;
    std::vector<std::int32_t> _cycle;
    codecs::h264::PictureParameterSet _pictureSet;
    std::uint32_t _frameTicks;
    Progress _progress;
};

}  // namespace quarnel::protocols::rtp
