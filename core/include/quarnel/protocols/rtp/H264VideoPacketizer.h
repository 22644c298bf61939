#pragma once

#include "quarnel/protocols/rtp/VideoPacketizer.h"

namespace quarnel::protocols::rtp {

class H264Timeline;

/// Sends an H.264 Annex B byte stream as RFC 6184 packetization mode 1 has it: each NAL unit whole
/// or in FU-A fragments. A file's timestamps follow from its picture order counts and its frame
/// rate, which is 30 unless it states one. It knows no duration and cannot seek.
class QUARNEL_API H264VideoPacketizer : public VideoPacketizer {
public:
    /// The chunks in which the parameter sets are sought.
    static constexpr unsigned int BUFFER_SIZE = 16384;
    /// The longest NAL unit that is sent whole, and the longest piece of any other.
    static constexpr unsigned int MAXIMUM_FRAGMENTATION_SIZE = 1400;
    static constexpr unsigned char FU_A_TYPE = 28;
    static constexpr unsigned char SEQUENCE_PARAMETER_SET_TYPE = 7;
    static constexpr unsigned int PAYLOAD_TYPE_H264 = 96;
    /// How much of a slice is read to tell which picture it belongs to.
    static constexpr unsigned int SLICE_HEADER_SIZE_GUESS = 20;

    explicit H264VideoPacketizer(std::uint32_t ssrc);
    ~H264VideoPacketizer() override;

    bool generateSessionDescription(sdp::SessionDescription& description) override;
    bool generateMediaDescription(sdp::MediaDescription& description) override;
    double getDuration() override { return 0; }
    bool getStartTimeOffset(std::uint64_t&, double) override { return false; }
    /// Always 0.
    bool getRTPTime(std::uint32_t& time, const std::string& stream, double seconds) override;
    void reset() override;

private:
    bool examine(Buffer& start) override;
    bool examine(const std::string& filename, bool sliced) override;
    bool isAccessPoint(std::span<const std::uint8_t> unit) const override;
    bool makePayload(Payload& payload, UnitQueue& units) override;

    bool findParameterSets(Buffer& start);
    bool generateNextTimestamp(const UnitQueue& units);
    void writeFragment(std::vector<std::uint8_t>& out, const UnitQueue& units) const;

    std::string _formatParameters;
    std::unique_ptr<H264Timeline> _timeline;
    bool _needsTimestamp = true;
    std::size_t _unitsWithoutSlice = 0;  ///< At the front of the queue, as far as it was searched.
    /// Of the unit at the front of the queue, the first pieces of which may have left.
    std::vector<std::uint8_t> _unitStart;
};

}  // namespace quarnel::protocols::rtp
