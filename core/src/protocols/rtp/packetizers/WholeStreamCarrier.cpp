#include "core/src/codecs/mpeg2/systems/transport/StreamClock.h"
#include "core/src/protocols/rtp/packetizers/TransportCarrier.h"

namespace quarnel::protocols::rtp {
namespace {

using namespace codecs::mpeg2;

/// Sends seven transport packets at a time (RFC 2250 section 2).
class WholeStreamCarrier final : public TransportCarrier {
public:
    WholeStreamCarrier(const ProgramMapTable& program, std::uint16_t sequenceNumber)
        : _name(addStreamName()),
          _clockPID(program.getPCRPID()),
          _clock(_clockPID),
          _sequenceNumber(sequenceNumber) {
        std::list<unsigned short> pids;
        program.getElementaryStreamPIDs(pids);
        for (const unsigned short pid : pids) {
            unsigned char type = 0;
            program.getElementaryStreamType(type, pid);
            addVideo(pid, type, _name);
        }
    }

    void describe(sdp::SessionDescription& session, const File& file) const override {
        unsigned int bitRate = 0;
        const bool hasBitRate = file.getAverageBitRate(bitRate, 0, 0);
        addStream(session, describeVideo(kPayloadType), _name,
                  hasBitRate ? std::optional(bitRate) : std::nullopt);
    }

    std::uint16_t getSequenceNumber(const std::string&) const override { return _sequenceNumber; }

    Status packetize(RTPPacket& packet, std::string& stream, bool isFlushed) override {
        while (_pending.size() < kPayloadLength && synchronize(isFlushed)) {
            const ByteSpan transportPacket = input.bytes().first(kPacketLength);
            readTime(TransportPacket(transportPacket.first<kPacketLength>()));
            ByteWriter(_pending).bytes(transportPacket);
            input.dropFront(kPacketLength);
        }
        if (_pending.size() < (isFlushed ? 1 : kPayloadLength)) {
            return MediaPacketizer::MORE_DATA_NEEDED;
        }
        stream = _name;
        const Status status = fillRTPPacketFields(
            packet, {kPayloadType, false, _sequenceNumber++, _timestamp}, _pending);
        _pending.clear();
        return status;
    }

    void reset() override {
        _pending.clear();
        _clock = StreamClock(_clockPID);
        _timestamp = 0;
        _isSynchronized = false;
    }

private:
    static constexpr std::uint8_t kPayloadType = MPEG2TSPacketizer::PAYLOAD_TYPE_MP2T;
    static constexpr std::size_t kPayloadLength = MPEG2TSPacketizer::MAXIMUM_RTP_PAYLOAD_LENGTH;

    /// Drops input until it starts with a whole packet; false when it runs out first.
    bool synchronize(bool isFlushed) {
        while (input.size() >= kPacketLength) {
            const ByteSpan bytes = input.bytes();
            const bool startsWell = bytes[0] == kSyncByte;
            if (bytes.size() == kPacketLength) return startsWell && (_isSynchronized || isFlushed);

            const bool nextStartsWell = bytes[kPacketLength] == kSyncByte;
            if (startsWell && (_isSynchronized || nextStartsWell)) return _isSynchronized = true;
            // A damaged sync byte costs its packet; anything worse takes a search.
            _isSynchronized = _isSynchronized && nextStartsWell;
            input.dropFront(_isSynchronized ? kPacketLength : 1);
        }
        return false;
    }

    void readTime(const TransportPacket& packet) {
        setTime(_clock.addPacket(packet));
        const auto picture = PictureTime::read(packet);
        if (!picture || !picture->isVideo) return;
        if (!_videoPID) _videoPID = packet.pid();
        if (_videoPID == packet.pid()) setTime(_clock.addPicture(packet.pid(), picture->pts));
    }

    void setTime(const std::optional<StreamClock::Time>& time) {
        if (time) _timestamp = static_cast<std::uint32_t>(time->ticks);
    }

    std::string _name;
    unsigned short _clockPID;
    StreamClock _clock;
    std::optional<unsigned short> _videoPID;  ///< Whose pictures tell the time without a clock.
    std::uint16_t _sequenceNumber;
    std::uint32_t _timestamp = 0;
    bool _isSynchronized = false;
    Bytes _pending;
};

}  // namespace

std::unique_ptr<TransportCarrier> TransportCarrier::ofWholeStream(const File& file,
                                                                  std::uint16_t sequenceNumber) {
    ProgramMapTable map;
    for (unsigned int number = 1; number <= MPEG2TSPacketizer::MAXIMUM_PROGRAM_NUMBER; ++number) {
        if (file.getPMT(map, number)) break;
    }
    if (!map.isValid()) return nullptr;
    return std::make_unique<WholeStreamCarrier>(map, sequenceNumber);
}

}  // namespace quarnel::protocols::rtp
