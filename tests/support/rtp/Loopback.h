#pragma once

#include <sys/socket.h>

#include <stdexcept>

#include "quarnel/protocols/rtp/Receiver.h"
#include "tests/support/Files.h"
#include "tests/support/Ports.h"

// Headers alone, so that they serve both a module's tests and programs on the whole library.
namespace quarnel::test {

inline const std::string kLoopback = "127.0.0.1";

/// Opens the receiver on two free ports of the loopback interface.
inline void openOnLoopback(protocols::rtp::Receiver& receiver) {
    receiver.initialize();
    receiver.setSocketReceiveBufferLength(4 << 20);
    while (!receiver.open(kLoopback, freePort(SOCK_DGRAM), freePort(SOCK_DGRAM))) {
    }
}

inline Bytes takeAll(Buffer& buffer) {
    Bytes bytes(buffer.getLength());
    if (!bytes.empty()) buffer.read(bytes.data(), buffer.getLength());
    return bytes;
}

/// An RTP packet as a value.
struct MediaPacket {
    static MediaPacket of(const protocols::rtp::RTPPacket& packet) {
        return {takeAll(*packet.getPayload()), packet.getSequenceNumber(), packet.getTimestamp(),
                packet.getMarker()};
    }

    /// The packet borrows `buffer`.
    protocols::rtp::RTPPacket over(Buffer& buffer) const {
        buffer.clear();
        if (!payload.empty()) buffer.write(payload.data(), payload.size());
        protocols::rtp::RTPPacket packet(&buffer);
        packet.setSequenceNumber(number);
        packet.setTimestamp(timestamp);
        packet.setMarker(marker);
        return packet;
    }

    Bytes payload;
    std::uint16_t number = 0;
    std::uint32_t timestamp = 0;
    bool marker = false;
};

using MediaPackets = std::vector<MediaPacket>;

/// Reads once, and appends the media packets that this makes ready.
inline void receiveOnce(protocols::rtp::Receiver& receiver, MediaPackets& packets) {
    Buffer payload;
    protocols::rtp::RTPPacket packet(&payload);
    receiver.read();
    while (receiver.decode()) {
        if (receiver.get(packet)) packets.push_back(MediaPacket::of(packet));
    }
}

/// Receives until `isEnough` says so of all that came. Throws after a long silence.
template <class Predicate>
MediaPackets receiveUntil(protocols::rtp::Receiver& receiver, Predicate isEnough) {
    MediaPackets packets;
    for (int idleReads = 0; !isEnough(packets);) {
        const std::size_t before = packets.size();
        receiveOnce(receiver, packets);
        idleReads = packets.size() == before ? idleReads + 1 : 0;
        if (idleReads == 100) {
            throw std::runtime_error("silence after " + std::to_string(packets.size()) +
                                     " packets");
        }
    }
    return packets;
}

/// The elementary stream that a depacketizer makes of the packets.
template <class Processor>
Bytes depacketize(Processor& processor, const MediaPackets& packets) {
    Buffer payload, stream;
    for (const MediaPacket& packet : packets) {
        processor.process(packet.over(payload));
        for (std::uint32_t timestamp; processor.write(stream, timestamp);) {
        }
    }
    return takeAll(stream);
}

}  // namespace quarnel::test
