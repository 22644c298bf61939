#include <algorithm>
#include <climits>
#include <cstring>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel {

namespace {

bool serializeZeros(Serializer& serializer, unsigned int count) {
    static constexpr unsigned char kZeros[4096] = {};
    while (count > 0) {
        const unsigned int piece = std::min<unsigned int>(count, sizeof kZeros);
        if (!serializer.serialize(kZeros, piece)) return false;
        count -= piece;
    }
    return true;
}

/// What precedes the blocks in the serial form.
struct Geometry {
    unsigned int blockLength;
    unsigned int beginOffset;
    unsigned int readOffset;
    unsigned int readBlock;
    unsigned int writeOffset;
    unsigned int blockCount;

    std::uint64_t read() const { return std::uint64_t{readBlock} * blockLength + readOffset; }
    std::uint64_t write() const { return total() - blockLength + writeOffset; }
    std::uint64_t total() const { return std::uint64_t{blockCount} * blockLength; }

    /// Whether keeping the blocks apart would take many times the memory of their bytes.
    bool isFragmented() const { return blockLength < 64 && blockCount > 1024; }

    bool isSound() const {
        if (blockLength == 0 || readBlock >= blockCount) return false;
        if (std::max({beginOffset, readOffset, writeOffset}) > blockLength) return false;
        return beginOffset <= read() && read() <= write() && total() <= UINT_MAX;
    }
};

/// Gives `buffer` the contents and the read position of the form, in blocks of the default length.
bool deserializeRegrouped(Buffer& buffer, Deserializer& deserializer, const Geometry& form) {
    unsigned char piece[Buffer::DEFAULT_BLOCK_LENGTH];
    if (!buffer.clear(sizeof piece)) return false;
    for (std::uint64_t left = form.write(); left > 0;) {
        const auto count = static_cast<unsigned int>(std::min<std::uint64_t>(left, sizeof piece));
        if (!deserializer.deserialize(piece, count) ||
            buffer.write(piece, count) != static_cast<int>(count)) {
            return false;
        }
        left -= count;
    }
    buffer.seek(form.beginOffset);
    buffer.clearReadBytes();
    return buffer.seek(static_cast<unsigned int>(form.read() - form.beginOffset)) &&
           deserializer.deserialize(piece, form.blockLength - form.writeOffset);
}

}  // namespace

bool Buffer::serialize(Serializer& serializer) const {
    // A snapshot, in case the serialiser appends to this very buffer.
    const Position end = _write;
    if (!isUsable() || !serializer.serializeAll(getBlockLength(), _begin.offset, _read.offset,
                                                _read.block, end.offset, end.block + 1)) {
        return false;
    }
    // Bytes outside the contents are stale or were never written: they must not leave the process.
    if (!serializeZeros(serializer, _begin.offset)) return false;
    for (unsigned int block = 0; block <= end.block; ++block) {
        const unsigned int from = block == 0 ? _begin.offset : 0;
        const unsigned int to = block == end.block ? end.offset : getBlockLength();
        if (!serializer.serialize(_blocks[block] + from, to - from)) return false;
    }
    return serializeZeros(serializer, getBlockLength() - end.offset);
}

bool Buffer::deserialize(Deserializer& deserializer) {
    Geometry form{};
    if (!deserializer.deserializeAll(form.blockLength, form.beginOffset, form.readOffset,
                                     form.readBlock, form.writeOffset, form.blockCount)) {
        return false;
    }
    const unsigned int previousBlockLength = getBlockLength();
    const auto fail = [&] {
        clear(previousBlockLength);
        return false;
    };
    if (!form.isSound()) return fail();
    if (form.isFragmented()) return deserializeRegrouped(*this, deserializer, form) || fail();
    if (!deserializeBlocks(deserializer, form.blockLength, form.blockCount)) return fail();
    _begin = {0, form.beginOffset};
    _read = {form.readBlock, form.readOffset};
    _write = {form.blockCount - 1, form.writeOffset};
    return true;
}

bool Buffer::deserializeBlocks(Deserializer& deserializer, unsigned int blockLength,
                               unsigned int count) {
    if (blockLength <= getBlockLength()) {
        if (!clear(blockLength) || !deserializer.deserialize(_blocks[0], blockLength)) return false;
    } else {
        // A larger block length is believed only once that many bytes have arrived.
        std::vector<unsigned char> first;
        if (!deserializer.deserialize(first, blockLength) || !clear(blockLength)) return false;
        std::memcpy(_blocks[0], first.data(), blockLength);
    }
    while (_blocks.size() < count) {
        if (!appendBlock()) return false;
        if (!deserializer.deserialize(_blocks[++_write.block], blockLength)) return false;
    }
    return true;
}

}  // namespace quarnel
