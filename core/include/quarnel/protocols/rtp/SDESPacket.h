/*
 * Keeps a list of sources, each an SSRC or CSRC with its text items, and converts it from and to
 * packet content through the hooks of `RTCPPacket`. Items are looked up by source identifier
 * rather than position, so an identifier may occur only once. The size of the list is also the
 * count in the packet's first byte.
 */
#pragma once

#include <list>
#include <string>
#include <utility>

#include "quarnel/protocols/rtp/RTCPPacket.h"

namespace quarnel::protocols::rtp {

/// Descriptions of up to 31 sources (RFC 3550 section 6.5).
class QUARNEL_API SDESPacket : public RTCPPacket {
public:
    static constexpr std::uint8_t PACKET_TYPE = 202;
    static constexpr std::uint8_t ITEM_TYPE_CNAME = 1;
    static constexpr std::uint8_t ITEM_TYPE_NAME = 2;
    static constexpr std::uint8_t ITEM_TYPE_EMAIL = 3;
    static constexpr std::uint8_t ITEM_TYPE_PHONE = 4;
    static constexpr std::uint8_t ITEM_TYPE_LOC = 5;
    static constexpr std::uint8_t ITEM_TYPE_TOOL = 6;
    static constexpr std::uint8_t ITEM_TYPE_NOTE = 7;
    static constexpr std::uint8_t ITEM_TYPE_PRIV = 8;

    /// Each has any type but 0, and up to 255 bytes of text, which are not interpreted.
    using Items = std::list<std::pair<std::uint8_t, std::string>>;

    enum AddStatusEnum {
        ADD_STATUS_OK = 0,
        ADD_STATUS_TOO_MANY_SOURCES = 1,
        ADD_STATUS_TOO_LONG = 2,
        ADD_STATUS_ITEM_TOO_LONG = 3,
        // On the wire a type of 0 ends a source's items, so it can't mark one.
        ADD_STATUS_INVALID_ITEM_TYPE = 4,
        ADD_STATUS_DUPLICATE = 5,
    };

    SDESPacket() : RTCPPacket(PACKET_TYPE) {}
    bool copy(SDESPacket& target) const;

    // The cast loses nothing, since a five-bit count stops at 31.
    std::uint8_t getSourceCount() const { return static_cast<std::uint8_t>(getCount()); }
    /// 0 beyond the count.
    std::uint32_t getSSRCCSRC(unsigned int index) const;
    /// 0 for an unknown source.
    unsigned int getItemCount(std::uint32_t ssrc) const;
    // `index` counts within the items of this one source.
    bool getItem(std::uint8_t& type, std::string& text, std::uint32_t ssrc,
                 unsigned int index) const;
    bool getItems(Items& items, std::uint32_t ssrc) const;

    AddStatusEnum addSource(std::uint32_t ssrc, const Items& items);
    bool removeSource(std::uint32_t ssrc);
    void clearSources() { _sources.clear(); }

private:
    struct SourceStruct {
        std::uint32_t ssrc;
        Items items;
    };

    bool readContent(std::span<const std::uint8_t> content, unsigned int count) override;
    void writeContent(std::vector<std::uint8_t>& out) const override;
    unsigned int getCount() const override { return static_cast<unsigned int>(_sources.size()); }

    const Items* findItems(std::uint32_t ssrc) const;

    // Adding or removing a source can move the others, so pointers to their items must not be kept
    // across such a call.
    std::vector<SourceStruct> _sources;
};

}  // namespace quarnel::protocols::rtp
