#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

/// The elementary streams of a program stream (ISO/IEC 13818-1 clause 2.5.4). Descriptor loops are
/// raw bytes, which the getters append to a `Buffer` and the setters take out of one.
class QUARNEL_API ProgramStreamMap {
public:
    using ReadStatusEnum = mpeg2::ReadStatusEnum;

    unsigned char getVersionNumber() const { return _version; }
    void setVersionNumber(unsigned char version) { _version = version & 0x1F; }
    bool getCurrentNextIndicator() const { return _current; }
    void setCurrentNextIndicator(bool current) { _current = current; }
    void getProgramStreamInformation(Buffer& out) const;
    /// Takes up to `count` bytes.
    void setProgramStreamInformation(Buffer& source, unsigned int count);

    unsigned int getNumberOfElementaryStreams() const {
        return static_cast<unsigned int>(_streams.size());
    }
    /// False beyond the last stream.
    bool getElementaryStream(unsigned char& streamType, unsigned char& streamID,
                             Buffer& descriptors, unsigned int index) const;
    bool addElementaryStream(unsigned char streamType, unsigned char streamID, Buffer& descriptors);

    void reset() { *this = {}; }
    bool copy(ProgramStreamMap& target) const;

    /// Reads the map at the front of `input`. When `COMPLETE` it is dropped from there and replaces
    /// this one; otherwise nothing changes.
    ReadStatusEnum read(std::span<const std::uint8_t>& input);
    /// Appends the map; false when its length does not fit 16 bits.
    bool write(std::vector<std::uint8_t>& out) const;

private:
    struct Stream {
        unsigned char type;
        unsigned char id;
        std::vector<std::uint8_t> descriptors;
    };

    unsigned char _version = 0;
    bool _current = true;
    std::vector<std::uint8_t> _information;
    std::vector<Stream> _streams;
};

}  // namespace quarnel::codecs::mpeg2
