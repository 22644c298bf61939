#pragma once

#include <cstdint>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::mpeg2 {

/// One cell of the wrapper that frames synchronous metadata in PES packets (ISO/IEC 13818-1 clause
/// 2.12.4).
class QUARNEL_API MetadataAccessUnitCell {
public:
    /// Takes one cell. When it is cut short, this one is left empty and a whole header stays
    /// consumed.
    bool read(Buffer& source);
    /// Reads the cell at the start of `data`.
    bool read(const unsigned char* data, unsigned int length);
    bool write(Buffer& destination) const;

    void reset() { *this = {}; }
    bool copy(MetadataAccessUnitCell& destination) const;

    std::uint8_t getMetadataServiceID() const { return _serviceID; }
    void setMetadataServiceID(std::uint8_t id) { _serviceID = id; }
    std::uint8_t getSequenceNumber() const { return _sequenceNumber; }
    void setSequenceNumber(std::uint8_t number) { _sequenceNumber = number; }
    /// 3 for a whole access unit; 2, 0 and 1 for its first, a middle and its last part.
    std::uint8_t getCellFragmentIndication() const { return _flags >> 6; }
    void setCellFragmentIndication(std::uint8_t value) { setFlags(FRAGMENT, value << 6); }
    bool getDecoderConfigFlag() const { return _flags & DECODER_CONFIG; }
    void setDecoderConfigFlag(bool value) { setFlags(DECODER_CONFIG, value ? DECODER_CONFIG : 0); }
    bool getRandomAccessIndicator() const { return _flags & RANDOM_ACCESS; }
    void setRandomAccessIndicator(bool value) {
        setFlags(RANDOM_ACCESS, value ? RANDOM_ACCESS : 0);
    }

    std::uint16_t getDataLength() const { return static_cast<std::uint16_t>(_data.size()); }
    /// Appends to `destination`.
    bool getData(Buffer& destination) const;
    /// False, with nothing changed, when there are not `length` bytes to take.
    bool setData(Buffer& source, std::uint16_t length);
    bool setData(const unsigned char* data, std::uint16_t length);

private:
    enum Flags : std::uint8_t { FRAGMENT = 0xC0, DECODER_CONFIG = 0x20, RANDOM_ACCESS = 0x10 };
    static constexpr unsigned int HEADER_LENGTH = 5;

    void setFlags(Flags mask, int value) {
        _flags = static_cast<std::uint8_t>((_flags & ~mask) | (value & mask));
    }

    std::uint8_t _serviceID = 0;
    std::uint8_t _sequenceNumber = 0;
    std::uint8_t _flags = 0;
    std::vector<std::uint8_t> _data;
};

}  // namespace quarnel::codecs::mpeg2
