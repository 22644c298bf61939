/*
 * Feeds a file to the demultiplexer in chunks and hands out one finished packet per call.
 */
#include "TransportFile.h"

#include <cerrno>
#include <system_error>

using quarnel::codecs::mpeg2::DecodeStatusEnum;

TransportFile::TransportFile(const std::string& path)
    : _path(path), _file(std::fopen(path.c_str(), "rb"), std::fclose) {
    if (!_file) throw std::system_error(errno, std::generic_category(), path);
    _chunk.resize(65536);
    _demultiplexer.initialize();
}

std::optional<Packet> TransportFile::next() {
    // The decoder may now fill the last packet anew, which is why callers must not keep it.
    if (_lent) _demultiplexer.markUnused(_lent);
    for (Packet packet;;) {
        const DecodeStatusEnum status = _demultiplexer.decode(_lent, packet.pid, packet.offset);
        if (status == DecodeStatusEnum::DECODED) {
            packet.pes = _lent;
            return packet;
        }
        if (status == DecodeStatusEnum::NEED_PACKET) {
            // The decoder keeps pointers to these, and a deque does not move its elements as it
            // grows.
            _demultiplexer.add(&_pool.emplace_back(&_payloads.emplace_back()));
        } else if (!readChunk()) {
            return std::nullopt;
        }
    }
}

bool TransportFile::readChunk() {
    const std::size_t length = std::fread(_chunk.data(), 1, _chunk.size(), _file.get());
    if (std::ferror(_file.get())) throw std::system_error(errno, std::generic_category(), _path);
    // False at the end of the file, but also when the demultiplexer refuses the bytes; either ends
    // the pass.
    return length > 0 && _demultiplexer.read(_chunk.data(), length);
}
