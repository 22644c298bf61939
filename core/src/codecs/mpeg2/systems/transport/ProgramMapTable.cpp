/*
 * Holds the map of one program, with its clock PID, its descriptors and its streams by PID, and
 * turns it into a section and back. Descriptors are stored as raw bytes; the overloads that take
 * or give lists convert them through a `Buffer`. A program number other than zero makes the table
 * valid, and `write` refuses without one.
 */
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"

#include "core/src/codecs/mpeg2/systems/transport/TableSection.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// The upper four bits of a length field are reserved: 0xF00C states 12 bytes.
constexpr std::uint16_t kLoopLengthMask = 0x0FFF;

Bytes readLoop(bytes::ByteReader& in) {
    return toBytes(in.bytes(in.u16() & kLoopLengthMask));
}

void writeLoop(bytes::ByteWriter& out, ByteSpan loop) {
    out.u16(0xF000 | loop.size()).bytes(loop);
}

bool giveLoop(ByteSpan loop, Buffer& out) {
    out.clear();
    return appendBytes(out, loop);
}

bool giveLoop(ByteSpan loop, std::list<Descriptor>& out) {
    Buffer source;
    if (!appendBytes(source, loop)) return false;
    // Parsing stops at the first descriptor that cannot be read, be it at the end or before, and
    // the result is true either way.
    for (Descriptor descriptor; descriptor.read(source);) out.push_back(descriptor);
    return true;
}

// Stops at the first failure with the earlier descriptors already in `out`, so callers pass a
// buffer of their own and discard it then.
bool writeAll(const std::list<Descriptor>& descriptors, Buffer& out) {
    return std::ranges::all_of(descriptors,
                               [&](const Descriptor& each) { return each.write(out); });
}

}  // namespace

bool ProgramMapTable::getProgramInformation(Buffer& out) const {
    return giveLoop(_information, out);
}

bool ProgramMapTable::getProgramInformation(std::list<Descriptor>& out) const {
    return giveLoop(_information, out);
}

bool ProgramMapTable::getElementaryStreamPIDs(std::list<unsigned short>& out) const {
    out.clear();
    for (const auto& [pid, stream] : _streams) out.push_back(pid);
    return true;
}

bool ProgramMapTable::getElementaryStreamType(unsigned char& type, unsigned short pid) const {
    // `at` would throw for an unknown PID, hence the check first; `type` is then left alone.
    if (!isElementaryStream(pid)) return false;
    type = _streams.at(pid).type;
    return true;
}

bool ProgramMapTable::getElementaryStreamInformation(Buffer& out, unsigned short pid) const {
    return isElementaryStream(pid) && giveLoop(_streams.at(pid).information, out);
}

bool ProgramMapTable::getElementaryStreamInformation(std::list<Descriptor>& out,
                                                     unsigned short pid) const {
    return isElementaryStream(pid) && giveLoop(_streams.at(pid).information, out);
}

// Zero is refused because the association table uses it for the network PID. `read` relies on this
// to turn down a section that states it.
bool ProgramMapTable::setProgramNumber(unsigned short programNumber) {
    if (programNumber == 0) return false;
    _programNumber = programNumber;
    return _valid = true;
}

// On failure the former information stays.
bool ProgramMapTable::setProgramInformation(Buffer& data, unsigned int count) {
    auto loop = takeBytes(data, count);
    if (loop) _information = std::move(*loop);
    return loop.has_value();
}

// The loop is encoded in full before anything is stored, so one bad descriptor leaves the table
// unchanged.
bool ProgramMapTable::setProgramInformation(const std::list<Descriptor>& descriptors) {
    Buffer loop;
    return writeAll(descriptors, loop) && setProgramInformation(loop, loop.getLength());
}

// A PID that is added again replaces its stream. There is no count here: all unread bytes of
// `information` become the stream's loop.
bool ProgramMapTable::addElementaryStream(unsigned short pid, unsigned char streamType,
                                          Buffer& information) {
    _streams[pid] = {streamType, takeUnreadBytes(information)};
    return true;
}

bool ProgramMapTable::addElementaryStream(unsigned short pid, unsigned char streamType,
                                          const std::list<Descriptor>& descriptors) {
    Buffer loop;
    return writeAll(descriptors, loop) && addElementaryStream(pid, streamType, loop);
}

bool ProgramMapTable::copy(ProgramMapTable& target) const {
    target = _valid ? *this : ProgramMapTable{};
    return true;
}

// Fills a table of its own and moves it here at the end, so a section that is unfinished or
// malformed changes neither this table nor `input`.
ReadStatusEnum ProgramMapTable::read(ByteSpan& input) {
    ByteSpan rest = input;
    TableSection section{TableSection::ProgramMap};
    if (const auto status = section.read(rest); status != ReadStatusEnum::COMPLETE) return status;

    ProgramMapTable table;
    bytes::ByteReader in(section.body);
    table._version = section.version;
    table._current = section.current;
    table._pcrPID = in.u16() & kPIDMask;
    table._information = readLoop(in);
    // A stream takes five bytes and its loop: with 6 bytes of descriptors, the next one begins 11
    // bytes on.
    while (!in.atEnd()) {
        const std::uint8_t type = in.u8();
        const std::uint16_t pid = in.u16() & kPIDMask;
        table._streams[pid] = {type, readLoop(in)};
    }
    // A program's map must fit in one section, so a last number other than 0 is refused. For a
    // map, the section's owner is the program number.
    if (!in.ok() || section.lastNumber != 0 || !table.setProgramNumber(section.owner)) {
        return ReadStatusEnum::MALFORMED;
    }

    *this = std::move(table);
    input = rest;
    return ReadStatusEnum::COMPLETE;
}

bool ProgramMapTable::write(Bytes& out) const {
    if (!_valid) return false;
    Bytes body;
    bytes::ByteWriter writer(body);
    // The order must match that in `read`: clock PID, program loop, then type, PID and loop of
    // each stream.
    writer.u16(kPIDReservedBits | _pcrPID);
    writeLoop(writer, _information);
    for (const auto& [pid, stream] : _streams) {
        writer.u8(stream.type).u16(kPIDReservedBits | pid);
        writeLoop(writer, stream.information);
    }
    // No section numbers are given, since a map is a single section.
    const TableSection section{.tableID = TableSection::ProgramMap,
                               .owner = _programNumber,
                               .version = _version,
                               .current = _current,
                               .body = body};
    return section.write(out);
}

}  // namespace quarnel::codecs::mpeg2
