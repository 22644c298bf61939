#pragma once

#include <map>
#include <memory>
#include <optional>
#include <random>
#include <vector>

#include "core/src/codecs/mpeg2/systems/files/MovingVideo.h"
#include "core/src/codecs/stream/ByteWindow.h"
#include "core/src/protocols/rtp/packetizers/Output.h"
#include "quarnel/protocols/rtp/MPEG2TSPacketizer.h"

namespace quarnel::protocols::rtp {

/// One way of carrying a transport stream over RTP: a mode of `MPEG2TSPacketizer`.
class TransportCarrier {
public:
    using File = codecs::mpeg2::SystemUtilities;
    using Status = MediaPacketizer::ProcessStatusEnum;

    /// Both are null when the file lacks the tables that they need.
    static std::unique_ptr<TransportCarrier> ofWholeStream(const File& file,
                                                           std::uint16_t sequenceNumber);
    static std::unique_ptr<TransportCarrier> ofElementaryStreams(const File& file,
                                                                 std::mt19937& random);

    virtual ~TransportCarrier() = default;

    virtual void describe(sdp::SessionDescription& session, const File& file) const = 0;
    /// `stream` is one of `streams`.
    virtual std::uint16_t getSequenceNumber(const std::string& stream) const = 0;
    /// The timestamp of what begins at `offset`.
    virtual std::optional<std::uint32_t> findTime(const File& file, std::uint64_t offset) const;
    /// Leaves the SSRC to the caller. `isFlushed` says that no input will follow.
    virtual Status packetize(RTPPacket& packet, std::string& stream, bool isFlushed) = 0;
    /// Forgets what it has taken from `input`.
    virtual void reset() = 0;

    /// Where to begin so that all enabled videos can be seen from `offset` on. That is `offset`
    /// itself, unless there is a video of which no access point follows.
    std::uint64_t findStart(const File& file, std::uint64_t offset);

    /// Whether each stream is enabled, by its name.
    std::map<std::string, bool> streams;
    codecs::ByteWindow input;

protected:
    static constexpr std::size_t kPacketLength = MPEG2TSPacketizer::MPEG2_TS_PACKET_LENGTH;
    // ISO/IEC 13818-1 table 2-34.
    static constexpr unsigned char kMPEG2Video = 2;
    static constexpr unsigned char kH264Video = 27;

    struct Video {
        unsigned short pid;
        unsigned char type;
        std::string stream = {};
        codecs::MovingVideo path = {};
    };

    /// The nearest place where decoding can begin, within the reach of a group of pictures.
    static std::optional<std::uint64_t> findAccessPoint(std::shared_ptr<codecs::ByteSource> source,
                                                        const Video& video, std::uint64_t from,
                                                        codecs::DirectionEnum direction);

    /// Gives the name of the new stream.
    std::string addStreamName() {
        const auto name = MPEG2TSPacketizer::STREAM_NAME_BASE + std::to_string(streams.size() + 1);
        return streams.emplace(name, false).first->first;
    }

    /// Notes which stream carries the video, if it is one.
    void addVideo(unsigned short pid, unsigned char type, const std::string& stream) {
        if (type == kMPEG2Video || type == kH264Video) _videos.push_back({pid, type, stream});
    }

    std::vector<Video> _videos;
};

}  // namespace quarnel::protocols::rtp
