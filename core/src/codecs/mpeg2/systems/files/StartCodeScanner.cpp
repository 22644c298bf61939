/*
 * Finds the start codes of a video, forwards or backwards, in a window of bytes that is refilled
 * chunk by chunk. `next` asks the search for its direction for a position; `readChunk` feeds that
 * search from an elementary stream or from packets, and `describe` turns the position into a file
 * offset. For that, `_marks` holds, in order of position, where each chunk lies in the window;
 * whatever moves the window's bytes must move the marks and `_cursor` with them.
 */
#include "core/src/codecs/mpeg2/systems/files/StartCodeScanner.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/mpeg2/systems/files/Signatures.h"
#include "core/src/codecs/stream/StartCodes.h"

namespace quarnel::codecs {

StartCodeScanner::StartCodeScanner(std::shared_ptr<ByteSource> source,
                                   std::optional<Container> container, Options options)
    : _options(std::move(options)) {
    if (container) {
        _packets =
            std::make_unique<PacketReader>(source, *container, _options.from, _options.direction);
    } else {
        _elementary.emplace(source, _options.from, _options.direction, _options.step);
    }
}

StartCodeScanner StartCodeScanner::detect(const Buffer& data, std::size_t lookahead,
                                          bool& elementary,
                                          mpeg2::SystemUtilities::SystemTypeEnum& type) {
    elementary = !mpeg2::SystemUtilities::detect(data, type);
    const auto container = elementary ? std::nullopt : std::optional(Container{type});
    Bytes bytes = storedBytes(data);
    // Padded packets leave an empty source, so the scan gives nothing instead of codes from their
    // payloads.
    if (findPaddedLength(bytes) != 0) bytes.clear();
    return {ByteSource::of(std::move(bytes)), container, {.lookahead = lookahead}};
}

std::optional<StartCode> StartCodeScanner::next() {
    const bool isForward = _options.direction == DirectionEnum::FORWARD;
    while (const auto position = isForward ? nextForwards() : nextBackwards()) {
        ByteSpan bytes = ByteSpan(_window).subspan(*position + kStartCodeLength);
        bytes = bytes.first(std::min(bytes.size(), _options.lookahead));
        if (const auto following = findStartCode(bytes, 1)) bytes = bytes.first(*following);
        // A start code at the very end has no byte after it and is passed over, since the bytes
        // given must not be empty.
        if (!bytes.empty()) return describe(*position, bytes);
    }
    return std::nullopt;
}

std::optional<std::size_t> StartCodeScanner::nextForwards() {
    for (;;) {
        const std::optional<std::size_t> found = findStartCode(_window, _cursor);
        if (found && (_ended || *found + kStartCodeLength + _options.lookahead <= _window.size())) {
            _cursor = *found + kStartCodeLength;
            return found;
        }
        if (_ended) return std::nullopt;

        // Keep what may yet turn out to be a start code, and the byte before it.
        _cursor = found.value_or(std::max(_cursor + 2, _window.size()) - 2);
        // With 10 bytes and no start code the cursor is 8 and 7 bytes go, which leaves the last
        // two, perhaps the 00 00 of a code, and the one before, which `describe` may count in.
        if (_cursor > 1) dropFront(_cursor - 1);
        const Chunk chunk = readChunk();
        _marks.push_back({_window.size(), chunk.offset, _shown});
        _window.insert(_window.end(), chunk.bytes.begin(), chunk.bytes.end());
    }
}

std::optional<std::size_t> StartCodeScanner::nextBackwards() {
    for (;;) {
        const ByteSpan before = ByteSpan(_window).first(std::min(_cursor + 2, _window.size()));
        const std::optional<std::size_t> found = findLastStartCode(before);
        // One at the very front waits for the byte before it.
        if (found && (*found > 0 || _ended)) return _cursor = *found;
        if (_ended) return std::nullopt;

        Chunk chunk = readChunk();
        // Only these bytes can still serve a start code that begins in the new chunk or at the old
        // front.
        _window.resize(std::min(_window.size(), kStartCodeLength + _options.lookahead));
        while (!_marks.empty() && _marks.back().position >= _window.size()) _marks.pop_back();
        for (Mark& mark : _marks) mark.position += chunk.bytes.size();
        _marks.push_front({0, chunk.offset, _shown});
        _window.insert(_window.begin(), chunk.bytes.begin(), chunk.bytes.end());
        // A code found at the old front now lies at the chunk's length, so the cursor goes one
        // further for it to be found again.
        _cursor = chunk.bytes.size() + found.has_value();
    }
}

Chunk StartCodeScanner::readChunk() {
    _ended = _consumed >= _limit;
    if (_ended) return {};

    Chunk chunk = _elementary ? _elementary->next() : Chunk();
    while (_packets && chunk.bytes.empty()) {
        const mpeg2::PESPacket* packet = _packets->next();
        if (!packet) break;
        chunk = {storedBytes(*packet->getPayload()), _packets->offset()};
        // One of unknown length comes in pieces, of which only the first states the time.
        if (std::exchange(_packetOffset, chunk.offset) != chunk.offset) _shown.reset();
        if (packet->hasPresentationTimestamp()) _shown = packet->getPresentationTimestamp();
    }
    if (!chunk.bytes.empty() && _options.proceed && !_options.proceed(chunk.offset)) {
        // A refusal drops even what has been read, whereas at the end of the file or at the limit
        // the window is still searched.
        _window.clear();
        _cursor = 0;
        chunk.bytes.clear();
    }
    _ended = chunk.bytes.empty();
    _consumed += chunk.bytes.size();
    return chunk;
}

void StartCodeScanner::dropFront(std::size_t count) {
    while (_marks.size() > 1 && _marks[1].position <= count) _marks.pop_front();
    // Offsets in an elementary stream advance with the bytes: dropping 7 from a mark {0, 4096}
    // makes its offset 4103. Those of packets stay, as each stands for the whole packet.
    if (_elementary) _marks.front().offset += count - _marks.front().position;
    _marks.front().position = count;
    for (Mark& mark : _marks) mark.position -= count;
    _window.erase(_window.begin(), _window.begin() + count);
    _cursor -= count;
}

StartCode StartCodeScanner::describe(std::size_t position, ByteSpan bytes) const {
    if (_elementary && _options.longStartCodes && position > 0 && _window[position - 1] == 0) {
        --position;
    }
    const Mark& mark = *std::prev(std::ranges::upper_bound(_marks, position, {}, &Mark::position));
    const std::size_t distance = _elementary ? position - mark.position : 0;
    return {mark.offset + distance, bytes, mark.shown};
}

}  // namespace quarnel::codecs
