#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/codecs/mpeg2/systems/Status.h"

namespace quarnel::codecs::mpeg2 {

/// The adaptation field of a transport packet (ISO/IEC 13818-1 clause 2.4.3.4). A clock reference
/// is a 33-bit base at 90 kHz and a 9-bit extension at 27 MHz.
///
/// The getters of items are false when the item is absent, and append to a `Buffer`. The setters
/// are false, and change nothing, when the field would grow beyond `MAX_LENGTH`.
class QUARNEL_API AdaptationField {
public:
    using ReadStatusEnum = mpeg2::ReadStatusEnum;
    static constexpr unsigned int MAX_LENGTH = 183;

    /// The number of bytes after the length byte, stuffing included.
    unsigned char getLength() const { return _length; }

    bool getDiscontinuityIndicator() const { return _flags & DISCONTINUITY; }
    bool getRandomAccessIndicator() const { return _flags & RANDOM_ACCESS; }
    bool getElementaryStreamPriorityIndicator() const { return _flags & PRIORITY; }
    bool getProgramClockReferenceFlag() const { return _flags & PCR; }
    bool getOriginalProgramClockReferenceFlag() const { return _flags & ORIGINAL_PCR; }
    bool getSplicingPointFlag() const { return _flags & SPLICING_POINT; }
    bool getTransportPrivateDataFlag() const { return _flags & PRIVATE_DATA; }
    bool getAdaptationFieldExtensionFlag() const { return _flags & EXTENSION; }

    bool getProgramClockReference(std::uint64_t& base, unsigned short& extension) const;
    bool getOriginalProgramClockReference(std::uint64_t& base, unsigned short& extension) const;
    bool getSpliceCountdown(unsigned char& countdown) const;
    bool getTransportPrivateData(Buffer& out) const;
    bool getAdaptationFieldExtension(Buffer& out) const;

    void setDiscontinuityIndicator(bool value) { setIndicator(DISCONTINUITY, value); }
    void setRandomAccessIndicator(bool value) { setIndicator(RANDOM_ACCESS, value); }
    void setElementaryStreamPriorityIndicator(bool value) { setIndicator(PRIORITY, value); }
    bool setProgramClockReference(std::uint64_t base, unsigned short extension);
    bool setOriginalProgramClockReference(std::uint64_t base, unsigned short extension);
    bool setSpliceCountdown(unsigned char countdown);
    /// Both take `count` bytes out of `data`, and are false also when it holds fewer.
    bool setTransportPrivateData(Buffer& data, unsigned int count);
    bool setAdaptationFieldExtension(Buffer& data, unsigned int count);
    /// Adds `count` stuffing bytes; an empty field also gains its flags byte.
    bool setPaddingLength(unsigned int count) { return grow(count); }

    void reset() { *this = {}; }
    bool copy(AdaptationField& target) const;

    /// `input` begins with the length byte. The field changes only when `COMPLETE`.
    ReadStatusEnum read(std::span<const std::uint8_t> input);
    /// Appends the length byte and `getLength()` more.
    void write(std::vector<std::uint8_t>& out) const;

private:
    enum Flag : std::uint8_t {
        DISCONTINUITY = 0x80,
        RANDOM_ACCESS = 0x40,
        PRIORITY = 0x20,
        PCR = 0x10,
        ORIGINAL_PCR = 0x08,
        SPLICING_POINT = 0x04,
        PRIVATE_DATA = 0x02,
        EXTENSION = 0x01,
    };

    struct Clock {
        std::uint64_t base = 0;
        unsigned short extension = 0;
    };

    bool grow(std::int64_t count);
    bool addItem(Flag flag, unsigned int size);
    void setIndicator(Flag flag, bool value);
    bool setBytes(Flag flag, std::vector<std::uint8_t>& item, Buffer& data, unsigned int count);

    std::uint8_t _length = 0;
    std::uint8_t _flags = 0;
    std::uint8_t _spliceCountdown = 0;
    Clock _clock;
    Clock _originalClock;
    std::vector<std::uint8_t> _privateData;
    std::vector<std::uint8_t> _extension;
};

}  // namespace quarnel::codecs::mpeg2
