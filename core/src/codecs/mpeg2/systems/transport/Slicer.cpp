#include "quarnel/codecs/mpeg2/systems/Slicer.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamEncoder.h"

namespace quarnel::codecs::mpeg2 {
namespace {

constexpr std::size_t kPacketSize = TransportPacket::kSize;
constexpr unsigned char kMpeg2StreamType = 0x02;
constexpr unsigned char kH264StreamType = 0x1B;
constexpr std::size_t kPESHeaderLengthAt = 8;
/// No PES packet is held back longer.
constexpr std::size_t kLongestUnit = 16 << 20;

/// The PID of the map of the lowest program in the first section that has one.
std::optional<unsigned short> findMapPID(const ProgramAssociationTable& table) {
    std::list<unsigned char> sections;
    table.getSectionNumbers(sections);
    for (const unsigned char section : sections) {
        ProgramAssociationTable::ProgramMap programs;
        table.getProgramMap(programs, section);
        if (const auto first = programs.upper_bound(0); first != programs.end()) {
            return first->second;
        }
    }
    return std::nullopt;
}

/// Empty when the table cannot be encoded.
Bytes encodeTable(const auto&... tableAndPID) {
    TransportStreamEncoder encoder;
    Buffer packets;
    return encoder.initialize() && encoder.encode(tableAndPID..., packets)
               ? takeUnreadBytes(packets)
               : Bytes();
}

/// What a transport packet holds of the elementary stream.
ByteSpan videoOf(const TransportPacket& packet) {
    const ByteSpan payload = packet.payload();
    if (!packet.startsUnit()) return payload;
    if (payload.size() <= kPESHeaderLengthAt || findStartCode(payload) != 0u) return {};
    const std::size_t start = kPESHeaderLengthAt + 1 + payload[kPESHeaderLengthAt];
    return payload.subspan(std::min(start, payload.size()));
}

}  // namespace

// A sequence header, or a sequence parameter set.
auto Slicer::HeaderSearch::follow(ByteSpan video, bool isH264) -> Place {
    if (video.empty()) return NOWHERE;
    const std::size_t before = _tail.size();
    _tail.insert(_tail.end(), video.begin(), video.end());
    Place place = NOWHERE;
    for (auto at = findStartCode(_tail); at && *at + kStartCodeLength < _tail.size();
         at = findStartCode(_tail, *at + 1)) {
        const std::uint8_t code = _tail[*at + kStartCodeLength];
        _pictures += isH264 ? (code & 0x1F) == 9 : code == 0x00;
        if (isH264 ? (code & 0x1F) != 7 || (code & 0x60) == 0 : code != 0xB3) continue;
        place = *at < before ? IN_LAST_PACKET : HERE;
        break;
    }
    _tail.erase(_tail.begin(), _tail.end() - std::min(_tail.size(), kStartCodeLength));
    return place;
}

bool Slicer::initialize(std::uint64_t sliceLength) {
    if (!_initialized) _sliceLength = sliceLength;
    return _initialized = _initialized || _tableDecoder.initialize();
}

bool Slicer::initialize(std::uint64_t sliceLength, const ProgramAssociationTable& association,
                        const ProgramMapTable& program) {
    return _initialized || (handleProgramAssociationTable(association) &&
                            handleProgramMapTable(program) && initialize(sliceLength));
}

bool Slicer::read(const unsigned char* data, unsigned int length) {
    if (!_initialized || !data) return false;
    if (_position >= _input.size() / 2) {
        _input.erase(_input.begin(), _input.begin() + std::exchange(_position, 0));
    }
    _input.insert(_input.end(), data, data + length);
    _hasEnded = length == 0;
    return true;
}

bool Slicer::read(Buffer& data) {
    if (!_initialized) return false;
    const Bytes bytes = takeUnreadBytes(data);
    _hasEnded = bytes.empty();
    return _hasEnded || read(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

Slicer::StatusEnum Slicer::write(Buffer& out) {
    Bytes bytes;
    const StatusEnum status = write(bytes, std::numeric_limits<int>::max());
    return appendBytes(out, bytes) ? status : INVALID_ARGUMENTS;
}

Slicer::StatusEnum Slicer::write(unsigned char* out, unsigned int room, unsigned int& length) {
    length = 0;
    if (room == 0) return NEED_MORE_DATA;
    if (!out) return INVALID_ARGUMENTS;
    Bytes bytes;
    const StatusEnum status = write(bytes, room);
    std::ranges::copy(bytes, out);
    length = static_cast<unsigned int>(bytes.size());
    return status;
}

void Slicer::reset() {
    _tableDecoder.reset();
    _input.clear();
    _position = 0;
    _startPending = _tablesPending = true;
    _written = _ahead = {};
    _searched = 0;
}

Slicer::StatusEnum Slicer::write(Bytes& out, std::size_t room) {
    if (!_initialized) return NOT_INITIALIZED;
    if (!_program.packets.empty() && !_videoPID) return UNSUPPORTED_VIDEO;

    for (bool inStep = synchronize(); inStep && _input.size() - _position >= kPacketSize;) {
        if (out.size() + getRoomNeeded() > room) {
            return out.empty() ? INVALID_ARGUMENTS : NEED_MORE_DATA;
        }
        const Packet packet(&_input[_position], kPacketSize);
        const bool isSound = TransportPacket(packet).hasSyncByte();
        const auto isAccessPoint =
            isSound && awaitsAccessPoint() ? beginsAccessPoint(packet) : false;
        if (!isAccessPoint) return NEED_MORE_DATA;
        if (*isAccessPoint && !_startPending) {
            _tablesPending = true;
            _sliceBytes = 0;
            return SLICE_COMPLETE;
        }
        _position += kPacketSize;
        if (isSound) {
            process(packet, *isAccessPoint, out);
        } else {
            inStep = synchronize();
        }
    }
    return NEED_MORE_DATA;
}

bool Slicer::synchronize() {
    const auto isSync = [&](std::size_t at) {
        return at == _input.size() || _input[at] == TransportPacket::kSyncByte;
    };
    for (; _input.size() - _position >= kPacketSize; ++_position) {
        if (isSync(_position) && isSync(_position + kPacketSize)) return true;
    }
    return false;
}

bool Slicer::awaitsAccessPoint() const {
    return _startPending || (_sliceLength != 0 && _sliceBytes >= _sliceLength);
}

/// Whether one begins in the PES packet that does so here. Null where that is yet to come.
std::optional<bool> Slicer::beginsAccessPoint(Packet packet) {
    const TransportPacket first(packet);
    if (first.pid() != _videoPID || !first.startsUnit()) return false;

    const auto tell = [this](bool isAccessPoint) {
        _ahead = {};
        _searched = 0;
        return isAccessPoint;
    };
    for (; _searched + kPacketSize <= _input.size() - _position; _searched += kPacketSize) {
        const TransportPacket next(Packet(&_input[_position + _searched], kPacketSize));
        if (!next.hasSyncByte()) return tell(false);
        if (next.pid() != _videoPID) continue;
        const bool isFirst = _searched == 0;
        const HeaderSearch::Place place = _ahead.follow(videoOf(next), _isH264);
        const bool isOfNextUnit = next.startsUnit() && !isFirst;
        if (place != HeaderSearch::NOWHERE || isOfNextUnit) {
            return tell(isOfNextUnit ? place == HeaderSearch::IN_LAST_PACKET : true);
        }
        if (_isAligned && !_startPending) return tell(false);
    }
    if (_hasEnded || _searched > kLongestUnit) return tell(false);
    return std::nullopt;
}

void Slicer::process(Packet packet, bool isAccessPoint, Bytes& out) {
    const bool hasTables = !_program.packets.empty();
    learnTables(packet);  // again and again: those of a recording that was joined on may differ
    if (!hasTables) return;
    if (_startPending && !isAccessPoint) return;
    _startPending = false;

    const TransportPacket view(packet);
    if (_isAligned && view.pid() == _videoPID) {
        const ByteSpan video = videoOf(view);
        if (view.startsUnit()) _written = {};
        const HeaderSearch::Place place = _written.follow(video, _isH264);
        const bool beginsAmidst = view.startsUnit() && !video.empty() && video[0] != 0;
        const bool hasLateHeader = place != HeaderSearch::NOWHERE && !view.startsUnit();
        _isAligned = !beginsAmidst && !hasLateHeader && !_written.hasSeveralPictures();
    }

    if (std::exchange(_tablesPending, false)) {
        for (Table* table : {&_association, &_program}) writeData(table->packets, table, out);
    }
    const unsigned short pid = view.pid();
    writeData(packet,
              pid == _association.pid ? &_association
              : pid == _program.pid   ? &_program
                                      : nullptr,
              out);
}

// Association tables are read until the map is known, as `reset` makes the decoder forget them.
void Slicer::learnTables(Packet packet) {
    const unsigned short pid = TransportPacket(packet).pid();
    if (pid != _association.pid && pid != _program.pid) return;

    // The null packet confirms the synchronisation.
    Buffer input;
    appendBytes(input, packet);
    TransportStreamEncoder().insertNullPackets(input, 1);
    _tableDecoder.read(input, input.getLength());
    PESPacket* none;
    unsigned short number;
    _tableDecoder.decode(none, number);

    if (pid == _association.pid) {
        if (ProgramAssociationTable table; _tableDecoder.get(table)) {
            handleProgramAssociationTable(table);
        }
    } else if (_tableDecoder.getProgramNumber(number, _program.pid)) {
        ProgramMapTable table;
        const bool isKnown = _tableDecoder.get(table, number);
        if (isKnown && (table.getCurrentNextIndicator() || _program.packets.empty())) {
            handleProgramMapTable(table);
        }
    }
}

bool Slicer::handleProgramAssociationTable(const ProgramAssociationTable& table) {
    const std::optional<unsigned short> pid = findMapPID(table);
    if (!pid) return false;
    _program.pid = *pid;
    _association.packets = encodeTable(table);
    return !_association.packets.empty();
}

bool Slicer::handleProgramMapTable(const ProgramMapTable& table) {
    std::list<unsigned short> pids;
    if (!table.getElementaryStreamPIDs(pids)) return false;
    _videoPID.reset();
    for (const unsigned short pid : pids) {
        unsigned char type = 0;
        table.getElementaryStreamType(type, pid);
        if (type != kMpeg2StreamType && type != kH264StreamType) continue;
        _videoPID = pid;
        _isH264 = type == kH264StreamType;
        break;
    }
    _program.packets = encodeTable(table, _program.pid);
    return !_program.packets.empty();
}

// A table's packets are numbered anew, since some of them are ours.
void Slicer::writeData(std::span<const std::uint8_t> packets, Table* table, Bytes& out) {
    const std::size_t first = out.size();
    out.insert(out.end(), packets.begin(), packets.end());
    _sliceBytes += packets.size();
    for (std::size_t at = first; table && at < out.size(); at += kPacketSize) {
        // ISO/IEC 13818-1 clause 2.4.3.3: a packet without payload repeats the counter.
        std::uint8_t& flagsAndCounter = out[at + 3];
        if (flagsAndCounter & TransportPacket::kPayloadFlag) ++table->written;
        flagsAndCounter = (flagsAndCounter & 0xF0) | ((table->written - 1) & 0x0F);
    }
}

std::size_t Slicer::getRoomNeeded() const {
    return kPacketSize +
           (_tablesPending ? _association.packets.size() + _program.packets.size() : 0);
}

}  // namespace quarnel::codecs::mpeg2
