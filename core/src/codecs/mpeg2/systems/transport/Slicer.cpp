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
/// Of video, of a length that is not stated, without times.
constexpr std::uint8_t kPlainPESHeader[] = {0, 0, 1, 0xE0, 0, 0, 0x80, 0, 0};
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

enum class Unit { HEADER, PICTURE, REST_OF_PICTURE, OTHER };

/// Tells a unit from its first two bytes. A header is a sequence header or a sequence parameter
/// set.
Unit kindOf(std::uint8_t code, std::uint8_t next, bool isH264) {
    if (!isH264) {
        if (code == 0xB3) return Unit::HEADER;
        return code == 0x00 ? Unit::PICTURE : Unit::REST_OF_PICTURE;
    }
    const unsigned int type = code & 0x1F;
    if (type == 7 && (code & 0x60) != 0) return Unit::HEADER;
    // The first slice of a picture begins with macroblock 0, which is coded as a one.
    if (type == 1 || type == 2 || type == 5) {
        return next & 0x80 ? Unit::PICTURE : Unit::REST_OF_PICTURE;
    }
    const bool endsPicture = type == 3 || type == 4 || type == 10 || type == 11;
    return endsPicture ? Unit::REST_OF_PICTURE : Unit::OTHER;
}

struct AccessPoint {
    std::size_t begin;  ///< Of the first unit of its picture.
    std::size_t header;
};

std::optional<AccessPoint> findAccessPoint(ByteSpan video, bool isH264) {
    std::optional<std::size_t> begin;
    for (auto at = findStartCode(video); at && *at + kUnitStart <= video.size();
         at = findStartCode(video, *at + 1)) {
        const Unit unit = kindOf(video[*at + 3], video[*at + 4], isH264);
        if (unit == Unit::HEADER) return AccessPoint{begin.value_or(*at), *at};
        if (unit != Unit::OTHER) {
            begin.reset();
        } else if (!begin) {
            begin = at;
        }
    }
    return std::nullopt;
}

/// The header of a PES packet, with nothing optional but its times.
Bytes shortHeaderOf(ByteSpan packet) {
    Bytes header(std::begin(kPlainPESHeader), std::end(kPlainPESHeader));
    if (packet.size() <= kPESHeaderLengthAt) return header;
    const std::size_t length = packet[7] >> 6 == 3 ? 10 : packet[7] >> 6 == 2 ? 5 : 0;
    header[3] = packet[3];
    if (packet[kPESHeaderLengthAt] < length || packet.size() < header.size() + length) {
        return header;
    }
    header[7] = packet[7] & 0xC0;
    header[kPESHeaderLengthAt] = static_cast<std::uint8_t>(length);
    const ByteSpan times = packet.subspan(header.size(), length);
    header.insert(header.end(), times.begin(), times.end());
    return header;
}

bool beginsWithUnit(ByteSpan video) {
    const auto isZero = [](std::uint8_t byte) { return byte == 0; };
    const auto start = findStartCode(video);
    return start && std::ranges::all_of(video.first(*start), isZero);
}

/// How many bytes at the end may begin a unit, the kind of which they do not tell.
std::size_t countUntold(ByteSpan video) {
    constexpr std::uint8_t kStartCode[] = {0, 0, 1};
    std::size_t count = std::min(video.size(), kUnitStart - 1);
    const auto mayBeginUnit = [&] {
        const ByteSpan end = video.last(count);
        return std::ranges::equal(end.first(std::min<std::size_t>(count, 3)),
                                  ByteSpan(kStartCode).first(std::min<std::size_t>(count, 3)));
    };
    while (count > 0 && !mayBeginUnit()) --count;
    return count;
}

/// Appends a transport packet of the video, filled up with stuffing.
void appendPacket(Bytes& out, std::uint16_t pid, bool startsUnit, ByteSpan adaptation,
                  ByteSpan payload) {
    const std::size_t room = TransportPacket::kCapacity - payload.size();
    const std::uint8_t content =
        TransportPacket::kPayloadFlag | (room > 0 ? TransportPacket::kAdaptationFlag : 0);
    const std::size_t end = out.size() + TransportPacket::kHeaderLength + room;
    out.insert(
        out.end(),
        {TransportPacket::kSyncByte,
         static_cast<std::uint8_t>((startsUnit ? TransportPacket::kUnitStartFlag : 0) | pid >> 8),
         static_cast<std::uint8_t>(pid), content});
    if (room > 0) out.push_back(static_cast<std::uint8_t>(room - 1));
    if (room > 1 && adaptation.size() < 2) out.push_back(0);  // the flags
    if (adaptation.size() > 1) out.insert(out.end(), adaptation.begin() + 1, adaptation.end());
    out.resize(end, 0xFF);
    out.insert(out.end(), payload.begin(), payload.end());
}

}  // namespace

void Slicer::Progress::follow(Packet packet, ByteSpan video, bool isH264) {
    const TransportPacket view(packet);
    if (view.startsUnit()) {
        pesHeader = shortHeaderOf(view.payload());
        beginsAmidstUnit = !video.empty() && !beginsWithUnit(video);
    }
    lastVideo.insert(lastVideo.end(), video.begin(), video.end());
    for (auto at = findStartCode(lastVideo); at && *at + kUnitStart <= lastVideo.size();
         at = findStartCode(lastVideo, *at + 1)) {
        if (kindOf(lastVideo[*at + 3], lastVideo[*at + 4], isH264) != Unit::PICTURE) continue;
        pesHeader.assign(std::begin(kPlainPESHeader), std::end(kPlainPESHeader));
        cutsPictures = cutsPictures || beginsAmidstUnit;
        break;
    }
    lastVideo.erase(lastVideo.begin(),
                    lastVideo.end() - std::min(lastVideo.size(), kUnitStart - 1));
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
    _startPending = _tablesPending = true;
    _progress = {};
    _withheld.clear();
}

Slicer::StatusEnum Slicer::write(Bytes& out, std::size_t room) {
    if (!_initialized) return NOT_INITIALIZED;
    if (!_program.packets.empty() && !_videoPID) return UNSUPPORTED_VIDEO;

    for (bool inStep = synchronize(); inStep && _input.size() - _position >= kPacketSize;) {
        if (out.size() + getRoomNeeded() > room) {
            return out.empty() ? INVALID_ARGUMENTS : NEED_MORE_DATA;
        }
        const bool isSound = _input[_position] == TransportPacket::kSyncByte;
        if (isSound && !_withheld.empty()) returnWithheld();
        const bool isAccessPoint = isSound && awaitsAccessPoint() && beginsAccessPoint();
        if (isAccessPoint && !_startPending) {
            _tablesPending = true;
            _sliceBytes = 0;
            return SLICE_COMPLETE;
        }
        if (isSound && mayCutNextPacket()) withholdStart();
        const Packet packet(&_input[_position], kPacketSize);
        _position += kPacketSize;
        if (isSound) {
            process(packet, isAccessPoint, out);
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

/// Whether one begins with the next packet of the input. Where it lies amidst that, the packet is
/// replaced by several, of which it begins one.
bool Slicer::beginsAccessPoint() {
    const TransportPacket packet(Packet(&_input[_position], kPacketSize));
    if (packet.pid() != _videoPID) return false;
    const ByteSpan video = videoOf(packet);
    const ByteSpan next = peekVideo();
    Bytes bytes = _progress.lastVideo;
    const std::size_t before = bytes.size();
    const std::size_t end = before + video.size();
    bytes.insert(bytes.end(), video.begin(), video.end());
    bytes.insert(bytes.end(), next.begin(), next.end());
    if (packet.startsUnit()) {
        const ByteSpan ahead = ByteSpan(bytes).subspan(before);
        const auto found = findAccessPoint(ahead, _isH264);
        const auto isZero = [](std::uint8_t byte) { return byte == 0; };
        if (found && found->begin < video.size() &&
            std::ranges::all_of(ahead.first(found->begin), isZero)) {
            return true;
        }
    }

    const auto found = findAccessPoint(bytes, _isH264);
    if (!found || found->header >= end) return false;
    bytes.resize(end);
    const bool hasLead = found->begin >= before && found->header - found->begin <= kLongestLead;
    std::size_t at = hasLead ? found->begin : found->header;
    if (at > before && bytes[at - 1] == 0) --at;
    // What has been written can neither begin the next slice nor have its length changed.
    _cutsPackets = true;
    const bool isWritten = at < before || (!packet.startsUnit() && !_isUnbounded);
    if (isWritten && !_startPending) return false;
    return split(std::max(at, before) - before, ByteSpan(bytes).subspan(at));
}

/// What comes next of the video, if that follows the next packet at once: enough to tell a unit
/// that begins in that.
ByteSpan Slicer::peekVideo() const {
    const std::size_t at = _position + kPacketSize;
    if (_input.size() < at + kPacketSize) return {};
    const TransportPacket next(Packet(&_input[at], kPacketSize));
    if (!next.hasSyncByte() || next.pid() != _videoPID) return {};
    const ByteSpan video = videoOf(next);
    return video.first(std::min(video.size(), kUnitStart - 1));
}

/// Whether an access point that begins in the next packet would begin a slice.
bool Slicer::mayCutNextPacket() const {
    const TransportPacket packet(Packet(&_input[_position], kPacketSize));
    const bool isLast = _sliceLength != 0 && _sliceBytes + kPacketSize >= _sliceLength;
    return isLast && !_startPending && !_tablesPending && packet.pid() == _videoPID &&
           _cutsPackets && (packet.startsUnit() || _isUnbounded);
}

/// Takes from the end of the next packet what may begin an access point, which only the video's
/// packet after that will tell.
void Slicer::withholdStart() {
    const Packet packet(&_input[_position], kPacketSize);
    const TransportPacket view(packet);
    const ByteSpan video = videoOf(view);
    const std::size_t count = countUntold(video);
    const bool isTold = awaitsAccessPoint() && !peekVideo().empty();
    if (count == 0 || isTold) return;

    _withheld.assign(video.end() - static_cast<std::ptrdiff_t>(count), video.end());
    const ByteSpan payload = view.payload();
    const ByteSpan adaptation =
        view.afterHeader().first(TransportPacket::kCapacity - payload.size());
    Bytes shorter;
    appendPacket(shorter, view.pid(), view.startsUnit(), adaptation,
                 payload.first(payload.size() - count));
    shorter[3] |= view.counter();
    if (payload.size() == count) {  // ISO/IEC 13818-1 clause 2.4.3.3: it does not count then.
        shorter[3] &= ~TransportPacket::kPayloadFlag;
        --_packetsAdded;
    }
    replacePacket(shorter);
}

/// Puts the withheld bytes before the next packet, if that is one of the video.
void Slicer::returnWithheld() {
    const Packet packet(&_input[_position], kPacketSize);
    const TransportPacket view(packet);
    if (view.pid() != _videoPID || videoOf(view).empty()) return;
    Bytes packets;
    appendPacket(packets, view.pid(), false, {}, std::exchange(_withheld, {}));
    packets[3] |= (view.counter() - 1) & 0x0F;
    packets.insert(packets.end(), packet.begin(), packet.end());
    ++_packetsAdded;
    replacePacket(packets);
}

/// Puts one or more packets in the place of the next.
void Slicer::replacePacket(const Bytes& packets) {
    const std::size_t added = packets.size() - kPacketSize;
    const std::size_t lacking = added - std::min(added, _position);
    _input.insert(_input.begin(), lacking, 0);
    _position = _position + lacking - added;
    std::ranges::copy(packets, _input.begin() + static_cast<std::ptrdiff_t>(_position));
}

/// Ends the PES packet after so many bytes of video in the next packet, and begins one with the
/// rest. Whether that comes next now.
bool Slicer::split(std::size_t videoLength, ByteSpan rest) {
    const Packet packet(&_input[_position], kPacketSize);
    const TransportPacket view(packet);
    const ByteSpan video = videoOf(view);
    const ByteSpan payload = view.payload();
    const ByteSpan head = payload.first(payload.size() - video.size() + videoLength);
    ByteSpan adaptation = view.afterHeader().first(TransportPacket::kCapacity - payload.size());
    if (adaptation.size() > 1 && adaptation[1] == 0) adaptation = {};  // mere stuffing
    if (head.empty() && adaptation.size() > kLongestAdaptation) return false;

    Progress progress = _progress;
    progress.follow(packet, video.first(videoLength), _isH264);
    Bytes unit = progress.pesHeader.empty() ? shortHeaderOf({}) : progress.pesHeader;
    unit.insert(unit.end(), rest.begin(), rest.end());

    // The first keeps the adaptation field, which may hold the clock.
    Bytes packets;
    const auto append = [&](ByteSpan bytes, bool startsUnit) {
        appendPacket(packets, view.pid(), startsUnit, std::exchange(adaptation, {}), bytes);
    };
    if (!head.empty()) append(head, view.startsUnit());
    for (ByteSpan left = unit; !left.empty();) {
        const std::size_t room = TransportPacket::kCapacity - adaptation.size();
        const ByteSpan part = left.first(std::min(left.size(), room));
        append(part, left.size() == unit.size());
        left = left.subspan(part.size());
    }

    // They end where the one did, with its counter.
    const std::size_t added = packets.size() / kPacketSize - 1;
    for (std::size_t i = 0; i <= added; ++i) {
        packets[i * kPacketSize + 3] |= (view.counter() + i - added) & 0x0F;
    }
    _packetsAdded += static_cast<unsigned int>(added);
    const bool isNext = head.empty();
    replacePacket(packets);
    return isNext;
}

void Slicer::process(Packet packet, bool isAccessPoint, Bytes& out) {
    const bool hasTables = !_program.packets.empty();
    learnTables(packet);  // again and again: those of a recording that was joined on may differ
    if (!hasTables) return;
    const TransportPacket view(packet);
    if (view.pid() == _videoPID) {
        _progress.follow(packet, videoOf(view), _isH264);
        _cutsPackets = _cutsPackets || _progress.cutsPictures;
    }
    if (_startPending && !isAccessPoint) return;
    _startPending = false;

    if (std::exchange(_tablesPending, false)) {
        for (Table* table : {&_association, &_program}) writeData(table->packets, table, out);
    }
    const unsigned short pid = view.pid();
    if (pid == _videoPID) return writeVideo(packet, out);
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
           (_tablesPending ? _association.packets.size() + _program.packets.size() : 0);
}

}  // namespace quarnel::codecs::mpeg2
