#include "quarnel/strell/media/TCPMediaDestination.h"

#include "core/src/strell/media/Contract.h"
#include "core/src/strell/protocol/Log.h"
#include "libs/bytes/Endian.h"

namespace quarnel::strell {
namespace {

constexpr unsigned int kClosingPatience = 2000;  // milliseconds

}  // namespace

TCPMediaDestination::TCPMediaDestination(const std::string& address, unsigned short port,
                                         unsigned int connectionTimeout, TransferModeEnum mode)
    : TCPEndpoint({.address = address, .port = port, .mode = mode, .timeout = connectionTimeout}) {}

TCPMediaDestination::TCPMediaDestination(unsigned short port, unsigned int connectionTimeout,
                                         TransferModeEnum mode)
    : TCPEndpoint({.port = port, .listens = true, .mode = mode, .timeout = connectionTimeout}) {}

TCPMediaDestination::TCPMediaDestination(const TCPMediaDestination& other)
    : TCPEndpoint(other),
      _sendTimeout(other._sendTimeout),
      _sendBufferLength(other._sendBufferLength) {}

TCPMediaDestination& TCPMediaDestination::operator=(const TCPMediaDestination& other) {
    TCPEndpoint::operator=(other);
    _sendTimeout = other._sendTimeout;
    _sendBufferLength = other._sendBufferLength;
    return *this;
}

TCPMediaDestination::~TCPMediaDestination() {
    TCPMediaDestination::close();
}

bool TCPMediaDestination::open() {
    const std::lock_guard lock(_mutex);
    if (isOpen()) return true;
    _pending.clear();
    const Failure failure = establish();
    if (failure) {
        _socket.close();
        Logger::log("TCPMediaDestination", "open", *failure);
    }
    return !failure;
}

TCPEndpoint::Failure TCPMediaDestination::establish() {
    if (!acceptsConnection() && !_socket.create(Socket::TYPE_TCP)) return "Socket creation failed.";
    if (auto failure = acceptsConnection() ? acceptPeer() : connectToPeer(0)) return failure;
    if (_sendBufferLength != 0 && !_socket.setSendBufferSize(clampToInt(_sendBufferLength))) {
        return "Failed to set send buffer length to " + std::to_string(_sendBufferLength) + ".";
    }
    // A blocking send would wait for the whole block, however long the peer stalls.
    _socket.setBlocking(false);
    return std::nullopt;
}

void TCPMediaDestination::close() {
    // `write` has told its caller that all of the block is sent.
    if (const std::unique_lock lock(_mutex, std::try_to_lock); lock) {
        while (isOpen() && !_pending.empty() &&
               _socket.select(Socket::SELECT_WRITE, kClosingPatience) ==
                   Socket::SELECT_STATUS_READY) {
            sendPending();
        }
    }
    _socket.close();
}

bool TCPMediaDestination::testConnection() {
    const std::lock_guard lock(_mutex);
    const auto status = _socket.select(Socket::SELECT_READ, 0);
    if (status != Socket::SELECT_STATUS_READY) return status == Socket::SELECT_STATUS_TIMEOUT;
    unsigned char byte = 0;
    return _socket.peek(&byte, 1) == 1;
}

bool TCPMediaDestination::flush() {
    const std::lock_guard lock(_mutex);
    return _pending.empty() || (isOpen() && sendPending() && _pending.empty());
}

MediaDestination::StatusEnum TCPMediaDestination::write(const unsigned char* data,
                                                        unsigned int length, unsigned int& written,
                                                        bool reverse) {
    const std::lock_guard lock(_mutex);
    written = 0;
    const bool chunked = getTransferMode() == CHUNKED;
    if (!isOpen()) return NOT_OPEN;
    if (!data || (reverse && !chunked)) return FAILURE;
    if (length == 0 && !chunked) return SUCCESS;

    if (!sendPending()) return FAILURE;
    if (!_pending.empty()) return SUCCESS;
    return chunked ? writeChunk({data, length}, written) : writePlain({data, length}, written);
}

MediaDestination::StatusEnum TCPMediaDestination::writePlain(std::span<const unsigned char> block,
                                                             unsigned int& written) {
    if (!send(block, written)) return FAILURE;
    if (written == 0 || written == block.size()) return SUCCESS;
    // A caller may drop what was not taken, but the peer must never get half a block and then the
    // next one.
    try {
        _pending.assign(block.begin() + written, block.end());
    } catch (const std::bad_alloc&) {
        abandon("Memory allocation failed.");
        return FAILURE;
    }
    written = static_cast<unsigned int>(block.size());
    return SUCCESS;
}

MediaDestination::StatusEnum TCPMediaDestination::writeChunk(std::span<const unsigned char> block,
                                                             unsigned int& written) {
    if (_socket.select(Socket::SELECT_WRITE, _sendTimeout) == Socket::SELECT_STATUS_TIMEOUT) {
        return SUCCESS;
    }
    const auto length = static_cast<std::uint32_t>(block.size());
    try {
        _pending.resize(sizeof length + block.size());
    } catch (const std::bad_alloc&) {
        abandon("Memory allocation failed.");
        return FAILURE;
    }
    bytes::store(_pending.data(), length);
    std::ranges::copy(block, _pending.begin() + sizeof length);

    if (!sendPending()) return FAILURE;
    written = length;
    return SUCCESS;
}

bool TCPMediaDestination::sendPending() {
    unsigned int sent = 0;
    if (!send(_pending, sent)) return false;
    _pending.erase(_pending.begin(), _pending.begin() + sent);
    return true;
}

/// Sends until the connection stalls for the send time-out. False when it has broken.
bool TCPMediaDestination::send(std::span<const unsigned char> bytes, unsigned int& sent) {
    while (sent < bytes.size()) {
        const auto status = _socket.select(Socket::SELECT_WRITE, _sendTimeout);
        if (status == Socket::SELECT_STATUS_TIMEOUT) break;
        if (status == Socket::SELECT_STATUS_ERROR) return abandon("Socket select error.");

        const int count = _socket.send(bytes.data() + sent, clampToInt(bytes.size() - sent));
        if (count < 0) return abandon("Socket write error.");
        if (count == 0) break;
        sent += count;
    }
    return true;
}

bool TCPMediaDestination::abandon(const char* reason) {
    _socket.close();
    return ClassLog{"TCPMediaDestination"}.fail("write", reason);
}

}  // namespace quarnel::strell
