/*
 * Files the sections of a demultiplexer by PID: those on the association PID go to
 * `_associations`, those on a program's PID to `_maps`. A map is therefore taken only after the
 * association table has listed its PID. Two sets of PIDs are derived from these tables, one
 * rebuilt with each association section, the other when the selected program or its map changes.
 */
#include "core/src/codecs/mpeg2/systems/transport/ProgramDirectory.h"

#include <utility>

namespace quarnel::codecs::mpeg2 {

std::optional<DecodedTypeEnum> ProgramDirectory::read(std::uint16_t pid, ByteSpan& input) {
    const bool isAssociation = pid == kAssociationPID;
    if (unsigned short number = 0; !isAssociation && !_associations.isProgram(pid, number)) {
        input = {};
        return std::nullopt;
    }
    std::optional<DecodedTypeEnum> type;
    ReadStatusEnum status{};
    // Takes section after section until one is unfinished or malformed. `type` keeps what was read
    // before that, so a bad section does not hide the good ones ahead of it.
    while ((status = isAssociation ? readAssociations(input) : readMap(input)) ==
           ReadStatusEnum::COMPLETE) {
        type = isAssociation ? DecodedTypeEnum::PROGRAM_ASSOCIATION_TABLE
                             : DecodedTypeEnum::PROGRAM_MAP_TABLE;
    }
    // Left in place, the same bytes would fail again at the next call.
    if (status == ReadStatusEnum::MALFORMED) input = {};
    return type;
}

ReadStatusEnum ProgramDirectory::readAssociations(ByteSpan& input) {
    ReadStatusEnum status = _associations.read(input);
    if (status == ReadStatusEnum::MALFORMED) {
        // A table takes no section of another stream, but one may follow, as in joined recordings.
        ProgramAssociationTable next;
        status = next.read(input);
        if (status == ReadStatusEnum::COMPLETE) {
            // Maps of the old stream must go, as the new one may use the same program numbers.
            // This waits until its section has proved readable.
            forgetTables();
            _associations = std::move(next);
        }
    }
    if (status != ReadStatusEnum::COMPLETE) return status;

    _tablePIDs.reset();
    bool listsSelected = false;
    ProgramAssociationTable::ProgramMap programs;
    // An `int`, since a counter of one byte could never pass a last number of 255.
    for (int section = 0; section <= _associations.getLastSectionNumber(); ++section) {
        _associations.getProgramMap(programs, section);
        for (const auto& [programNumber, pid] : programs) {
            _tablePIDs.set(pid);
            listsSelected = listsSelected || programNumber == _selected;
        }
    }
    // The selection itself stays, so the program passes again once its map is read anew.
    if (!listsSelected) _selectedPIDs.reset();
    return status;
}

// Several programs may share one PID, so a map is filed under the number that it states itself.
ReadStatusEnum ProgramDirectory::readMap(ByteSpan& input) {
    ProgramMapTable table;
    const ReadStatusEnum status = table.read(input);
    if (status != ReadStatusEnum::COMPLETE) return status;
    const std::uint16_t programNumber = table.getProgramNumber();
    _maps[programNumber] = std::move(table);
    if (programNumber == _selected) updateSelectedPIDs();
    return status;
}

void ProgramDirectory::forgetTables() {
    _associations.reset();
    _maps.clear();
    _tablePIDs.reset();
}

const ProgramMapTable* ProgramDirectory::findMap(std::uint16_t programNumber) const {
    const auto found = _maps.find(programNumber);
    return found != _maps.end() ? &found->second : nullptr;
}

void ProgramDirectory::selectProgram(std::optional<std::uint16_t> programNumber) {
    // A newly selected program lets nothing through until its map is known; selecting the same one
    // again keeps its PIDs.
    if (programNumber != _selected) _selectedPIDs.reset();
    _selected = programNumber;
    if (_selected) updateSelectedPIDs();
}

void ProgramDirectory::updateSelectedPIDs() {
    const ProgramMapTable* table = findMap(*_selected);
    // A map that is announced but not yet in force leaves the PIDs as they are.
    if (!table || !table->getCurrentNextIndicator()) return;
    std::list<unsigned short> pids;
    table->getElementaryStreamPIDs(pids);
    _selectedPIDs.reset();
    for (const unsigned short pid : pids) _selectedPIDs.set(pid);
    // The clock may travel on a PID that is none of the streams'.
    _selectedPIDs.set(table->getPCRPID());
}

}  // namespace quarnel::codecs::mpeg2
