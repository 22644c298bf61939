#include "quarnel/strell/media/TCPMediaSource.h"

#include <chrono>
#include <utility>

#include "core/src/strell/media/Contract.h"
#include "libs/bytes/Endian.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

using std::chrono::steady_clock;

/// Milliseconds without a byte after which the old direction counts as drained.
constexpr unsigned int kQuietTime = 100;
/// A peer that sends for longer than this has not heard of the turn.
constexpr std::chrono::seconds kLongestDrain{10};
/// Milliseconds without a byte of what a server says that it has sent.
constexpr unsigned int kLongestStall = 20'000;
constexpr unsigned int kScratchLength = 65536;

MediaSource::StatusEnum fail(const char* method, const std::string& reason) {
    Logger::log("TCPMediaSource", method, reason);
    return MediaSource::FAILURE;
}

}  // namespace

TCPMediaSource::TCPMediaSource(const std::string& address, unsigned short port, bool managesTiming,
                               unsigned long long baseOffset)
    : MediaSource(baseOffset, managesTiming, false),
      TCPEndpoint({.address = address, .port = port}) {}

TCPMediaSource::TCPMediaSource(unsigned short port, bool managesTiming,
                               unsigned long long baseOffset)
    : MediaSource(baseOffset, managesTiming, false), TCPEndpoint({.port = port, .listens = true}) {}

bool TCPMediaSource::open() {
    if (isOpen()) return true;
    const Failure failure = acceptsConnection()                ? acceptPeer()
                            : _socket.create(Socket::TYPE_TCP) ? connectToPeer(_sourcePort)
                                                               : "Failed to create socket.";
    if (failure) {
        close();
        fail("open", *failure);
        return false;
    }
    _direction = FORWARD;
    _chunk = {};
    _receivedLength = 0;
    _turningLength.reset();
    return true;
}

TCPMediaSource::Arrival TCPMediaSource::receive(unsigned char* buffer, unsigned int length,
                                                unsigned int& count, unsigned int timeout) {
    count = 0;
    const auto status = _socket.select(Socket::SELECT_READ, timeout);
    if (status == Socket::SELECT_STATUS_TIMEOUT) return Arrival::Nothing;
    if (status == Socket::SELECT_STATUS_ERROR) return Arrival::Broken;

    const int received = _socket.receive(buffer, clampToInt(length));
    if (received <= 0) return received == 0 ? Arrival::Closed : Arrival::Broken;
    count = received;
    _receivedLength += count;
    return Arrival::Bytes;
}

/// `Bytes` once the prefix is whole and the chunk's length is set.
TCPMediaSource::Arrival TCPMediaSource::receivePrefix() {
    auto& prefix = _chunk.prefix;
    unsigned int count = 0;
    const Arrival arrival = receive(prefix.data() + _chunk.prefixLength,
                                    prefix.size() - _chunk.prefixLength, count, _receiveTimeout);
    if (arrival == Arrival::Closed && _chunk.prefixLength != 0) return Arrival::Broken;
    if (arrival != Arrival::Bytes) return arrival;

    _chunk.prefixLength += count;
    if (_chunk.prefixLength < prefix.size()) return Arrival::Nothing;
    _chunk.prefixLength = 0;
    _chunk.remaining = bytes::load<std::uint32_t>(prefix.data());
    return Arrival::Bytes;
}

/// `Bytes` once the chunk is whole. Its length has been checked against the caller's buffer.
TCPMediaSource::Arrival TCPMediaSource::receiveRestOfChunk() {
    auto& held = _chunk.held;
    held.resize(held.size() + _chunk.remaining);
    Arrival arrival = Arrival::Bytes;
    while (arrival == Arrival::Bytes && _chunk.remaining != 0) {
        unsigned int count = 0;
        arrival = receive(&held[held.size() - _chunk.remaining], _chunk.remaining, count,
                          _receiveTimeout);
        _chunk.remaining -= count;
    }
    held.resize(held.size() - _chunk.remaining);
    return arrival;
}

unsigned int TCPMediaSource::handOverChunk(unsigned char* buffer, unsigned int length) {
    const auto count = static_cast<unsigned int>(_chunk.held.size());
    std::ranges::copy(_chunk.held, buffer + length - count);
    _chunk.held.clear();
    return count;
}

MediaSource::StatusEnum TCPMediaSource::acquire(unsigned char* buffer, unsigned int length,
                                                unsigned int& acquired, bool serverControlled) {
    acquired = 0;
    if (length == 0) return SUCCESS;
    if (!buffer) return FAILURE;
    const bool chunked = !serverControlled && getTransferMode() == CHUNKED;
    if (_direction == REVERSE && !serverControlled && !chunked) return UNSUPPORTED;
    if (!isOpen()) return NOT_OPEN;

    if (chunked) return acquireChunk(buffer, length, acquired);
    return _direction == FORWARD ? acquireStream(buffer, length, acquired)
                                 : acquireReverseBlock(buffer, length, acquired);
}

MediaSource::StatusEnum TCPMediaSource::acquireStream(unsigned char* buffer, unsigned int length,
                                                      unsigned int& acquired) {
    const Arrival arrival = receive(buffer, length, acquired, _receiveTimeout);
    if (arrival == Arrival::Broken) return fail("acquire", "Socket error.");
    return arrival == Arrival::Closed ? END_OF_MEDIA : SUCCESS;
}

MediaSource::StatusEnum TCPMediaSource::acquireReverseBlock(unsigned char* buffer,
                                                            unsigned int length,
                                                            unsigned int& acquired) {
    if (_chunk.remaining == 0) {
        const Arrival prefix = receivePrefix();
        if (prefix == Arrival::Nothing) return SUCCESS;
        if (prefix == Arrival::Closed) return END_OF_MEDIA;
        if (prefix == Arrival::Broken) return fail("acquire", "Socket error.");
    }
    if (_chunk.held.size() + _chunk.remaining > length) {
        return fail("acquire", "Amount of data sent in reverse is larger than the buffer size.");
    }

    const Arrival block = receiveRestOfChunk();
    if (block == Arrival::Nothing) return SUCCESS;
    if (block != Arrival::Bytes) return fail("acquire", "Socket error.");
    acquired = handOverChunk(buffer, length);
    return SUCCESS;
}

MediaSource::StatusEnum TCPMediaSource::acquireChunk(unsigned char* buffer, unsigned int length,
                                                     unsigned int& acquired) {
    if (_chunk.remaining == 0) {
        const Arrival prefix = receivePrefix();
        if (prefix == Arrival::Nothing) return SUCCESS;
        if (prefix == Arrival::Broken) return fail("acquireChunk", "Socket error (1).");
        if (prefix == Arrival::Closed || _chunk.remaining == 0) return END_OF_MEDIA;
    }

    Arrival arrival;
    if (_direction == FORWARD) {
        arrival = receive(buffer, std::min(length, _chunk.remaining), acquired, _receiveTimeout);
        _chunk.remaining -= acquired;
    } else if (_chunk.held.size() + _chunk.remaining > length) {
        return fail("acquire",
                    "In reverse, the buffer length must be large enough to hold the entire chunk.");
    } else {
        arrival = receiveRestOfChunk();
        if (arrival == Arrival::Bytes) acquired = handOverChunk(buffer, length);
    }
    const bool cutOff = arrival == Arrival::Closed || arrival == Arrival::Broken;
    return cutOff ? fail("acquireChunk", "Socket error (2).") : SUCCESS;
}

bool TCPMediaSource::setDirection(DirectionEnum direction, bool serverControlled, int /*offset*/) {
    if (!isOpen() || (!serverControlled && getTransferMode() != CHUNKED)) return false;
    if (direction == _direction) return true;
    const std::optional<unsigned long long> turningLength = std::exchange(_turningLength, {});
    if (!(!serverControlled ? skipRestOfChunk()
          : turningLength   ? drainUpTo(*turningLength)
                            : drain())) {
        fail("setDirection", "Socket error.");
        return false;
    }
    if (serverControlled) {
        // A connection that has gone shows in the next acquisition.
        const unsigned char acknowledgement = 1;
        _socket.send(&acknowledgement, 1);
    }
    _direction = direction;
    return true;
}

bool TCPMediaSource::drain() {
    _chunk = {};
    std::vector<unsigned char> scratch(kScratchLength);
    const auto deadline = steady_clock::now() + kLongestDrain;
    unsigned int count = 0;
    while (receive(scratch.data(), kScratchLength, count, kQuietTime) == Arrival::Bytes) {
        if (steady_clock::now() > deadline) return false;
    }
    return true;
}

bool TCPMediaSource::drainUpTo(unsigned long long length) {
    _chunk = {};
    std::vector<unsigned char> scratch(kScratchLength);
    unsigned int count = 0;
    while (_receivedLength < length) {
        const auto room = static_cast<unsigned int>(
            std::min<unsigned long long>(length - _receivedLength, kScratchLength));
        if (receive(scratch.data(), room, count, kLongestStall) != Arrival::Bytes) return false;
    }
    return true;
}

bool TCPMediaSource::skipRestOfChunk() {
    _chunk.held.clear();
    std::vector<unsigned char> scratch(std::min(_chunk.remaining, kScratchLength));
    Arrival arrival = Arrival::Bytes;
    while (arrival == Arrival::Bytes && _chunk.remaining != 0) {
        unsigned int count = 0;
        arrival =
            receive(scratch.data(), std::min(_chunk.remaining, kScratchLength), count, kQuietTime);
        _chunk.remaining -= count;
    }
    return arrival == Arrival::Bytes || arrival == Arrival::Nothing;
}

}  // namespace quarnel::strell
