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
constexpr std::size_t kPESLengthAt = 4;
/// What must be known of a unit: its start code, and the byte after that.
constexpr std::size_t kUnitStart = kStartCodeLength + 2;
/// An access unit delimiter, and what else may stand between a picture's start and its parameters.
constexpr std::size_t kLongestLead = 32;
constexpr std::size_t kLongestAdaptation = 100;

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

/// The adaptation field with its length; nothing where it is mere stuffing.
ByteSpan adaptationOf(const TransportPacket& packet) {
    const ByteSpan field =
        packet.afterHeader().first(TransportPacket::kCapacity - packet.payload().size());
    return field.size() > 1 && field[1] == 0 ? ByteSpan() : field;
}

Bytes join(const auto&... parts) {
    Bytes joined;
    (joined.insert(joined.end(), parts.begin(), parts.end()), ...);
    return joined;
}

bool isZero(ByteSpan bytes) {
    return std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0; });
}

/// A header is a sequence header or a sequence parameter set.
enum class UnitKind { HEADER, PICTURE, REST_OF_PICTURE, OTHER };

/// Tells a unit from its first two bytes.
UnitKind kindOf(std::uint8_t code, std::uint8_t next, unsigned char streamType) {
    using enum UnitKind;
    if (streamType == kMpeg2StreamType) {
        return code == 0xB3 ? HEADER : code == 0x00 ? PICTURE : REST_OF_PICTURE;
    }
    const unsigned int type = code & 0x1F;
    if (type == 7 && (code & 0x60) != 0) return HEADER;
    // The first slice of a picture begins with macroblock 0, which is coded as a one.
    if (type == 1 || type == 2 || type == 5) return next & 0x80 ? PICTURE : REST_OF_PICTURE;
    const bool endsPicture = type == 3 || type == 4 || type == 10 || type == 11;
    return endsPicture ? REST_OF_PICTURE : OTHER;
}

/// Whether there is a unit for which `matches(at, kind)`.
bool hasUnit(ByteSpan video, unsigned char streamType, const auto& matches) {
    for (auto at = findStartCode(video); at && *at + kUnitStart <= video.size();
         at = findStartCode(video, *at + 1)) {
        if (matches(*at, kindOf(video[*at + 3], video[*at + 4], streamType))) return true;
    }
    return false;
}

bool hasPicture(ByteSpan video, unsigned char streamType) {
    const auto isPicture = [](std::size_t, UnitKind kind) { return kind == UnitKind::PICTURE; };
    return hasUnit(video, streamType, isPicture);
}

struct AccessPoint {
    std::size_t begin;  ///< Of the first unit of its picture.
    std::size_t header;
};

std::optional<AccessPoint> findAccessPoint(ByteSpan video, unsigned char streamType) {
    std::optional<std::size_t> begin;
    std::optional<AccessPoint> found;
    hasUnit(video, streamType, [&](std::size_t at, UnitKind kind) {
        if (kind == UnitKind::HEADER) found = {begin.value_or(at), at};
        begin = kind == UnitKind::OTHER ? std::optional(begin.value_or(at)) : std::nullopt;
        return found.has_value();
    });
    return found;
}

/// The header of a PES packet, with nothing optional but its times, and no length stated.
Bytes shortHeaderOf(ByteSpan packet) {
    Bytes header = {0, 0, 1, 0xE0, 0, 0, 0x80, 0, 0};
    if (packet.size() < header.size()) return header;
    header[3] = packet[3];
    const std::uint8_t length = packet[7] >> 6 == 3 ? 10 : packet[7] >> 6 == 2 ? 5 : 0;
    const ByteSpan times = packet.subspan(header.size());
    if (packet[kPESHeaderLengthAt] < length || times.size() < length) return header;
    header[7] = packet[7] & 0xC0;
    header[kPESHeaderLengthAt] = length;
    return join(header, times.first(length));
}

/// How many bytes at the end may begin a unit, the kind of which they do not tell.
std::size_t countUntold(ByteSpan video) {
    constexpr std::uint8_t kStartCode[] = {0, 0, 1};
    std::size_t count = std::min(video.size(), kUnitStart - 1);
    for (; count > 0; --count) {
        const ByteSpan start = video.last(count).first(std::min(count, kStartCodeLength));
        if (std::ranges::equal(start, ByteSpan(kStartCode).first(start.size()))) break;
    }
    return count;
}

/// Appends a transport packet of the video, filled up with stuffing. Its counter is left open.
void appendPacket(Bytes& out, std::uint16_t pid, bool startsUnit, ByteSpan adaptation,
                  ByteSpan payload) {
    Bytes field(TransportPacket::kCapacity - payload.size(), 0xFF);
    if (field.size() > 1) field[1] = 0;  // the flags
    std::ranges::copy(adaptation, field.begin());
    if (!field.empty()) field[0] = static_cast<std::uint8_t>(field.size() - 1);
    const int start = startsUnit ? TransportPacket::kUnitStartFlag : 0;
    const int content = (field.empty() ? 0 : TransportPacket::kAdaptationFlag) |
                        (payload.empty() ? 0 : TransportPacket::kPayloadFlag);
    const Bytes header = {TransportPacket::kSyncByte, static_cast<std::uint8_t>(start | pid >> 8),
                          static_cast<std::uint8_t>(pid), static_cast<std::uint8_t>(content)};
    out = join(out, header, field, payload);
}

}  // namespace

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
    return true;
}

bool Slicer::read(Buffer& data) {
    if (!_initialized) return false;
    const Bytes bytes = takeUnreadBytes(data);
    return bytes.empty() || read(bytes.data(), static_cast<unsigned int>(bytes.size()));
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
    _slice = Slice::AWAITED;
    _pesStart.clear();
    _beginsAmidstUnit = false;
    _lastVideo.clear();
    _withheld.clear();
}

Slicer::StatusEnum Slicer::write(Bytes& out, std::size_t room) {
    if (!_initialized) return NOT_INITIALIZED;
    if (!_program.packets.empty() && !_videoPID) return UNSUPPORTED_VIDEO;

    _position = findPackets(_input, _position);
    while (_input.size() - _position >= kPacketSize) {
        if (out.size() + getRoomNeeded() > room) {
            return out.empty() ? INVALID_ARGUMENTS : NEED_MORE_DATA;
        }
        if (_input[_position] != TransportPacket::kSyncByte) {
            _position = findPackets(_input, _position + kPacketSize);
            continue;
        }
        if (next().pid() == _videoPID) {
            returnWithheld();
            const bool isAccessPoint =
                awaitsAccessPoint() && (beginsAccessPoint() || cutAtAccessPoint());
            if (isAccessPoint && std::exchange(_slice, Slice::NEXT) == Slice::OPEN) {
                _sliceBytes = 0;
                return SLICE_COMPLETE;
            }
            withholdStart();
        }
        const Packet packet(&_input[_position], kPacketSize);
        _position += kPacketSize;
        process(packet, out);
    }
    return NEED_MORE_DATA;
}

TransportPacket Slicer::next() const {
    return TransportPacket(Packet(&_input[_position], kPacketSize));
}

bool Slicer::awaitsAccessPoint() const {
    return _slice == Slice::AWAITED || (_sliceLength != 0 && _sliceBytes >= _sliceLength);
}

/// Whether the next packet begins a PES packet with one.
bool Slicer::beginsAccessPoint() const {
    if (!next().startsUnit()) return false;
    const ByteSpan video = videoOf(next());
    const Bytes ahead = join(video, peekVideo());
    const auto found = findAccessPoint(ahead, _videoType);
    return found && found->begin < video.size() && isZero(ByteSpan(ahead).first(found->begin));
}

/// Where an access point lies amidst the next packet, replaces that by several, of which it begins
/// one. Whether that comes next now.
bool Slicer::cutAtAccessPoint() {
    const ByteSpan video = videoOf(next());
    const std::size_t before = _lastVideo.size();
    const std::size_t end = before + video.size();
    const Bytes bytes = join(_lastVideo, video, peekVideo());
    const auto found = findAccessPoint(bytes, _videoType);
    if (!found || found->header >= end) return false;
    const bool hasLead = found->begin >= before && found->header - found->begin <= kLongestLead;
    std::size_t at = hasLead ? found->begin : found->header;
    if (at > before && bytes[at - 1] == 0) --at;
    _cutsPackets = true;
    // What has been written can neither begin the next slice nor have its length changed.
    if (_slice == Slice::OPEN && (at < before || !mayEndUnit())) return false;
    return split(std::max(at, before) - before, ByteSpan(bytes).subspan(at, end - at));
}

/// What comes next of the video, if that follows the next packet at once: enough to tell a unit
/// that begins in that.
ByteSpan Slicer::peekVideo() const {
    const std::size_t at = _position + kPacketSize;
    if (_input.size() < at + kPacketSize) return {};
    const TransportPacket packet(Packet(&_input[at], kPacketSize));
    if (!packet.hasSyncByte() || packet.pid() != _videoPID) return {};
    const ByteSpan video = videoOf(packet);
    return video.first(std::min(video.size(), kUnitStart - 1));
}

/// Whether the present PES packet can end in the next packet, as no length that says otherwise has
/// been written.
bool Slicer::mayEndUnit() const {
    return next().startsUnit() || _isUnbounded;
}

/// Takes from the end of the next packet what may begin the access point of the next slice, which
/// only the video's packet after that will tell.
void Slicer::withholdStart() {
    const bool isLast = _sliceLength != 0 && _sliceBytes + kPacketSize >= _sliceLength;
    const bool isTold = awaitsAccessPoint() && !peekVideo().empty();
    if (_slice != Slice::OPEN || !isLast || isTold || !_cutsPackets || !mayEndUnit()) return;
    const TransportPacket packet = next();
    const ByteSpan payload = packet.payload();
    const std::size_t kept = payload.size() - countUntold(videoOf(packet));
    if (kept == payload.size()) return;
    _withheld = join(payload.subspan(kept));
    Bytes shorter;
    appendPacket(shorter, packet.pid(), packet.startsUnit(), adaptationOf(packet),
                 payload.first(kept));
    replacePacket(std::move(shorter));
}

/// Puts the withheld bytes before the next packet.
void Slicer::returnWithheld() {
    if (_withheld.empty() || videoOf(next()).empty()) return;
    Bytes packets;
    appendPacket(packets, next().pid(), false, {}, std::exchange(_withheld, {}));
    replacePacket(join(packets, Packet(&_input[_position], kPacketSize)));
}

/// Puts one or more packets in the place of the next. They end with its counter.
void Slicer::replacePacket(Bytes packets) {
    unsigned int counted = 0;
    for (std::size_t end = packets.size(); end > 0; end -= kPacketSize) {
        // ISO/IEC 13818-1 clause 2.4.3.3: a packet without payload does not count.
        std::uint8_t& flags = packets[end - kPacketSize + 3];
        flags = (flags & 0xF0) | ((next().counter() - counted) & 0x0F);
        counted += (flags & TransportPacket::kPayloadFlag) != 0;
    }
    _packetsAdded += counted - 1;
    const std::size_t added = packets.size() - kPacketSize;
    const std::size_t lacking = added - std::min(added, _position);
    _input.insert(_input.begin(), lacking, 0);
    _position = _position + lacking - added;
    std::ranges::copy(packets, _input.begin() + static_cast<std::ptrdiff_t>(_position));
}

/// Ends the PES packet after so many bytes of video in the next packet, and begins one with the
/// rest. Whether that comes next now.
bool Slicer::split(std::size_t videoLength, ByteSpan rest) {
    const TransportPacket packet = next();
    const ByteSpan payload = packet.payload();
    const ByteSpan video = videoOf(packet);
    const ByteSpan head = payload.first(payload.size() - video.size() + videoLength);
    ByteSpan adaptation = adaptationOf(packet);
    if (head.empty() && adaptation.size() > kLongestAdaptation) return false;

    // The times are those of the first picture that begins in a PES packet.
    const bool areGiven = hasPicture(join(_lastVideo, video.first(videoLength)), _videoType);
    const ByteSpan start = packet.startsUnit() ? payload : ByteSpan(_pesStart);
    const Bytes unit = join(shortHeaderOf(areGiven ? ByteSpan() : start), rest);

    // The first keeps the adaptation field, which may hold the clock.
    Bytes packets;
    const auto append = [&](ByteSpan bytes, bool startsUnit) {
        appendPacket(packets, packet.pid(), startsUnit, std::exchange(adaptation, {}), bytes);
    };
    if (!head.empty()) append(head, packet.startsUnit());
    for (ByteSpan left = unit; !left.empty();) {
        const std::size_t room = TransportPacket::kCapacity - adaptation.size();
        const ByteSpan part = left.first(std::min(left.size(), room));
        append(part, left.size() == unit.size());
        left = left.subspan(part.size());
    }
    replacePacket(std::move(packets));
    return head.empty();
}

void Slicer::process(Packet packet, Bytes& out) {
    learnTables(packet);  // again and again: those of a recording that was joined on may differ
    const TransportPacket view(packet);
    const unsigned short pid = view.pid();
    if (pid == _videoPID) follow(view);
    if (_slice == Slice::AWAITED) return;
    if (std::exchange(_slice, Slice::OPEN) == Slice::NEXT) {
        for (Table* table : {&_association, &_program}) writeData(table->packets, table, out);
    }
    if (pid == _videoPID) return writeVideo(packet, out);
    writeData(packet,
              pid == _association.pid ? &_association
              : pid == _program.pid   ? &_program
                                      : nullptr,
              out);
}

/// Notes what a cut in the video's next packet must know of those before.
void Slicer::follow(const TransportPacket& packet) {
    const ByteSpan video = videoOf(packet);
    if (packet.startsUnit()) {
        const auto unit = findStartCode(video);
        _beginsAmidstUnit = !video.empty() && !(unit && isZero(video.first(*unit)));
        _pesStart.assign(packet.payload().begin(), packet.payload().end());
    }
    _lastVideo.insert(_lastVideo.end(), video.begin(), video.end());
    if (hasPicture(_lastVideo, _videoType)) {
        _cutsPackets = _cutsPackets || _beginsAmidstUnit;
        _pesStart.clear();
    }
    _lastVideo.erase(_lastVideo.begin(),
                     _lastVideo.end() - std::min(_lastVideo.size(), kUnitStart - 1));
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
    Bytes packets = encodeTable(table, _program.pid);
    if (packets.empty() || !table.getElementaryStreamPIDs(pids)) return false;
    _program.packets = std::move(packets);
    const auto video = std::ranges::find_if(pids, [&](unsigned short pid) {
        return table.getElementaryStreamType(_videoType, pid) &&
               (_videoType == kMpeg2StreamType || _videoType == kH264StreamType);
    });
    _videoPID = video != pids.end() ? std::optional(*video) : std::nullopt;
    return true;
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

void Slicer::writeVideo(Packet packet, Bytes& out) {
    writeData(packet, nullptr, out);
    const TransportPacket view(packet);
    std::uint8_t* const written = &out[out.size() - kPacketSize];
    written[3] = (packet[3] & 0xF0) | ((view.counter() + _packetsAdded) & 0x0F);
    const ByteSpan payload = view.payload();
    if (!view.startsUnit() || payload.size() <= kPESHeaderLengthAt) return;
    std::uint8_t* const length = written + kPacketSize - payload.size() + kPESLengthAt;
    if (_cutsPackets) length[0] = length[1] = 0;
    _isUnbounded = length[0] == 0 && length[1] == 0;
}

std::size_t Slicer::getRoomNeeded() const {
    return kPacketSize +
           (_slice == Slice::OPEN ? 0 : _association.packets.size() + _program.packets.size());
}

}  // namespace quarnel::codecs::mpeg2
