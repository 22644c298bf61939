#pragma once

#include <list>
#include <string>

#include "quarnel/protocols/rtp/RTCPPacket.h"

namespace quarnel::protocols::rtp {

/// The goodbye of up to 31 sources (RFC 3550 section 6.6).
class QUARNEL_API BYEPacket : public RTCPPacket {
public:
    static constexpr std::uint8_t PACKET_TYPE = 203;

    BYEPacket() : RTCPPacket(PACKET_TYPE) {}
    bool copy(BYEPacket& target) const;

    std::uint8_t getSourceCount() const { return static_cast<std::uint8_t>(getCount()); }
    /// 0 beyond the count.
    std::uint32_t getSSRCCSRC(unsigned int index) const;
    std::list<std::uint32_t> getSSRCCSRCs() const { return {_sources.begin(), _sources.end()}; }
    bool setSSRCCSRCs(const std::list<std::uint32_t>& sources);

    /// False, with `reason` emptied, when none is given.
    bool getReasonForLeaving(std::string& reason) const;
    /// At most 255 bytes.
    bool setReasonForLeaving(const std::string& reason);

private:
    bool readContent(std::span<const std::uint8_t> content, unsigned int count) override;
    void writeContent(std::vector<std::uint8_t>& out) const override;
    unsigned int getCount() const override { return static_cast<unsigned int>(_sources.size()); }

    std::vector<std::uint32_t> _sources;
    std::string _reason;
};

}  // namespace quarnel::protocols::rtp
