/*
 * Splits KLV data that arrives in blocks, from the front or from the back, into single items.
 * `read` gives a block to the framer of the current direction, `decode` parks that framer's next
 * packet in `pending`, and `fetch` moves it into an item of the matching type. A parked packet
 * points into the framer's memory, which the next block would change, so `read` refuses blocks
 * while one is parked.
 */
#include "quarnel/codecs/klv/Decoder.h"

#include <utility>

#include "core/src/codecs/klv/Framers.h"
#include "libs/checks/Guarded.h"

namespace quarnel::codecs::klv {

static_assert(Decoder::FIXED_LENGTH_PACK == static_cast<int>(Kind::FixedLengthPack));

struct Decoder::State {
    DirectionEnum direction = FORWARD;
    std::uint32_t maximumLength = 0xFFFFFF;
    ForwardFramer forward;
    ReverseFramer reverse;
    Packet pending;

    DataTypeEnum pendingType() const { return static_cast<DataTypeEnum>(pending.kind); }
    bool takes(std::size_t length) const {
        return pendingType() == NONE && length != 0 &&
               (direction == FORWARD || length <= ReverseFramer::MAXIMUM_BUFFER_LENGTH);
    }
};

Decoder::Decoder() : _state(std::make_unique<State>()) {}
Decoder::~Decoder() = default;

bool Decoder::initialize() {
    reset();
    return true;
}

void Decoder::reset() {
    _state->forward = {};
    _state->reverse = {};
    _state->pending = {};
}

Decoder::DirectionEnum Decoder::getDirection() const {
    return _state->direction;
}

void Decoder::setDirection(DirectionEnum direction) {
    if (std::exchange(_state->direction, direction) != direction) reset();
}

unsigned int Decoder::getMaximumLength() const {
    return _state->maximumLength;
}

bool Decoder::setMaximumLength(unsigned int length) {
    if (length > 0x7FFFFFFF) return false;
    _state->maximumLength = length;
    return true;
}

bool Decoder::read(const unsigned char* data, unsigned int length) {
    if (!data || !_state->takes(length)) return false;
    return checks::guarded([&] {
        if (_state->direction == FORWARD) return _state->forward.read({data, length});
        return _state->reverse.read({data, length}, _state->maximumLength);
    });
}

bool Decoder::read(Buffer& data, unsigned int length) {
    length = std::min(length, data.getLength());
    // Asked before `takeBytes`, so a refused block stays in the buffer.
    if (!_state->takes(length)) return false;
    const auto block = takeBytes(data, length);
    return block && read(block->data(), length);
}

Decoder::DataTypeEnum Decoder::decode() {
    // The limit acts here for the forward framer, but in `read` for the reverse one, so a change
    // to it does not reach reverse blocks already read.
    _state->pending = _state->direction == FORWARD ? _state->forward.next(_state->maximumLength)
                                                   : _state->reverse.next();
    return _state->pendingType();
}

void Decoder::flush() {
    _state->reverse.flush();
}

bool Decoder::fetch(DataTypeEnum type, Item& item) {
    if (_state->pendingType() != type) return false;
    // Cleared before `set` can refuse the key, so a failed `fetch` of the right type still uses
    // the packet up.
    const Packet packet = std::exchange(_state->pending, {});
    return item.set(toKey(packet.key), packet.value);
}

}  // namespace quarnel::codecs::klv
