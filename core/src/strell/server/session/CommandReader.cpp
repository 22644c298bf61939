#include "core/src/strell/server/session/CommandReader.h"

#include <algorithm>

#include "core/src/strell/protocol/Framing.h"

namespace quarnel::strell {

namespace {

/// A payload is read block by block, and even a block of one byte takes about this much memory.
constexpr std::size_t kLeastChargePerRead = 64;

}  // namespace

bool CommandReader::next(Command& command, std::string& serviceID) {
    _allowance = MAXIMUM_COMMAND_LENGTH;
    return readCommandMessage(*this, command, serviceID);
}

int CommandReader::read(unsigned char* data, unsigned int length) {
    if (std::max<std::size_t>(length, kLeastChargePerRead) > _allowance) return -1;
    if (_unread.empty()) {
        const int received = _socket.receive(_block.data(), _block.size());
        if (received <= 0) return -1;
        _unread = std::span(_block).first(received);
    }
    const std::size_t count = std::min<std::size_t>(length, _unread.size());
    std::ranges::copy(_unread.first(count), data);
    _unread = _unread.subspan(count);
    _allowance -= std::max(count, kLeastChargePerRead);
    return static_cast<int>(count);
}

}  // namespace quarnel::strell
