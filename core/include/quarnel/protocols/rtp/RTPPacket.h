#pragma once

#include <cstdint>
#include <list>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::protocols::rtp {

/// A media packet (RFC 3550 section 5.1). Its payload lies in a borrowed `Buffer`, which must
/// outlive it; without one it refuses `read`, `write`, `copy` and `setPayload`.
class QUARNEL_API RTPPacket {
public:
    /// The static payload types of RFC 3551.
    static constexpr std::uint8_t PAYLOAD_TYPE_MPA = 14;
    static constexpr std::uint8_t PAYLOAD_TYPE_MPV = 32;
    static constexpr std::uint8_t PAYLOAD_TYPE_MP2T = 33;

    explicit RTPPacket(Buffer* payload) : _payload(payload) {}

    /// Parses one datagram. One that is refused changes nothing.
    bool read(const unsigned char* data, unsigned int length);
    /// Appends the header and the unread payload, which stays unread.
    bool write(Buffer& out) const;
    /// The target keeps its own payload buffer, whose contents are replaced.
    bool copy(RTPPacket& target) const;

    std::uint8_t getVersion() const { return _header.version; }
    void setVersion(std::uint8_t version) { _header.version = version; }
    bool getMarker() const { return _header.marker; }
    void setMarker(bool marker) { _header.marker = marker; }
    std::uint8_t getPayloadType() const { return _header.payloadType; }
    void setPayloadType(std::uint8_t type) { _header.payloadType = type; }
    std::uint16_t getSequenceNumber() const { return _header.sequenceNumber; }
    void setSequenceNumber(std::uint16_t number) { _header.sequenceNumber = number; }
    std::uint32_t getTimestamp() const { return _header.timestamp; }
    void setTimestamp(std::uint32_t timestamp) { _header.timestamp = timestamp; }
    std::uint32_t getSSRC() const { return _header.ssrc; }
    void setSSRC(std::uint32_t ssrc) { _header.ssrc = ssrc; }

    /// Padding takes both the flag and a length, which includes the final count byte.
    bool getPadding() const { return _header.padding; }
    void setPadding(bool padding) { _header.padding = padding; }
    std::uint8_t getPaddingLength() const { return _header.paddingLength; }
    void setPaddingLength(std::uint8_t length) { _header.paddingLength = length; }

    std::uint8_t getCSRCCount() const { return static_cast<std::uint8_t>(_header.csrcs.size()); }
    /// 0 beyond the count.
    std::uint32_t getCSRC(unsigned int index) const;
    /// False for more than 15.
    bool setCSRC(const std::list<std::uint32_t>& sources);

    /// The header extension is written only while this flag is set.
    bool getExtension() const { return _header.extension; }
    void setExtension(bool extension) { _header.extension = extension; }
    std::uint16_t getHeaderExtensionValue() const { return _header.extensionValue; }
    void setHeaderExtensionValue(std::uint16_t value) { _header.extensionValue = value; }
    /// In 32-bit words.
    std::uint16_t getHeaderExtensionLength() const;
    /// Appends.
    bool getHeaderExtension(Buffer& out) const;
    /// Copies the unread bytes; false unless they are at most 65535 whole words.
    bool setHeaderExtension(const Buffer& data);

    Buffer* getPayload() const { return _payload; }
    bool setPayload(const Buffer& payload);

private:
    struct Header {
        std::uint8_t version = 2;
        bool padding = false;
        std::uint8_t paddingLength = 0;
        bool extension = false;
        bool marker = false;
        std::uint8_t payloadType = 0;
        std::uint16_t sequenceNumber = 0;
        std::uint32_t timestamp = 0;
        std::uint32_t ssrc = 0;
        std::vector<std::uint32_t> csrcs;
        std::uint16_t extensionValue = 0;
        std::vector<std::uint8_t> extensionData;
    };

    Header _header;
    Buffer* _payload;
};

}  // namespace quarnel::protocols::rtp
