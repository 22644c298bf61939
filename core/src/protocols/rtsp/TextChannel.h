#pragma once

#include <iosfwd>
#include <optional>
#include <string>

#include "quarnel/base/Socket.h"

namespace quarnel::protocols::rtsp {

/// Exchanges lines of text over a borrowed, non-blocking stream socket.
class TextChannel {
public:
    /// `patience` is the longest single wait, in milliseconds. `trace`, if any, gets all that
    /// arrives.
    TextChannel(Socket& socket, unsigned int patience, std::ostream* trace = nullptr)
        : _socket(socket), _patience(patience), _trace(trace) {}

    bool send(std::string_view text);

    enum class Arrival { Bytes, Silence, End };
    /// Waits for more bytes. A line that fills the buffer is the `End`, like a closed connection.
    Arrival receive();
    /// The next line, trimmed, if all of it has arrived. Valid until `receive`.
    std::optional<std::string_view> takeLine();
    /// Up to `length` of the bytes that have arrived. Valid until `receive`.
    std::string_view takeBytes(std::size_t length);

private:
    Socket& _socket;
    unsigned int _patience;
    std::ostream* _trace;
    std::string _held;
    std::size_t _position = 0;
};

}  // namespace quarnel::protocols::rtsp
