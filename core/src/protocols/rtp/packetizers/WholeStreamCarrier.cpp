/*
 * Sends a whole MPEG-2 transport stream as one RTP stream, without taking it apart. packetize()
 * moves aligned 188-byte packets from input to _pending, shows each to _clock on the way and cuts
 * RTP payloads from the front of _pending. Nothing goes out until a first time is known, the
 * backlog grows too long or the input is flushed. reset() returns to that waiting state, and
 * ofWholeStream() builds the carrier from the first program map it can read.
 */
#include "core/src/codecs/mpeg2/systems/files/ClockReader.h"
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
        for (const auto& [pid, type] : codecs::listVideos(program)) addVideo(pid, type, _name);
    }

    void describe(sdp::SessionDescription& session, const File& file) const override {
        unsigned int bitRate = 0;
        const bool hasBitRate = file.getAverageBitRate(bitRate, 0, 0);
        addStream(session, describeVideo(kPayloadType), _name,
                  hasBitRate ? std::optional(bitRate) : std::nullopt);
    }

    std::uint16_t getSequenceNumber(const std::string&) const override { return _sequenceNumber; }

    // Takes the first clock reference from offset onwards, within kLongestTimeless, and leaves the
    // answer to the base class when there is none. The cast keeps the low 32 bits, as RTP
    // timestamps wrap: 0x100000005 becomes 5.
    std::optional<std::uint32_t> findTime(const File& file, std::uint64_t offset) const override {
        const auto source = codecs::ByteSource::open(file.getFilename(), file.isSlicedFile());
        const auto reference =
            codecs::ClockReader(source, _clockPID, offset, codecs::DirectionEnum::FORWARD)
                .next(kLongestTimeless);
        if (!reference) return TransportCarrier::findTime(file, offset);
        return static_cast<std::uint32_t>(reference->shown);
    }

    Status packetize(RTPPacket& packet, std::string& stream, bool isFlushed) override {
        while ((isTimeless() || _pending.size() < kPayloadLength) && synchronize(isFlushed)) {
            // This is a view into input, so the clock and _pending have to take it before
            // dropFront().
            const auto transportPacket = input.bytes().first<kPacketLength>();
            const auto time = _clock.follow(TransportPacket(transportPacket), _video);
            if (time) _timestamp = static_cast<std::uint32_t>(time->ticks);
            _pending.append(transportPacket);
            input.dropFront(kPacketLength);
        }
        // A flush sends a short payload: three packets left make 564 bytes instead of 1316. With
        // nothing pending, even a flush asks for more data.
        if (_pending.size() < (isFlushed ? 1 : kPayloadLength) || (isTimeless() && !isFlushed)) {
            return MediaPacketizer::MORE_DATA_NEEDED;
        }
        stream = _name;
        const std::size_t length = std::min(_pending.size(), kPayloadLength);
        // The sequence number advances whatever the fill returns. The timestamp is the latest one
        // seen, or 0 when a flush or a full backlog ended the wait without one.
        const Status status = fillRTPPacketFields(
            packet, {kPayloadType, false, _sequenceNumber++, _timestamp.value_or(0)},
            _pending.bytes().first(length));
        _pending.dropFront(length);
        return status;
    }

    // Keeps _sequenceNumber, so the numbering runs on across a jump.
    void reset() override {
        _pending.clear();
        _clock = StreamClock(_clockPID);
        _timestamp.reset();
        _isSynchronized = false;
    }

private:
    static constexpr std::uint8_t kPayloadType = MPEG2TSPacketizer::PAYLOAD_TYPE_MP2T;
    static constexpr std::size_t kPayloadLength = MPEG2TSPacketizer::MAXIMUM_RTP_PAYLOAD_LENGTH;
    /// A clock is due every 0.1 s (ISO/IEC 13818-1 clause 2.7.2), so this much has none at all.
    static constexpr std::size_t kLongestTimeless = 1 << 20;

    /// Whether what is pending, as after a jump, has to wait for the first time that follows.
    bool isTimeless() const { return !_timestamp && _pending.size() < kLongestTimeless; }

    /// Drops input until it starts with a whole packet; false when it runs out first.
    bool synchronize(bool isFlushed) {
        // Until synchronized, two sync bytes 188 apart are needed, since a lone one may be
        // payload. Three stray bytes ahead of the stream are dropped one at a time.
        while (input.size() > kPacketLength &&
               !arePackets(input.bytes(), 0, _isSynchronized ? 1 : 2)) {
            // A damaged sync byte costs its packet; anything worse takes a search.
            _isSynchronized = _isSynchronized && arePackets(input.bytes(), kPacketLength, 1);
            input.dropFront(_isSynchronized ? kPacketLength : 1);
        }
        // More than one packet left here means that the loop stopped on a match, not for lack of
        // input.
        _isSynchronized = _isSynchronized || input.size() > kPacketLength;
        // A last packet with no successor to confirm it counts when already synchronized or at a
        // flush.
        return input.size() >= kPacketLength && arePackets(input.bytes(), 0, 1) &&
               (_isSynchronized || isFlushed);
    }

    std::string _name;
    // Has to stay declared before _clock, which the constructor builds from it.
    unsigned short _clockPID;
    StreamClock _clock;
    StreamChoice _video;  ///< Whose pictures tell the time without a clock.
    std::uint16_t _sequenceNumber;
    std::optional<std::uint32_t> _timestamp;
    bool _isSynchronized = false;
    codecs::ByteWindow _pending;
};

}  // namespace

std::unique_ptr<TransportCarrier> TransportCarrier::ofWholeStream(const File& file,
                                                                  std::uint16_t sequenceNumber) {
    ProgramMapTable map;
    // Program number 0 stands for network information in MPEG-2 systems, so the search starts at
    // 1.
    for (unsigned int number = 1; number <= MPEG2TSPacketizer::MAXIMUM_PROGRAM_NUMBER; ++number) {
        if (file.getPMT(map, number)) break;
    }
    if (!map.isValid()) return nullptr;
    return std::make_unique<WholeStreamCarrier>(map, sequenceNumber);
}

}  // namespace quarnel::protocols::rtp
