#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::protocols::rtp {

/// What the five control packets of RFC 3550 section 6 have in common. They are values. A `read`
/// or a setter that is refused changes nothing, and none lets a packet outgrow its length field.
class QUARNEL_API RTCPPacket {
public:
    virtual ~RTCPPacket() = default;

    /// Parses the packet at the start of `data`; the rest of a compound packet may follow it.
    bool read(const unsigned char* data, unsigned int length);
    /// Appends.
    bool write(Buffer& out) const;

    std::uint8_t getVersion() const { return 2; }
    std::uint8_t getPacketType() const { return _type; }
    /// The size in 32-bit words, minus one. After `read` it is the packet's own field, which may
    /// count surplus bytes that `write` leaves out, until the content changes.
    std::uint16_t getLength() const;

    bool getPadding() const { return _paddingLength != 0; }
    /// In bytes: a multiple of 4, or 0 for none.
    bool setPadding(std::uint8_t length);

protected:
    static constexpr unsigned int MAXIMUM_COUNT = 31;

    explicit RTCPPacket(std::uint8_t type) : _type(type) {}

    /// The number of words by which the packet can still grow.
    unsigned int getRoom() const { return UINT16_MAX - getLength(); }
    /// Replaces `field` by the unread bytes of `data`, if they are whole words that fit.
    bool setWords(std::vector<std::uint8_t>& field, const Buffer& data) const;

private:
    /// The content lies between the first four bytes and the padding; the count is the low five
    /// bits of the first byte.
    virtual bool readContent(std::span<const std::uint8_t> content, unsigned int count) = 0;
    virtual void writeContent(std::vector<std::uint8_t>& out) const = 0;
    virtual unsigned int getCount() const = 0;

    std::vector<std::uint8_t> encode() const;

    std::uint8_t _type;
    std::uint8_t _paddingLength = 0;
    std::uint16_t _lengthAsRead = 0;
    std::vector<std::uint8_t> _encodingAsRead;
};

}  // namespace quarnel::protocols::rtp
