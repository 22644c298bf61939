#include "quarnel/base/SocketSerializer.h"

#include <algorithm>

#include "core/src/base/serial/SocketWait.h"

namespace quarnel {
namespace {

constexpr unsigned int kBatchLength = 65'536;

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

}  // namespace quarnel
