#include "quarnel/base/Buffer.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/src/base/serial/Transfer.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Socket.h"

namespace quarnel {

namespace {

auto intoMemory(unsigned char* target) {
    return [target](const unsigned char* piece, unsigned int length) mutable {
        std::memcpy(target, piece, length);
        target += length;
        return std::int64_t{length};
    };
}

auto intoBuffer(Buffer& target) {
    return [&target](const unsigned char* piece, unsigned int length) {
        return target.write(piece, length);
    };
}

}  // namespace

template <class Sink>
std::int64_t Buffer::walk(Position& position, unsigned int length, Sink sink) const {
    if (!isUsable()) return -1;
    const Position end = _write;  // The sink may be appending to this very buffer.
    unsigned int left = length;
    while (left > 0) {
        const bool inLastBlock = position.block == end.block;
        const unsigned int available =
            (inLastBlock ? end.offset : getBlockLength()) - position.offset;
        if (available == 0) {
            if (inLastBlock) break;
            position = {position.block + 1, 0};
            continue;
        }
        const auto taken =
            sink(_blocks[position.block] + position.offset, std::min(left, available));
        if (taken < 0) return -1;
        if (taken == 0) break;
        position.offset += static_cast<unsigned int>(taken);
        left -= static_cast<unsigned int>(taken);
    }
    return length - left;
}

template <class Sink>
int Buffer::transfer(Position& position, unsigned int length, Sink sink) const {
    return static_cast<int>(walk(position, std::min(length, kLargestTransfer), sink));
}

Buffer::Buffer(unsigned int blockLength)
    : _blocks(blockLength ? blockLength : DEFAULT_BLOCK_LENGTH) {
    _blocks.append();
}

Buffer::~Buffer() = default;

bool Buffer::appendBlock() {
    const std::uint64_t capacity = (std::uint64_t{_blocks.size()} + 1) * getBlockLength();
    return capacity <= UINT_MAX && _blocks.append();
}

int Buffer::write(const unsigned char* data, unsigned int length) {
    if (!data || !isUsable()) return -1;
    length = std::min(length, kLargestTransfer);
    if (length > getBlockLength() - _write.offset) return writeAcrossBlocks(data, length);
    unsigned char* const target = _blocks[_write.block] + _write.offset;
    _write.offset += length;
    std::memcpy(target, data, length);
    return static_cast<int>(length);
}

int Buffer::writeAcrossBlocks(const unsigned char* data, unsigned int length) {
    unsigned int written = 0;
    while (written < length) {
        if (_write.offset == getBlockLength()) {
            if (_write.block + 1 == _blocks.size() && !appendBlock()) break;
            _write = {_write.block + 1, 0};
        }
        const unsigned int piece = std::min(length - written, getBlockLength() - _write.offset);
        std::memcpy(_blocks[_write.block] + _write.offset, data + written, piece);
        _write.offset += piece;
        written += piece;
    }
    return written > 0 ? static_cast<int>(written) : -1;
}

int Buffer::write(Buffer& source, unsigned int length) {
    if (!isUsable()) return -1;
    const unsigned int before = distance(_begin, _write);
    source.read(*this, length);
    return static_cast<int>(distance(_begin, _write) - before);
}

int Buffer::write(const std::string& data) {
    if (!isUsable() || data.size() > kLargestTransfer) return -1;
    if (data.empty()) return 0;

    // Every block is taken first. Text that ends on a boundary is followed by an empty block.
    const std::size_t reach = _write.offset + data.size();
    const Position end{_write.block + static_cast<unsigned int>(reach / getBlockLength()),
                       static_cast<unsigned int>(reach % getBlockLength())};
    while (_blocks.size() <= end.block) {
        if (appendBlock()) continue;
        while (_blocks.size() > _write.block + 1) _blocks.dropLast();
        return -1;
    }
    const int written = writeAcrossBlocks(reinterpret_cast<const unsigned char*>(data.data()),
                                          static_cast<unsigned int>(data.size()));
    _write = end;
    return written;
}

int Buffer::read(unsigned char* data, unsigned int length) {
    return data ? transfer(_read, length, intoMemory(data)) : -1;
}

int Buffer::read(Buffer& destination, unsigned int length) {
    return transfer(_read, length, intoBuffer(destination));
}

int Buffer::read(std::string& destination, unsigned int length) {
    return transferToString(_read, destination, length);
}

int Buffer::peek(unsigned char* data, unsigned int length) const {
    Position position = _read;
    return data ? transfer(position, length, intoMemory(data)) : -1;
}

int Buffer::peek(Buffer& destination, unsigned int length) const {
    Position position = _read;
    return transfer(position, length, intoBuffer(destination));
}

int Buffer::peek(std::string& destination, unsigned int length) const {
    Position position = _read;
    return transferToString(position, destination, length);
}

int Buffer::transferToString(Position& position, std::string& destination,
                             unsigned int length) const {
    return checks::guarded(
        [&]() -> int {
            destination.clear();
            destination.resize(std::min({length, getLength(), kLargestTransfer}));
            return transfer(position, length,
                            intoMemory(reinterpret_cast<unsigned char*>(destination.data())));
        },
        -1);
}

std::span<const unsigned char> Buffer::peekContiguous() const {
    std::span<const unsigned char> first;
    Position position = _read;
    walk(position, UINT_MAX, [&first](const unsigned char* piece, unsigned int length) {
        first = {piece, length};
        return 0;
    });
    return first;
}

int Buffer::send(Socket& socket) {
    return send(socket, UINT_MAX);
}

int Buffer::send(Socket& socket, unsigned int length) {
    return transfer(_read, length, [&](const unsigned char* piece, unsigned int count) {
        return socket.send(piece, count);
    });
}

int Buffer::sendTo(Socket& socket, const std::string& host, unsigned int port) {
    return sendTo(socket, host, port, UINT_MAX);
}

int Buffer::sendTo(Socket& socket, const std::string& host, unsigned int port,
                   unsigned int length) {
    return transfer(_read, length, [&](const unsigned char* piece, unsigned int count) {
        return socket.sendTo(piece, count, host, port);
    });
}

bool Buffer::seek(unsigned int offset) {
    const unsigned int total = distance(_begin, _write);
    if (!isUsable() || offset > total) return false;
    const unsigned int reach = _begin.offset + offset;
    if (reach <= getBlockLength()) {
        _read = {0, reach};
    } else if (offset == total) {
        _read = _write;
    } else {
        _read = {reach / getBlockLength(), reach % getBlockLength()};
    }
    return true;
}

bool Buffer::seek(unsigned int offset, bool forward) {
    const unsigned int current = getReadOffset();
    if (forward) return offset <= getLength() && seek(current + offset);
    return offset <= current && seek(current - offset);
}

void Buffer::clear() {
    _blocks.dropFirst(_write.block);
    _begin = _read = _write = {};
}

bool Buffer::clear(unsigned int blockLength) {
    if (blockLength == 0) return false;
    clear();
    if (blockLength == getBlockLength() && isUsable()) return true;
    _blocks = Blocks(blockLength);
    return _blocks.append();
}

void Buffer::clearReadBytes() {
    _blocks.dropFirst(_read.block);
    _write.block -= _read.block;
    _read.block = 0;
    _begin = _read;
}

bool Buffer::copy(Buffer& destination) const {
    Position position = _begin;
    const unsigned int total = distance(_begin, _write);
    return walk(position, total, intoBuffer(destination)) == total;
}

bool Buffer::copy(unsigned char* destination) const {
    Position position = _begin;
    return destination && walk(position, UINT_MAX, intoMemory(destination)) >= 0;
}

}  // namespace quarnel
