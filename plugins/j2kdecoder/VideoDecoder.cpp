/*
 * Cuts a running byte stream into codestreams at their start codes and decodes them one at a time.
 * `read` appends input, `parseUntilStartFrame` finds the bounds of a frame, and `decode` passes it
 * to the still decoder. Positions in `_state` are offsets into `input`, so they must move together
 * whenever bytes are dropped.
 */
#include "quarnel/thirdparty/mainconcept/jpeg2000/VideoDecoder.h"

#include <algorithm>
#include <utility>

#include "libs/checks/Guarded.h"
#include "plugins/support/Bytes.h"

namespace quarnel::thirdparty::mainconcept::jpeg2000 {
namespace {

constexpr std::uint8_t kCodestreamStart[VideoDecoder::START_CODE_LENGTH] = {0xFF, 0x4F, 0xFF, 0x51};

}  // namespace

bool VideoDecoder::read(Buffer& data, unsigned int length) {
    if (!isInitialized()) return false;
    const auto bytes = plugins::takeBytes(data, std::min(length, data.getLength()));
    // Taking nothing is a success. An empty vector may have a null `data()`, which the other
    // overload would refuse.
    return bytes && (bytes->empty() || read(bytes->data(), bytes->size()));
}

bool VideoDecoder::read(const unsigned char* data, unsigned int length) {
    if (!isInitialized() || !data) return false;
    // Used bytes are dropped here and not in `parseUntilStartFrame`, whose span points into
    // `input`. With a frame starting at 10 and the search at 500, the positions become 0 and 490.
    const std::size_t used = _state.frameStart.value_or(_state.searchFrom);
    _state.input.erase(_state.input.begin(), _state.input.begin() + used);
    _state.searchFrom -= used;
    if (_state.frameStart) _state.frameStart = 0;
    return checks::guarded([&] {
        plugins::append(_state.input, {data, length});
        return true;
    });
}

bool VideoDecoder::flush() {
    _state.flushRequested = isInitialized();
    return isInitialized();
}

bool VideoDecoder::decode(Image& image) {
    while (true) {
        const plugins::ByteSpan frame = parseUntilStartFrame();
        if (frame.empty()) return false;
        // The failed frame has already been passed over, so the loop goes on to the next one.
        if (!_decoder.decode(image, frame.data(), frame.size())) continue;
        _state.decodedTimestamp = _state.frameTimestamp;
        return true;
    }
}

void VideoDecoder::reset() {
    _state = {};
}

/// Leaves the search at the start code, or where one may yet begin.
std::optional<std::size_t> VideoDecoder::findStartCode() {
    const auto found = plugins::find(_state.input, kCodestreamStart, _state.searchFrom);
    // Up to three trailing bytes may be the beginning of a start code. With 10 bytes and no match
    // the search resumes at 7, but never before its former place.
    const std::size_t undecided = std::min<std::size_t>(_state.input.size(), START_CODE_LENGTH - 1);
    _state.searchFrom =
        found.value_or(std::max(_state.searchFrom, _state.input.size() - undecided));
    return found;
}

plugins::ByteSpan VideoDecoder::parseUntilStartFrame() {
    if (!_state.frameStart && findStartCode()) {
        _state.frameStart = _state.searchFrom;
        // Stepping over the code keeps the next search from finding the same frame again.
        _state.searchFrom += START_CODE_LENGTH;
        _state.frameTimestamp = std::exchange(_state.pendingTimestamp, std::nullopt);
    }
    if (!findStartCode()) {
        // A flush ends only the last frame. Earlier ones end at the next start code and leave the
        // request standing.
        if (!std::exchange(_state.flushRequested, false) || !_state.frameStart) return {};
        _state.searchFrom = _state.input.size();
    }
    const std::size_t start = *std::exchange(_state.frameStart, std::nullopt);
    return plugins::ByteSpan(_state.input).subspan(start, _state.searchFrom - start);
}

bool VideoDecoder::setImageTimestamp(std::uint64_t timestamp) {
    _state.pendingTimestamp = timestamp;
    return true;
}

bool VideoDecoder::getImageTimestamp(std::uint64_t& timestamp) const {
    if (_state.decodedTimestamp) timestamp = *_state.decodedTimestamp;
    return _state.decodedTimestamp.has_value();
}

}  // namespace quarnel::thirdparty::mainconcept::jpeg2000
