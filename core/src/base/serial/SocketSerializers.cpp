#include <algorithm>
#include <utility>

#include "quarnel/base/SocketDeserializer.h"
#include "quarnel/base/SocketSerializer.h"

namespace quarnel {

namespace {

constexpr unsigned int kBatchLength = 65'536;

bool waitUntilReady(Socket& socket, Socket::SelectEnum direction, unsigned int patience) {
    constexpr unsigned int kRound = 250;  // So that a socket closed by its owner is noticed.
    for (;;) {
        const auto status = socket.select(direction, patience > 0 ? patience : kRound);
        if (status != Socket::SELECT_STATUS_TIMEOUT || patience > 0)
            return status == Socket::SELECT_STATUS_READY;
    }
}

}  // namespace

SocketSerializer::SocketSerializer(Socket* socket, unsigned int patience)
    : _socket(socket), _patience(patience) {
    _staged.reserve(kBatchLength);
}

SocketSerializer::~SocketSerializer() {
    flush();
}

bool SocketSerializer::flush() {
    while (!_staged.empty()) {
        const int sent = sendSome(_staged.data(), static_cast<unsigned int>(_staged.size()));
        if (sent < 0) return false;
        _staged.erase(_staged.begin(), _staged.begin() + sent);
    }
    return true;
}

int SocketSerializer::write(const unsigned char* data, unsigned int length) {
    if (!_socket || !data) return -1;
    if (_staged.size() == kBatchLength && !flush()) return -1;
    if (_staged.empty() && length > kBatchLength) return sendSome(data, kBatchLength);
    const auto taken = std::min<std::size_t>(length, kBatchLength - _staged.size());
    _staged.insert(_staged.end(), data, data + taken);
    return static_cast<int>(taken);
}

int SocketSerializer::sendSome(const unsigned char* data, unsigned int length) {
    for (;;) {
        if (const int sent = _socket->send(data, length); sent != 0) return sent;
        if (!waitUntilReady(*_socket, Socket::SELECT_WRITE, _patience)) return -1;
    }
}

int SocketDeserializer::read(unsigned char* data, unsigned int length) {
    if (!_socket) return -1;
    const bool wasReady = std::exchange(_ready, false);
    if (const int received = _socket->receive(data, length); received != 0) return received;
    // Nothing from a readable socket is the end of the stream.
    _ready = !wasReady && waitUntilReady(*_socket, Socket::SELECT_READ, _patience);
    return _ready ? 0 : -1;
}

}  // namespace quarnel
