#pragma once

#include "quarnel/base/Socket.h"

namespace quarnel {

/// False after `patience` milliseconds; 0 waits as long as the socket is open.
inline bool waitUntilReady(Socket& socket, Socket::SelectEnum direction, unsigned int patience) {
    constexpr unsigned int kRound = 250;  // So that a socket closed by its owner is noticed.
    for (;;) {
        const auto status = socket.select(direction, patience > 0 ? patience : kRound);
        if (status != Socket::SELECT_STATUS_TIMEOUT || patience > 0) {
            return status == Socket::SELECT_STATUS_READY;
        }
    }
}

}  // namespace quarnel
