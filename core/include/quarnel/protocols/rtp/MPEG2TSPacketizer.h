#pragma once

#include <memory>

#include "quarnel/codecs/mpeg2/systems/SystemUtilities.h"
#include "quarnel/protocols/rtp/MediaPacketizer.h"

namespace quarnel::protocols::rtp {

class TransportCarrier;

/// Sends an MPEG-2 transport stream file, in one of two modes:
///
/// - elementary streams, the default: each MPEG-2 or H.264 video is an RTP stream of its own, timed
///   by its presentation timestamps. Audio and metadata are left out;
/// - the whole transport stream as one RTP stream (RFC 2250), timed by its program clock.
class QUARNEL_API MPEG2TSPacketizer : public MediaPacketizer {
public:
    static constexpr unsigned int MPEG2_TS_PACKET_LENGTH = 188;
    static constexpr unsigned int MAXIMUM_RTP_PAYLOAD_LENGTH = 7 * MPEG2_TS_PACKET_LENGTH;
    static constexpr unsigned int MAXIMUM_PROGRAM_NUMBER = 65535;
    static constexpr unsigned int PAYLOAD_TYPE_MP2T = 33;
    /// Streams are named by this and a number from 1.
    static inline const std::string STREAM_NAME_BASE = "quarnel";

    /// `initialize` draws from the seed the SSRC, which all streams share, and the first sequence
    /// numbers of elementary streams.
    explicit MPEG2TSPacketizer(std::uint32_t seed);
    ~MPEG2TSPacketizer() override;

    /// Must come before `initialize`.
    void setElementaryStreamMode(bool elementary) { _elementaryStreamMode = elementary; }
    bool getElementaryStreamMode() const { return _elementaryStreamMode; }

    bool isInitialized() const override { return _carrier != nullptr; }
    /// Always false: it works on files only.
    bool initialize(Buffer&, std::uint16_t) override { return false; }
    bool initialize(const std::string& filename, bool sliced,
                    std::uint16_t sequenceNumber) override;

    bool generateSessionDescription(sdp::SessionDescription& description) override;
    /// Describes the whole transport stream, in either mode.
    bool generateMediaDescription(sdp::MediaDescription& description) override;

    double getDuration() override;
    std::uint32_t getSSRC() override { return _ssrc; }
    bool getStartTimeOffset(std::uint64_t& offset, double seconds) override;
    bool getRTPTime(std::uint32_t& time, const std::string& stream, double seconds) override;
    bool getSequenceNumber(std::uint16_t& number, const std::string& stream) override;
    bool getStreams(std::list<std::string>& names) override;
    bool enableStream(const std::string& name) override;

    bool read(Buffer& data, unsigned int length) override;
    bool read(const unsigned char* data, unsigned int length) override;
    /// Does nothing: the stream carries its own times.
    void setTimestamp(std::uint32_t) override {}
    ProcessStatusEnum packetize(RTPPacket& packet, std::string& stream) override;

    void flush() override { _flushed = true; }
    void resume() override { _flushed = false; }
    void reset() override;

private:
    bool findTime(std::uint64_t& offset, double seconds) const;

    std::uint32_t _seed;
    std::uint32_t _ssrc;
    bool _elementaryStreamMode = true;
    bool _flushed = false;
    codecs::mpeg2::SystemUtilities _file;
    std::unique_ptr<TransportCarrier> _carrier;
};

}  // namespace quarnel::protocols::rtp
