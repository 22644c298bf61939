#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

/// The programs of a transport stream and the PIDs of their map tables (ISO/IEC 13818-1 clause
/// 2.4.4.3).
class QUARNEL_API ProgramAssociationTable {
public:
    using ReadStatusEnum = mpeg2::ReadStatusEnum;
    /// From program number to PID. Program 0 stands for the network information.
    using ProgramMap = std::map<unsigned short, unsigned short>;

    bool isValid() const { return _valid; }
    /// Whether every section up to the last is there.
    bool isComplete() const { return _valid && _sections.size() == _lastSectionNumber + 1u; }

    unsigned short getTransportStreamID() const { return _transportStreamID; }
    unsigned char getVersionNumber() const { return _version; }
    unsigned char getLastSectionNumber() const { return _lastSectionNumber; }
    /// Replaces `out` with the numbers, in the order in which the sections were added.
    void getSectionNumbers(std::list<unsigned char>& out) const;
    /// Replaces `out`; false, with `out` empty, for an unknown section.
    bool getProgramMap(ProgramMap& out, unsigned char sectionNumber) const;

    /// Whether `pid` carries a map table. `programNumber` is set also for the network PID, to 0.
    bool isProgram(unsigned short pid, unsigned short& programNumber) const;
    bool isNetwork(unsigned short pid) const;
    /// Whether the table lists `pid` in either role.
    bool isPSI(unsigned short pid) const;

    /// Starts a valid table without sections. A valid table keeps its id, and answers whether
    /// `id` is that one.
    bool setTransportStreamID(unsigned short id);
    void setVersionNumber(unsigned char version) { _version = version & 0x1F; }
    /// False when a section has a higher number.
    bool setLastSectionNumber(unsigned char number);
    /// Adds or replaces a section; false beyond the last section number.
    bool addSection(unsigned char sectionNumber, const ProgramMap& programs);

    void reset() { *this = {}; }
    bool copy(ProgramAssociationTable& target) const;

    /// Reads the section at the front of `input`. When `COMPLETE` it is dropped from there;
    /// otherwise nothing changes.
    ReadStatusEnum read(std::span<const std::uint8_t>& input);
    /// Appends a section. False when the table is not valid or the section unknown or too long.
    bool write(std::vector<std::uint8_t>& out, unsigned char sectionNumber) const;

private:
    struct Section {
        unsigned char number;
        ProgramMap programs;
    };

    const ProgramMap::value_type* findEntry(unsigned short pid) const;

    bool _valid = false;
    unsigned short _transportStreamID = 0;
    unsigned char _version = 0;
    unsigned char _lastSectionNumber = 0;
    std::vector<Section> _sections;
};

}  // namespace quarnel::codecs::mpeg2
