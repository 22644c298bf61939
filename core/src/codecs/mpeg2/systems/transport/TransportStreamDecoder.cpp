/*
 * Turns a transport stream that arrives in chunks into adaptation fields, tables and PES packets,
 * one per call. `take` only buffers, while `next` finds the packet boundaries, sorts each packet
 * by its PID and passes it to the table path or the stream path. What must outlive a packet sits
 * in one `Channel` per PID; the directory, the pool of PES packets and the stream offset are
 * shared through `TransportState`. When `next` lacks a PES packet or reports an adaptation field,
 * the transport packet stays in front, and the following call resumes with it.
 */
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

#include "core/src/codecs/mpeg2/systems/transport/Continuity.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"
#include "core/src/codecs/stream/ByteWindow.h"

namespace quarnel::codecs::mpeg2 {

class TransportStreamDecoder::Reader {
public:
    explicit Reader(TransportState& state) : _state(state) {}

    bool take(ByteSpan chunk) { return _input.append(chunk); }

    DecodeStatusEnum next(DecodedTypeEnum& type, unsigned short& pid, std::uint64_t& offset) {
        while (synchronize()) {
            const TransportPacket packet(_input.bytes().first<kSize>());
            const Route route = routeOf(packet.pid());
            if (route == Route::Discard) {
                advance(kSize);
                continue;
            }
            PESPacket* assembly = nullptr;
            // The claim comes before anything is consumed or reported, so after `NEED_PACKET` the
            // next call meets the same transport packet with its channel untouched.
            if (route == Route::Stream && !(assembly = _state.pool.claim(packet.pid()))) {
                return DecodeStatusEnum::NEED_PACKET;
            }

            // The packet stays in the input, and the next call comes to its payload.
            if (!_fieldReported && _state.readAdaptationField(packet)) {
                _fieldReported = true;
                type = DecodedTypeEnum::ADAPTATION_FIELD;
                pid = packet.pid();
                offset = _state.baseOffset;
                return DecodeStatusEnum::DECODED;
            }

            Channel& channel = channelOf(packet.pid());
            const auto item =
                assembly ? readStream(packet, channel, *assembly) : readTables(packet, channel);
            // This has to follow the readers, which record `baseOffset` as the position of this
            // packet.
            advance(kSize);
            if (item) {
                type = *item;
                pid = packet.pid();
                offset = channel.itemOffset;
                return DecodeStatusEnum::DECODED;
            }
        }
        return DecodeStatusEnum::NEED_MORE_DATA;
    }

private:
    static constexpr std::size_t kSize = TransportPacket::kSize;

    enum class Route { Discard, Tables, Stream };

    /// What is carried over from one transport packet of a PID to the next.
    struct Channel {
        // Of the transport packet in which the unit being read began.
        std::uint64_t unitOffset = 0;
        std::uint64_t itemOffset = 0;  ///< Of the unit that was completed last.
        Continuity continuity;
        Bytes unfinishedSection;
        // Set once a part of a video unit has been delivered, so that the rest goes out under a
        // copy of `videoHeader`.
        bool continuesVideo = false;
        PESPacket videoHeader{nullptr};
    };

    /// Brings a whole packet to the front of the input, if there is one.
    bool synchronize() {
        // Without a sync byte in front the packet grid is lost, so one packet length is given up
        // and the search starts behind it.
        if (_synchronized && _input.size() >= kSize &&
            _input.bytes()[0] != TransportPacket::kSyncByte) {
            advance(kSize);
            _synchronized = false;
        }
        if (!_synchronized) {
            advance(findPackets(_input.bytes()));
            // A position that was searched for counts only with more than one packet behind it:
            // 188 bytes must wait for more, 189 will do. Once in step, exactly 188 are enough.
            _synchronized = _input.size() > kSize;
        }
        return _synchronized && _input.size() >= kSize;
    }

    // All input is consumed here, which keeps `baseOffset` equal to the stream offset of the front
    // byte and lets the next packet report its own adaptation field.
    void advance(std::size_t count) {
        _input.dropFront(count);
        _state.baseOffset += count;
        _fieldReported = false;
    }

    // The single-PID filter overrides the rest, and a PID that carries tables is read as such
    // without asking `admits`.
    Route routeOf(std::uint16_t pid) const {
        if (!_state.passesSinglePID(pid)) return Route::Discard;
        if (_state.directory.carriesTables(pid)) return Route::Tables;
        return _state.directory.admits(pid) ? Route::Stream : Route::Discard;
    }

    Channel& channelOf(std::uint16_t pid) {
        std::unique_ptr<Channel>& channel = _channels[pid];
        if (!channel) channel = std::make_unique<Channel>();
        return *channel;
    }

    std::optional<DecodedTypeEnum> readTables(TransportPacket packet, Channel& channel) {
        if (packet.payload().empty()) return std::nullopt;
        std::optional<DecodedTypeEnum> last;
        // A unit start splits the payload. The bytes before the new section complete the one that
        // is held; what is still unfinished then is dropped, or it would run into the new section.
        if (packet.startsUnit()) {
            if (!channel.unfinishedSection.empty()) {
                last = readSections(packet.pid(), packet.endOfLastSection(), channel);
            }
            channel.unfinishedSection.clear();
        }
        const auto next = readSections(packet.pid(), packet.sectionBytes(), channel);
        // Both parts may complete a table, but one packet yields one type. The later one wins, and
        // `itemOffset` already belongs to it.
        return next ? next : last;
    }

    std::optional<DecodedTypeEnum> readSections(std::uint16_t pid, ByteSpan added,
                                                Channel& channel) {
        Bytes& held = channel.unfinishedSection;
        // Set only while nothing is held, so a section that spans several packets reports the one
        // where it began.
        if (held.empty()) channel.unitOffset = _state.baseOffset;
        held.insert(held.end(), added.begin(), added.end());

        ByteSpan rest = held;
        const auto type = _state.directory.read(pid, rest);
        if (type) channel.itemOffset = channel.unitOffset;
        // `read` leaves in `rest` what it did not use, and only that tail is kept: with 300 bytes
        // held and 40 left over, the first 260 go.
        held.erase(held.begin(), held.end() - std::ssize(rest));
        return type;
    }

    std::optional<DecodedTypeEnum> readStream(TransportPacket packet, Channel& channel,
                                              PESPacket& assembly) {
        const Continuity::Step step = channel.continuity.follow(packet);
        const bool isRepeated = step == Continuity::Step::Repeated;
        const bool isAfterLoss = step == Continuity::Step::AfterLoss;
        if (isAfterLoss || packet.hasErrors()) ++_state.losses;
        // A repeated packet counts as empty and cannot start a unit, or its data would be
        // delivered twice.
        const ByteSpan payload = isRepeated ? ByteSpan() : packet.payload();
        const bool isStarted = assembly.getHeaderLength() > 0 && !isAfterLoss;
        // Behind a stated length, the next packet may have begun in what was lost.
        if (isAfterLoss && !channel.videoHeader.isUnbounded()) channel.continuesVideo = false;
        if (packet.hasPayload() && packet.startsUnit() && !isRepeated) {
            assembly.reset();
            channel.unitOffset = _state.baseOffset;
            channel.continuesVideo = false;
        } else if (channel.continuesVideo && !payload.empty()) {
            channel.videoHeader.copyHeaderOnly(assembly);
        } else if (!isStarted) {
            // With no header to attach it to, or after a gap, this payload is of no use, so the
            // claim made in `next` is given up.
            _state.pool.abandon(packet.pid());
            return std::nullopt;
        }

        const ReadStatusEnum status = _state.readPayload(assembly, payload);
        if (status == ReadStatusEnum::MALFORMED) _state.pool.abandon(packet.pid());
        if (status != ReadStatusEnum::COMPLETE) return std::nullopt;

        if (assembly.isVideo() && !channel.continuesVideo) {
            assembly.copyHeaderOnly(channel.videoHeader);
            channel.continuesVideo = true;
        }
        _state.pool.complete(packet.pid());
        channel.itemOffset = channel.unitOffset;
        return DecodedTypeEnum::PES_PACKET;
    }

    TransportState& _state;
    ByteWindow _input;
    bool _synchronized = false;
    bool _fieldReported = false;  ///< For the packet at the front of the input.
    PIDTable<std::unique_ptr<Channel>> _channels;
};

TransportStreamDecoder::TransportStreamDecoder() : _reader(std::make_unique<Reader>(state())) {}
TransportStreamDecoder::~TransportStreamDecoder() = default;

void TransportStreamDecoder::reset() {
    // A new reader drops the buffered input, the synchronization and the channels at once. The
    // pool and the shared state outlive it and are reset on their own.
    _reader = std::make_unique<Reader>(state());
    state().pool.markAllUnused();
    state().forgetStream();
}

bool TransportStreamDecoder::take(ByteSpan chunk) {
    return _reader->take(chunk);
}

DecodeStatusEnum TransportStreamDecoder::next(DecodedTypeEnum& type, unsigned short& pid,
                                              std::uint64_t& offset) {
    return _reader->next(type, pid, offset);
}

}  // namespace quarnel::codecs::mpeg2
