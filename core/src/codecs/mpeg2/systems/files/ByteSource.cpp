/*
 * Gives random access to bytes from a plain file, a sliced file or memory, behind one interface
 * whose reads come back short at the end and empty on failure. The file sources remember where the
 * last read ended, so that consecutive reads need no seek. ChunkReader builds on this: it keeps a
 * position in a source and moves it by what was read, forward or backward. Another source can be
 * wrapped so that a callback cuts it off.
 */
#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"

#include <fstream>

#include "quarnel/base/SlicedFile.h"

namespace quarnel::codecs {
namespace {

class PlainSource final : public ByteSource {
public:
    // Opened at its end, the file tells its size; tellg() gives -1 if it did not open, which
    // becomes 0. The members must stay declared in this order, since `_size` asks `_file` and
    // `_position` starts from `_size`.
    explicit PlainSource(const std::string& filename)
        : _file(filename, std::ios::binary | std::ios::ate),
          _size(std::max<std::streamoff>(_file.tellg(), 0)) {}

    bool isOpen() const override { return _file.is_open(); }
    std::uint64_t size() const override { return _size; }

    Bytes read(std::uint64_t offset, std::size_t length) override {
        Bytes bytes(length);
        // A read that met the end has left the stream in a failed state, in which the next one
        // would give nothing.
        _file.clear();
        if (offset != _position) _file.seekg(offset);  // It drops what the stream has buffered.
        _file.read(reinterpret_cast<char*>(bytes.data()), length);
        bytes.resize(_file.gcount());
        _position = offset + bytes.size();
        _size = std::max(_size, _position);  // which grows while the file is being recorded
        return bytes;
    }

private:
    std::ifstream _file;
    std::uint64_t _size;
    std::uint64_t _position = _size;
};

class SlicedSource final : public ByteSource {
public:
    explicit SlicedSource(const std::string& filename) { _file.open(filename, SlicedFile::READ); }

    bool isOpen() const override { return _file.isOpen(); }
    std::uint64_t size() const override { return _file.getLength(); }

    Bytes read(std::uint64_t offset, std::size_t length) override {
        // Who reads on misses nothing when old slices are removed and the file's offsets fall.
        if (offset != _position && !_file.seek(offset, SlicedFile::BEGIN)) return {};
        Bytes bytes(length);
        // A negative result counts as no bytes.
        bytes.resize(std::max(_file.read(bytes.data(), static_cast<int>(length)), 0));
        _position = offset + bytes.size();
        return bytes;
    }

private:
    SlicedFile _file;
    std::uint64_t _position = 0;
};

class MemorySource final : public ByteSource {
public:
    explicit MemorySource(Bytes bytes) : _bytes(std::move(bytes)) {}

    bool isOpen() const override { return true; }
    std::uint64_t size() const override { return _bytes.size(); }

    Bytes read(std::uint64_t offset, std::size_t length) override {
        // Clamping keeps the span valid: of 100 bytes, 20 from offset 90 are the last 10, and from
        // offset 200 there are none.
        const ByteSpan rest = ByteSpan(_bytes).subspan(std::min(offset, size()));
        return toBytes(rest.first(std::min(length, rest.size())));
    }

private:
    Bytes _bytes;
};

class InterruptibleSource final : public ByteSource {
public:
    InterruptibleSource(std::shared_ptr<ByteSource> source, std::function<bool()> isInterrupted)
        : _source(std::move(source)), _isInterrupted(std::move(isInterrupted)) {}

    bool isOpen() const override { return _source->isOpen(); }
    std::uint64_t size() const override { return _source->size(); }
    Bytes read(std::uint64_t offset, std::size_t length) override {
        // An interruption looks like the end of the data, so readers that stop at empty bytes stop
        // here too.
        return _isInterrupted() ? Bytes() : _source->read(offset, length);
    }

private:
    const std::shared_ptr<ByteSource> _source;
    const std::function<bool()> _isInterrupted;
};

}  // namespace

std::shared_ptr<ByteSource> ByteSource::open(const std::string& filename, bool sliced) {
    if (sliced) return std::make_shared<SlicedSource>(filename);
    return std::make_shared<PlainSource>(filename);
}

std::shared_ptr<ByteSource> ByteSource::of(Bytes bytes) {
    return std::make_shared<MemorySource>(std::move(bytes));
}

std::shared_ptr<ByteSource> ByteSource::interruptible(std::shared_ptr<ByteSource> source,
                                                      const std::function<bool()>& isInterrupted) {
    if (!isInterrupted) return source;
    return std::make_shared<InterruptibleSource>(std::move(source), isInterrupted);
}

// `_source` must be declared before `_position`, which asks it for the size after `source` was
// moved from. The clamp turns kEndOfFile into the size.
ChunkReader::ChunkReader(std::shared_ptr<ByteSource> source, std::uint64_t from,
                         DirectionEnum direction, std::size_t chunkLength)
    : _source(std::move(source)),
      _position(std::min(from, _source->size())),
      _direction(direction),
      _chunkLength(chunkLength) {}

Chunk ChunkReader::next() {
    if (_direction == DirectionEnum::FORWARD) {
        Chunk chunk{_source->read(_position, _chunkLength), _position};
        _position += chunk.bytes.size();
        return chunk;
    }
    // From 20000 with chunks of 16384, the first begins at 3616 and the second at 0 with 3616
    // bytes; after that the length is 0 and the chunk empty.
    const std::size_t length = std::min<std::uint64_t>(_chunkLength, _position);
    Bytes bytes = _source->read(_position - length, length);
    // A short read would leave a gap before the chunk given last, so it counts as the end, and the
    // position stays.
    if (bytes.size() != length) return {};
    _position -= length;
    return {std::move(bytes), _position};
}

}  // namespace quarnel::codecs
