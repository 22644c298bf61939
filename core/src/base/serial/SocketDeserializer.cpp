#include "quarnel/base/SocketDeserializer.h"

#include <utility>

#include "core/src/base/serial/SocketWait.h"

namespace quarnel {

int SocketDeserializer::read(unsigned char* data, unsigned int length) {
    if (!_socket) return -1;
    const bool wasReady = std::exchange(_ready, false);
    if (const int received = _socket->receive(data, length); received != 0) return received;
    // Nothing from a readable socket is the end of the stream.
    _ready = !wasReady && waitUntilReady(*_socket, Socket::SELECT_READ, _patience);
    return _ready ? 0 : -1;
}

}  // namespace quarnel
