#pragma once

#include <bitset>
#include <map>
#include <optional>

#include "core/src/codecs/mpeg2/systems/transport/TransportPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"

namespace quarnel::codecs::mpeg2 {

/// The tables that a demultiplexer has read, and what they say about each PID.
class ProgramDirectory {
public:
    /// Reads the sections at the front of `input`, which came on `pid`, and leaves there only an
    /// unfinished one. Gives the kind of table, if a section was read.
    std::optional<DecodedTypeEnum> read(std::uint16_t pid, ByteSpan& input);
    /// Keeps the selection and its PIDs.
    void forgetTables();

    const ProgramAssociationTable& associations() const { return _associations; }
    const ProgramMapTable* findMap(std::uint16_t programNumber) const;
    bool carriesTables(std::uint16_t pid) const {
        return pid <= kConditionalAccessPID || _tablePIDs[pid];
    }

    void selectProgram(std::optional<std::uint16_t> programNumber);
    /// Whether an elementary stream on `pid` passes the selection.
    bool admits(std::uint16_t pid) const {
        return _selected ? _selectedPIDs[pid] : !isReservedPID(pid);
    }

private:
    ReadStatusEnum readAssociations(ByteSpan& input);
    ReadStatusEnum readMap(ByteSpan& input);
    void updateSelectedPIDs();

    ProgramAssociationTable _associations;
    std::map<std::uint16_t, ProgramMapTable> _maps;
    std::bitset<kPIDCount> _tablePIDs;
    std::optional<std::uint16_t> _selected;
    std::bitset<kPIDCount> _selectedPIDs;
};

}  // namespace quarnel::codecs::mpeg2
