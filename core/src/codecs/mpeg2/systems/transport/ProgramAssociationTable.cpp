/*
 * Holds the sections of one stream's association table, in which program numbers map to PIDs, and
 * turns them into bytes and back. `read` and `addSection` fill the same list, where a section
 * number stands at most once, since a section that comes again replaces the earlier one. Questions
 * about a PID all go through `findEntry`. When a table is built by hand, `setTransportStreamID`
 * comes first, then `setLastSectionNumber`, then the sections.
 */
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/transport/TableSection.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {

void ProgramAssociationTable::getSectionNumbers(std::list<unsigned char>& out) const {
    out.clear();
    for (const Section& section : _sections) out.push_back(section.number);
}

// `out` is emptied when the section is not held, so a caller may use one map for several sections,
// and gaps among them yield no programs of an earlier call.
bool ProgramAssociationTable::getProgramMap(ProgramMap& out, unsigned char sectionNumber) const {
    const auto section = std::ranges::find(_sections, sectionNumber, &Section::number);
    out = section != _sections.end() ? section->programs : ProgramMap{};
    return section != _sections.end();
}

// The entry points into `_sections`, so it must not be kept across a change of the table.
auto ProgramAssociationTable::findEntry(unsigned short pid) const -> const ProgramMap::value_type* {
    for (const Section& section : _sections) {
        for (const auto& entry : section.programs) {
            if (entry.second == pid) return &entry;
        }
    }
    return nullptr;
}

// Number 0 lists the network PID and is no program. `programNumber` is then set to 0 although the
// result is false; for an unlisted PID it stays as it was.
bool ProgramAssociationTable::isProgram(unsigned short pid, unsigned short& programNumber) const {
    const auto* entry = findEntry(pid);
    if (entry) programNumber = entry->first;
    return entry && entry->first != 0;
}

bool ProgramAssociationTable::isNetwork(unsigned short pid) const {
    const auto* entry = findEntry(pid);
    return entry && entry->first == 0;
}

bool ProgramAssociationTable::isPSI(unsigned short pid) const {
    return findEntry(pid) != nullptr;
}

// A valid table keeps its ID, and the call merely tells whether `id` is the same. Otherwise the
// sections added so far are dropped, which is why this must precede `addSection`.
bool ProgramAssociationTable::setTransportStreamID(unsigned short id) {
    if (_valid) return id == _transportStreamID;
    _sections.clear();
    _transportStreamID = id;
    return _valid = true;
}

// Refuses a number that would leave a held section beyond the end: with sections 0 and 3, 2 is
// refused and 3 accepted.
bool ProgramAssociationTable::setLastSectionNumber(unsigned char number) {
    const auto isBeyond = [&](const Section& section) { return section.number > number; };
    if (std::ranges::any_of(_sections, isBeyond)) return false;
    _lastSectionNumber = number;
    return true;
}

bool ProgramAssociationTable::addSection(unsigned char sectionNumber, const ProgramMap& programs) {
    if (sectionNumber > _lastSectionNumber) return false;
    const auto section = std::ranges::find(_sections, sectionNumber, &Section::number);
    if (section != _sections.end()) {
        section->programs = programs;
    } else {
        _sections.push_back({sectionNumber, programs});
    }
    return true;
}

// What was put into a table that is not yet valid is not passed on; `target` becomes empty
// instead.
bool ProgramAssociationTable::copy(ProgramAssociationTable& target) const {
    target = _valid ? *this : ProgramAssociationTable{};
    return true;
}

// `input` moves past the section only on COMPLETE. `ProgramDirectory` depends on that to offer a
// refused section to a second table.
ReadStatusEnum ProgramAssociationTable::read(ByteSpan& input) {
    ByteSpan rest = input;
    TableSection section{TableSection::ProgramAssociation};
    if (const auto status = section.read(rest); status != ReadStatusEnum::COMPLETE) return status;

    ProgramMap programs;
    bytes::ByteReader in(section.body);
    while (!in.atEnd()) {
        const std::uint16_t programNumber = in.u16();
        programs[programNumber] = in.u16() & kPIDMask;
    }
    // The ID binds only once sections are held. An empty table takes that of the first section it
    // reads, even in place of one that was set.
    const bool isForeign = !_sections.empty() && section.owner != _transportStreamID;
    if (!in.ok() || isForeign || !addSection(section.number, programs)) {
        return ReadStatusEnum::MALFORMED;
    }

    // A newer section may state a lower end: if 0 to 3 are held and the last is now 1, sections 2
    // and 3 go.
    std::erase_if(_sections, [&](const Section& old) { return old.number > section.lastNumber; });
    _transportStreamID = section.owner;
    _version = section.version;
    _lastSectionNumber = section.lastNumber;
    _valid = true;
    input = rest;
    return ReadStatusEnum::COMPLETE;
}

// Writes one section, so a table of several needs a call for each number.
bool ProgramAssociationTable::write(Bytes& out, unsigned char sectionNumber) const {
    ProgramMap programs;
    if (!_valid || !getProgramMap(programs, sectionNumber)) return false;
    Bytes body;
    for (const auto& [programNumber, pid] : programs) {
        bytes::ByteWriter(body).u16(programNumber).u16(kPIDReservedBits | pid);
    }
    const TableSection section{.tableID = TableSection::ProgramAssociation,
                               .owner = _transportStreamID,
                               .version = _version,
                               .number = sectionNumber,
                               .lastNumber = _lastSectionNumber,
                               .body = body};
    return section.write(out);
}

}  // namespace quarnel::codecs::mpeg2
