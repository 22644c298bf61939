#include "core/src/strell/server/session/CommandReader.h"

#include <algorithm>

#include "core/src/strell/protocol/Framing.h"

namespace quarnel::strell {

bool CommandReader::next(Command& command, std::string& serviceID) {
    _allowance = MAXIMUM_COMMAND_LENGTH;
    return readCommandMessage(*this, command, serviceID);
}

int CommandReader::read(unsigned char* data, unsigned int length) {
    if (length > _allowance) return -1;
    if (_unread.empty()) {
        const int received = _socket.receive(_block.data(), _block.size());
        if (received <= 0) return -1;
        _unread = std::span(_block).first(received);
    }
    const std::size_t count = std::min<std::size_t>(length, _unread.size());
    std::ranges::copy(_unread.first(count), data);
    _unread = _unread.subspan(count);
    _allowance -= count;
    return static_cast<int>(count);
}

}  // namespace quarnel::strell
