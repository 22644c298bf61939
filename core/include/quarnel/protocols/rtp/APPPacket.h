/*
 * Holds the fields of one RTCP APP packet between its accessors and the wire form, which the
 * private overrides of the base class's hooks read and write.
 */
#pragma once

#include <string>

#include "quarnel/protocols/rtp/RTCPPacket.h"

namespace quarnel::protocols::rtp {

/// An application-defined packet (RFC 3550 section 6.7).
class QUARNEL_API APPPacket : public RTCPPacket {
public:
    static constexpr std::uint8_t PACKET_TYPE = 204;

    APPPacket() : RTCPPacket(PACKET_TYPE) {}
    bool copy(APPPacket& target) const;

    std::uint8_t getSubType() const { return _subType; }
    /// At most 31.
    bool setSubType(std::uint8_t subType);
    std::uint32_t getSSRCCSRC() const { return _source; }
    void setSSRCCSRC(std::uint32_t source) { _source = source; }
    std::string getName() const { return _name; }
    /// At most 4 bytes.
    bool setName(const std::string& name);

    /// Appends.
    bool getData(Buffer& out) const;
    /// Copies the unread bytes, which must be whole 32-bit words.
    bool setData(const Buffer& data) { return setWords(_data, data); }

private:
    bool readContent(std::span<const std::uint8_t> content, unsigned int count) override;
    void writeContent(std::vector<std::uint8_t>& out) const override;
    // The five header bits that count sources or report blocks in other RTCP packets carry the
    // subtype here, hence its limit of 2^5 - 1 = 31.
    unsigned int getCount() const override { return _subType; }

    std::uint8_t _subType = 0;
    std::uint32_t _source = 0;
    std::string _name;
    // RTCP states a packet's length in 32-bit words, so `setData` takes 8 bytes, say, but not 6.
    std::vector<std::uint8_t> _data;
};

}  // namespace quarnel::protocols::rtp
