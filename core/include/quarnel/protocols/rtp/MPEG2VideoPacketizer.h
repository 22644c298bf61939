#pragma once

#include "quarnel/codecs/mpeg2/video/VideoUtilities.h"
#include "quarnel/protocols/rtp/VideoPacketizer.h"

namespace quarnel::protocols::rtp {

/// Sends an MPEG video elementary stream as RFC 2250 has it: whole headers and slices of one
/// picture together, and long slices in fragments. A file's timestamps follow from the time codes
/// of its groups of pictures.
class QUARNEL_API MPEG2VideoPacketizer : public VideoPacketizer {
public:
    /// Without the four bytes of the video-specific header. Only longer user data exceeds it.
    static constexpr unsigned int MAXIMUM_RTP_PAYLOAD_SIZE = 1400;
    static constexpr unsigned int PAYLOAD_TYPE_MPV = 32;
    static constexpr unsigned int PICTURE_START_CODE = 0x00;
    static constexpr unsigned int SLICE_START_CODE_LOW = 0x01;
    static constexpr unsigned int SLICE_START_CODE_HIGH = 0xAF;
    static constexpr unsigned int SEQUENCE_HEADER_CODE = 0xB3;
    static constexpr unsigned int SEQUENCE_END_CODE = 0xB7;
    static constexpr unsigned int GROUP_START_CODE = 0xB8;

    explicit MPEG2VideoPacketizer(std::uint32_t ssrc);

    bool generateSessionDescription(sdp::SessionDescription& description) override;
    bool generateMediaDescription(sdp::MediaDescription& description) override;
    double getDuration() override;
    bool getStartTimeOffset(std::uint64_t& offset, double seconds) override;
    bool getRTPTime(std::uint32_t& time, const std::string& stream, double seconds) override;
    void reset() override;

private:
    struct Plan;

    bool examine(Buffer& start) override;
    bool examine(const std::string& filename, bool sliced) override;
    bool isAccessPoint(std::span<const std::uint8_t> unit) const override;
    bool makePayload(Payload& payload, UnitQueue& units) override;

    Plan plan(const UnitQueue& blocks) const;
    void parseSequenceHeader(std::span<const std::uint8_t> block);
    void parseGOPHeader(std::span<const std::uint8_t> block);
    void parsePictureHeader(std::span<const std::uint8_t> block);
    void writeVideoSpecificHeader(std::vector<std::uint8_t>& out, const Plan& plan) const;

    codecs::mpeg2::VideoUtilities _file;
    double _framePeriod = 1;    ///< In milliseconds.
    double _startTimeCode = 0;  ///< In seconds.
    bool _isGrowing = false;
    std::uint8_t _frameRateCode = 0;
    std::uint32_t _groupTime = 0;
    unsigned int _groupLength = 0;  ///< In pictures, as far as it has been read.
    std::size_t _fragmentOffset = 0;

    // Of the last picture header.
    std::uint16_t _temporalReference = 0;
    std::uint8_t _codingType = 0;
    std::uint8_t _motionVectorCodes = 0;
    bool _isInPicture = false;  ///< Some of its slices were sent, but not its marker.
};

}  // namespace quarnel::protocols::rtp
