#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"

namespace quarnel {

class Socket;

/// A growable byte queue made of equal blocks, so that stored bytes never move. Bytes that were
/// read stay in the contents, where `seek` can return to them, until they are cleared; a consumer
/// of a long stream calls `clearReadBytes` now and then. Cleared blocks are used again, so steady
/// use allocates nothing.
///
/// Transfers return the number of bytes moved, or -1. The contents are limited to 4 GiB - 1, one
/// transfer to 2 GiB - 1. For one thread at a time.
class QUARNEL_API Buffer : public Serial {
public:
    static constexpr unsigned int DEFAULT_BLOCK_LENGTH = 256;

    /// A `blockLength` of 0 stands for the default.
    explicit Buffer(unsigned int blockLength = DEFAULT_BLOCK_LENGTH);
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() override;

    /// The number of unread bytes.
    unsigned int getLength() const { return distance(_read, _write); }
    /// The number of bytes in the contents that were read.
    unsigned int getReadOffset() const { return distance(_begin, _read); }
    unsigned int getBlockLength() const { return _blocks.blockLength(); }

    int write(const unsigned char* data, unsigned int length);
    /// Moves up to `length` unread bytes out of `source`.
    int write(Buffer& source, unsigned int length);
    /// Appends all of `data` or nothing.
    int write(const std::string& data);

    /// Each takes up to `length` bytes. A buffer is appended to, a string is replaced.
    int read(unsigned char* data, unsigned int length);
    int read(Buffer& destination, unsigned int length);
    int read(std::string& destination, unsigned int length);

    /// Like `read`, but the bytes stay unread.
    int peek(unsigned char* data, unsigned int length) const;
    int peek(Buffer& destination, unsigned int length) const;
    int peek(std::string& destination, unsigned int length) const;
    /// The unread bytes up to the end of their block, in place; empty only when none is unread.
    /// Valid until the buffer is cleared in any way.
    std::span<const unsigned char> peekContiguous() const;

    /// Each reads as many bytes as the socket takes. A datagram holds at most one block.
    int send(Socket& socket);
    int send(Socket& socket, unsigned int length);
    int sendTo(Socket& socket, const std::string& host, unsigned int port);
    int sendTo(Socket& socket, const std::string& host, unsigned int port, unsigned int length);

    /// Moves the read position to `offset` bytes after the start of the contents. False, with
    /// nothing changed, outside the contents.
    bool seek(unsigned int offset);
    /// Moves the read position from where it is.
    bool seek(unsigned int offset, bool forward);
    /// Makes all of the contents unread.
    void reset() { _read = _begin; }

    void clear();
    /// Also changes the block length, which must not be 0.
    bool clear(unsigned int blockLength);
    void clearReadBytes();

    /// Appends the whole contents, read bytes included.
    bool copy(Buffer& destination) const;
    /// `destination` must hold `getReadOffset() + getLength()` bytes.
    bool copy(unsigned char* destination) const;

    /// The form holds the read position and every block whole; a reader regroups many tiny ones.
    bool serialize(Serializer& serializer) const override;
    /// A cut-off header changes nothing; any other failure leaves the buffer empty.
    bool deserialize(Deserializer& deserializer) override;

private:
    /// A queue of blocks that keeps some of those it drops for later use.
    class QUARNEL_API Blocks {
    public:
        explicit Blocks(unsigned int blockLength) : _blockLength(blockLength) {}

        unsigned int blockLength() const { return _blockLength; }
        unsigned int size() const { return _size; }
        unsigned char* operator[](unsigned int index) const { return _ring[slot(index)].get(); }

        /// False when memory is short.
        bool append();
        void dropFirst(unsigned int count);
        void dropLast();

    private:
        using Block = std::unique_ptr<unsigned char[]>;

        std::size_t slot(unsigned int index) const { return (_first + index) & (_ring.size() - 1); }
        void growRing();
        void retire(Block block);

        std::vector<Block> _ring;  ///< Its size is a power of two.
        std::vector<Block> _spare;
        std::size_t _first = 0;
        unsigned int _size = 0;
        unsigned int _blockLength;
    };

    /// The offset may equal the block length.
    struct Position {
        unsigned int block = 0;
        unsigned int offset = 0;
    };

    unsigned int distance(Position from, Position to) const {
        return (to.block - from.block) * getBlockLength() + to.offset - from.offset;
    }

    bool isUsable() const { return _blocks.size() != 0; }
    bool appendBlock();
    int writeAcrossBlocks(const unsigned char* data, unsigned int length);
    bool deserializeBlocks(Deserializer& deserializer, unsigned int blockLength,
                           unsigned int count);

    /// Offers the bytes from `position` on to `sink`, piece by piece, and advances over those that
    /// it takes. The sink answers like a transfer; 0 ends the walk.
    template <class Sink>
    std::int64_t walk(Position& position, unsigned int length, Sink sink) const;
    /// `walk` within the limit of one transfer.
    template <class Sink>
    int transfer(Position& position, unsigned int length, Sink sink) const;
    int transferToString(Position& position, std::string& destination, unsigned int length) const;

    Blocks _blocks;
    Position _begin;  ///< Always in the first block.
    Position _read;
    Position _write;  ///< Always in the last block.
};

}  // namespace quarnel
