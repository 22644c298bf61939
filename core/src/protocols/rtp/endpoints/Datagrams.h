#pragma once

#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/base/Socket.h"

namespace quarnel::protocols::rtp {

/// Takes the unread bytes of `data` and, once the socket has room, has `send` make one datagram of
/// them.
template <class Send>
bool sendDatagram(Socket& socket, Buffer& data, Send send) {
    constexpr unsigned int kPatienceMilliseconds = 1000;
    const unsigned int length = data.getLength();
    if (length == 0) return true;

    const bool isContiguous = data.peekContiguous().size() == length;
    const Bytes joined = isContiguous ? Bytes() : peekBytes(data);
    const std::uint8_t* bytes = isContiguous ? data.peekContiguous().data() : joined.data();
    data.seek(length, true);
    return socket.select(Socket::SELECT_WRITE, kPatienceMilliseconds) ==
               Socket::SELECT_STATUS_READY &&
           send(bytes, length) == static_cast<int>(length);
}

}  // namespace quarnel::protocols::rtp
