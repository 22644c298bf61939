#pragma once

#include <array>
#include <span>
#include <string>

#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Socket.h"
#include "quarnel/strell/protocol/Command.h"

namespace quarnel::strell {

/// Reads the commands of a blocking connection, each up to a limit.
class CommandReader : private Deserializer {
public:
    static constexpr std::size_t MAXIMUM_COMMAND_LENGTH = 16 << 20;

    explicit CommandReader(Socket& socket) : _socket(socket) {}

    /// False when the connection has ended or the stream makes no sense.
    bool next(Command& command, std::string& serviceID);

private:
    int read(unsigned char* data, unsigned int length) override;

    Socket& _socket;
    std::array<unsigned char, 8192> _block;
    std::span<const unsigned char> _unread;
    std::size_t _allowance = 0;
};

}  // namespace quarnel::strell
