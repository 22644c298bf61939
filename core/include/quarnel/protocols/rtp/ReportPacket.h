#pragma once

#include "quarnel/protocols/rtp/RTCPPacket.h"

namespace quarnel::protocols::rtp {

/// What sender and receiver reports have in common (RFC 3550 section 6.4).
class QUARNEL_API ReportPacket : public RTCPPacket {
public:
    static constexpr unsigned int REPORT_LENGTH = 24;

    enum AddStatusEnum {
        ADD_STATUS_OK = 0,
        ADD_STATUS_TOO_MANY_REPORTS = 1,  ///< There are 31 already.
        ADD_STATUS_TOO_LONG = 2,
        ADD_STATUS_DUPLICATE = 3,
    };

    std::uint32_t getSSRC() const { return _ssrc; }
    void setSSRC(std::uint32_t ssrc) { _ssrc = ssrc; }

    std::uint8_t getReceptionReportCount() const { return static_cast<std::uint8_t>(getCount()); }
    /// `cumulativeLost` is the 24-bit field as it stands, without its sign extended.
    bool getReport(std::uint32_t& ssrc, std::uint8_t& fractionLost, std::uint32_t& cumulativeLost,
                   std::uint32_t& highestSequenceNumber, std::uint32_t& jitter,
                   std::uint32_t& lastSR, std::uint32_t& delaySinceLastSR,
                   unsigned int index) const;
    AddStatusEnum addReport(std::uint32_t ssrc, std::uint8_t fractionLost,
                            std::uint32_t cumulativeLost, std::uint32_t highestSequenceNumber,
                            std::uint32_t jitter, std::uint32_t lastSR,
                            std::uint32_t delaySinceLastSR);
    bool removeReport(std::uint32_t ssrc);
    void clearReports() { _reports.clear(); }

    /// Appends.
    bool getProfileSpecificExtension(Buffer& out) const;
    /// Copies the unread bytes, which must be whole 32-bit words.
    bool setProfileSpecificExtension(const Buffer& data) { return setWords(_extension, data); }

protected:
    using RTCPPacket::RTCPPacket;

    /// The report blocks and the extension, which end both kinds of packet.
    bool readReports(std::span<const std::uint8_t> content, unsigned int count);
    void writeReports(std::vector<std::uint8_t>& out) const;

private:
    struct Report {
        std::uint32_t ssrc;
        std::uint8_t fractionLost;
        std::uint32_t cumulativeLost;
        std::uint32_t highestSequenceNumber;
        std::uint32_t jitter;
        std::uint32_t lastSR;
        std::uint32_t delaySinceLastSR;
    };

    unsigned int getCount() const override { return static_cast<unsigned int>(_reports.size()); }

    std::uint32_t _ssrc = 0;
    std::vector<Report> _reports;
    std::vector<std::uint8_t> _extension;
};

}  // namespace quarnel::protocols::rtp
