#pragma once

#include <deque>
#include <optional>

#include "core/src/protocols/rtp/endpoints/ReorderWindow.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/protocols/rtp/RTPPacket.h"

namespace quarnel::strell {

/// Takes a transport stream out of the RTP packets in which many encoders send it (RFC 2250 section
/// 2), and puts it back in order.
class RTPUnpacker {
public:
    /// False for any other datagram.
    bool take(codecs::ByteSpan datagram);
    /// The media of the packet that is due next, if it is there.
    std::optional<codecs::Bytes> next();
    /// Stops waiting for what has not come before the next packet held, if one is.
    void skipGap();

private:
    static constexpr unsigned int kLongestDatagram = 65536;

    void release();

    Buffer _payload{kLongestDatagram};  ///< In one piece.
    protocols::rtp::RTPPacket _packet{&_payload};
    std::uint32_t _sender = 0;
    protocols::rtp::ReorderWindow _window;
    std::deque<codecs::Bytes> _ready;
};

}  // namespace quarnel::strell
