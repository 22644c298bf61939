/*
 * Demultiplexes a transport stream from its end to its start. Chunks are put before the input left
 * over, whole packets are cut from its back into a queue, and next() goes back through that queue
 * to a packet that starts a unit, since only then can the unit be read in stream order. Tables and
 * most streams come out whole, but a video packet that goes on behind its header comes out in
 * fragments, last one first. Offsets, tables and PES packets live in the state shared with the
 * base class.
 */
#include "quarnel/codecs/mpeg2/systems/TransportReverseStreamDecoder.h"

#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/BackwardQueue.h"
#include "core/src/codecs/mpeg2/systems/transport/Continuity.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"
#include "core/src/codecs/stream/ByteWindow.h"
#include "libs/checks/Guarded.h"

namespace quarnel::codecs::mpeg2 {

class TransportReverseStreamDecoder::Reader {
public:
    // Holds a reference, so the state must outlive the reader.
    explicit Reader(TransportState& state) : _state(state) {}

    void ignore(const std::list<unsigned short>& pids) {
        // Each call replaces the earlier list.
        _ignored.reset();
        for (const unsigned short pid : pids) {
            // A PID of 8192 or more would make the bitset throw.
            if (pid < kPIDCount) _ignored.set(pid);
        }
    }

    // Keeps the ignored PIDs. The base offset stays too, so the caller sets it for a new place in
    // the stream.
    void reset() {
        _input.clear();
        _queue.clear();
        _head.clear();
        _fragments.clear();
        _synchronized = false;
        _unreportedField.reset();
        _sectionEnds.clear();
    }

    bool take(ByteSpan chunk) {
        if (!_input.prepend(chunk)) return false;
        while (synchronize()) {
            const auto bytes = _input.bytes().last<kSize>();
            // The base offset is that of the input's end: at 1880 the last packet starts at 1692.
            // The bytes are a view of the input, so they are queued before the input is cut.
            if (isWanted(TransportPacket(bytes))) _queue.push(bytes, _state.baseOffset - kSize);
            retreat(kSize);
        }
        return true;
    }

    DecodeStatusEnum next(DecodedTypeEnum& type, unsigned short& pid, std::uint64_t& offset) {
        while (true) {
            // A field found while reading an item is reported by the call after that item, or in
            // this one if the item came to nothing.
            if (_unreportedField) {
                type = DecodedTypeEnum::ADAPTATION_FIELD;
                pid = *_unreportedField;
                _unreportedField.reset();
                return DecodeStatusEnum::DECODED;
            }
            // While a video packet is being delivered, its head comes before anything in the
            // queue.
            const Entry* start = _head.empty() ? findStart() : &_head.front();
            if (!start) return DecodeStatusEnum::NEED_MORE_DATA;
            // Copied now, because the steps below may take the entry out of the queue or the head.
            const std::uint16_t startPID = start->packet().pid();
            const std::uint64_t startOffset = start->offset;

            std::optional<DecodedTypeEnum> item;
            if (!start->packet().hasPayload()) {
                // It may lie amid a unit, whose later packets must go on waiting.
                readAdaptationField(*start);
                _queue.discard();
            } else if (_head.empty() && _state.directory.carriesTables(startPID)) {
                item = readTables(_queue.takeUnit());
            } else if (PESPacket* assembly = _state.pool.claim(startPID)) {
                if (readStream(*assembly)) {
                    _state.pool.complete(startPID);
                    item = DecodedTypeEnum::PES_PACKET;
                    // Set for PES packets alone. Fragments of one video packet share the offset
                    // where that packet starts.
                    offset = startOffset;
                } else {
                    // The failed unit or fragment has been used up already, so the loop goes on to
                    // what lies before it.
                    _state.pool.abandon(startPID);
                }
            } else {
                // Nothing has been taken yet, so the caller can add a packet and call again
                // without loss.
                return DecodeStatusEnum::NEED_PACKET;
            }
            if (item) {
                type = *item;
                pid = startPID;
                return DecodeStatusEnum::DECODED;
            }
        }
    }

private:
    using Entry = BackwardQueue::Entry;
    using Entries = BackwardQueue::Entries;
    static constexpr std::size_t kSize = TransportPacket::kSize;

    /// Brings a whole packet to the back of the input, if there is one.
    bool synchronize() {
        const auto endsWith = [&](std::size_t count) {
            return arePackets(_input.bytes().last(count * kSize), 0, count);
        };
        if (_input.size() < kSize) return false;
        // Once in step, one sync byte is enough, so the first packet of the stream, with none
        // before it, is still read.
        _synchronized = _synchronized && endsWith(1);
        // Out of step, two packets in a row must fit; otherwise the end moves back byte by byte.
        // With fewer than 376 bytes it waits for more input.
        while (!_synchronized && _input.size() >= 2 * kSize) {
            _synchronized = endsWith(2);
            if (!_synchronized) retreat(1);
        }
        return _synchronized;
    }

    void retreat(std::size_t count) {
        // Both change together, or the offsets of later packets would be wrong.
        _input.dropBack(count);
        _state.baseOffset -= count;
    }

    bool isWanted(TransportPacket packet) const {
        const std::uint16_t pid = packet.pid();
        return !isReservedPID(pid) && _state.passesSinglePID(pid) && !_ignored[pid] &&
               (packet.hasPayload() || packet.hasAdaptationField());
    }

    /// Goes back to the next packet that starts a unit, or that is an adaptation field alone.
    const Entry* findStart() {
        while (const Entry* entry = _queue.current()) {
            const TransportPacket packet = entry->packet();
            if (!_state.directory.carriesTables(packet.pid()) &&
                !_state.directory.admits(packet.pid())) {
                _queue.discard();
            } else if (packet.startsUnit() || !packet.hasPayload()) {
                return entry;
            } else {
                // The start of its unit lies further back, so it waits until that is reached.
                _queue.defer();
            }
        }
        return nullptr;
    }

    void readAdaptationField(const Entry& entry) {
        if (_state.readAdaptationField(entry.packet())) _unreportedField = entry.packet().pid();
    }

    std::optional<DecodedTypeEnum> readTables(const Entries& unit) {
        Bytes sections;
        for (const Entry& entry : unit) {
            readAdaptationField(entry);
            const ByteSpan added = entry.packet().sectionBytes();
            sections.insert(sections.end(), added.begin(), added.end());
        }
        // The last section may end in the packet where the next unit starts.
        const TransportPacket start = unit.front().packet();
        // The unit that follows in the stream was read before this one, so the end it left is the
        // tail of these sections. It must be added before this unit's own start packet replaces
        // it.
        Bytes& end = _sectionEnds[start.pid()];
        sections.insert(sections.end(), end.begin(), end.end());
        end = toBytes(start.endOfLastSection());

        ByteSpan input = sections;
        return _state.directory.read(start.pid(), input);
    }

    /// Fills `assembly` with the next fragment, or else with the packet that starts in the queue.
    bool readStream(PESPacket& assembly) {
        if (_head.empty()) {
            Entries unit = _queue.takeUnit();
            if (!assemble(assembly, unit, _head) || !assembly.isVideo() || unit.empty()) {
                _head.clear();
                // Even after a loss, what was read before it counts if it makes a valid packet.
                return assembly.isValid();
            }
            _fragments = std::move(unit);
            assembly.copyHeaderOnly(_videoHeader);
            assembly.reset();
        }
        return readFragment(assembly);
    }

    bool readFragment(PESPacket& assembly) {
        if (_fragments.empty()) {
            // Emptying the head ends this video packet, so the next call turns to the queue again.
            Entries head = std::exchange(_head, {});
            Entries used;
            return assemble(assembly, head, used);
        }
        readAdaptationField(_fragments.back());
        const ByteSpan payload = _fragments.back().packet().payload();
        // Every fragment gets a copy of the header, so that it is a packet in its own right.
        _videoHeader.copyHeaderOnly(assembly);
        const bool isRead =
            !payload.empty() && _state.readPayload(assembly, payload) == ReadStatusEnum::COMPLETE;
        // Dropped only now, since the payload is a view of it, and dropped even on failure, so
        // that a bad fragment is not tried forever.
        _fragments.pop_back();
        return isRead;
    }

    /// Reads packets from the front of `unit`, moving them to `used`, until `assembly` is complete.
    bool assemble(PESPacket& assembly, Entries& unit, Entries& used) {
        auto status = ReadStatusEnum::NEED_MORE_DATA;
        Continuity continuity;
        while (status == ReadStatusEnum::NEED_MORE_DATA && !unit.empty()) {
            readAdaptationField(unit.front());
            const TransportPacket packet = unit.front().packet();
            const Continuity::Step step = continuity.follow(packet);
            if (step == Continuity::Step::AfterLoss) return false;
            if (step == Continuity::Step::Next) {
                status = _state.readPayload(assembly, packet.payload());
            }
            // Packets that are no next step are moved along too, but their payload is left out.
            used.splice(used.end(), unit, unit.begin());
        }
        if (!assembly.isUnbounded()) dropUnsure(unit, continuity);
        return status == ReadStatusEnum::COMPLETE;
    }

    /// Behind a stated length, the next packet may have begun in what was lost.
    static void dropUnsure(Entries& rest, Continuity& continuity) {
        auto step = Continuity::Step::Next;
        // Relies on being called from front to back. If the third of four packets comes after a
        // loss, it and the fourth go, and the first two stay if they follow on.
        std::erase_if(rest, [&](const Entry& entry) {
            if (step != Continuity::Step::AfterLoss) step = continuity.follow(entry.packet());
            return step != Continuity::Step::Next;
        });
    }

    TransportState& _state;
    std::bitset<kPIDCount> _ignored;
    ByteWindow _input;
    bool _synchronized = false;
    BackwardQueue _queue;
    std::optional<std::uint16_t> _unreportedField;  ///< Its PID.
    /// By PID, those that lie in the start packet of the unit read last.
    std::map<std::uint16_t, Bytes> _sectionEnds;

    // The video packet that is being delivered in fragments, in stream order.
    Entries _head;  ///< The packets that hold its header.
    Entries _fragments;
    PESPacket _videoHeader{nullptr};
};

TransportReverseStreamDecoder::TransportReverseStreamDecoder()
    : _reader(std::make_unique<Reader>(state())) {}
TransportReverseStreamDecoder::~TransportReverseStreamDecoder() = default;

void TransportReverseStreamDecoder::ignorePIDs(const std::list<unsigned short>& pids) {
    _reader->ignore(pids);
}

void TransportReverseStreamDecoder::reset() {
    _reader->reset();
    // The caller's packets leave the pool as well and must be added again before streams can be
    // decoded.
    state().pool.removeAll();
    state().forgetStream();
}

bool TransportReverseStreamDecoder::take(ByteSpan chunk) {
    return checks::guarded([&] { return _reader->take(chunk); });
}

DecodeStatusEnum TransportReverseStreamDecoder::next(DecodedTypeEnum& type, unsigned short& pid,
                                                     std::uint64_t& offset) {
    return _reader->next(type, pid, offset);
}

}  // namespace quarnel::codecs::mpeg2
