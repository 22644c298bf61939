#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/Descriptor.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

/// The elementary streams of one program (ISO/IEC 13818-1 clause 2.4.4.8).
///
/// "Information" is a loop of descriptors. As a `Buffer` it replaces what the buffer held; as a
/// list it is appended, up to the first descriptor that is cut short.
class QUARNEL_API ProgramMapTable {
public:
    using ReadStatusEnum = mpeg2::ReadStatusEnum;

    bool isValid() const { return _valid; }
    unsigned short getProgramNumber() const { return _programNumber; }
    unsigned char getVersionNumber() const { return _version; }
    bool getCurrentNextIndicator() const { return _current; }
    unsigned short getPCRPID() const { return _pcrPID; }
    bool getProgramInformation(Buffer& out) const;
    bool getProgramInformation(std::list<Descriptor>& out) const;

    /// Replaces `out` with the PIDs, in ascending order.
    bool getElementaryStreamPIDs(std::list<unsigned short>& out) const;
    bool isElementaryStream(unsigned short pid) const { return _streams.contains(pid); }
    /// These are false for an unknown PID.
    bool getElementaryStreamType(unsigned char& type, unsigned short pid) const;
    bool getElementaryStreamInformation(Buffer& out, unsigned short pid) const;
    bool getElementaryStreamInformation(std::list<Descriptor>& out, unsigned short pid) const;

    /// Makes the table valid; false for 0.
    bool setProgramNumber(unsigned short programNumber);
    void setVersionNumber(unsigned char version) { _version = version & 0x1F; }
    void setCurrentNextIndicator(bool current) { _current = current; }
    void setPCRPID(unsigned short pid) { _pcrPID = pid; }
    /// Takes `count` bytes out of `data`; false, with nothing changed, when it holds fewer.
    bool setProgramInformation(Buffer& data, unsigned int count);
    bool setProgramInformation(const std::list<Descriptor>& descriptors);

    /// Adds or replaces a stream, taking all the unread bytes of `information`.
    bool addElementaryStream(unsigned short pid, unsigned char streamType, Buffer& information);
    bool addElementaryStream(unsigned short pid, unsigned char streamType,
                             const std::list<Descriptor>& descriptors);
    bool removeElementaryStream(unsigned short pid) { return _streams.erase(pid) > 0; }

    void reset() { *this = {}; }
    bool copy(ProgramMapTable& target) const;

    /// Reads the section at the front of `input`. When `COMPLETE` it is dropped from there and
    /// replaces the whole table; otherwise nothing changes.
    ReadStatusEnum read(std::span<const std::uint8_t>& input);
    /// Appends the section. False when the table is not valid or too long for one.
    bool write(std::vector<std::uint8_t>& out) const;

private:
    struct ElementaryStreamStruct {
        unsigned char type;
        std::vector<std::uint8_t> information;
    };

    bool _valid = false;
    unsigned short _programNumber = 1;
    unsigned char _version = 0;
    bool _current = true;
    unsigned short _pcrPID = 0x1FFF;
    std::vector<std::uint8_t> _information;
    std::map<unsigned short, ElementaryStreamStruct> _streams;
};

}  // namespace quarnel::codecs::mpeg2
