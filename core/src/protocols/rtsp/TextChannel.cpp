/*
 * Buffers what a socket delivers and cuts it into lines or runs of bytes. A caller takes lines
 * until `takeLine` gives nothing, then calls `receive` for more. Taking only moves `_position`, so
 * the views stay valid until `receive` erases what has been consumed.
 */
#include "core/src/protocols/rtsp/TextChannel.h"

#include <ostream>

#include "core/src/protocols/text/Text.h"
#include "quarnel/protocols/rtsp/Client.h"

namespace quarnel::protocols::rtsp {
namespace {

constexpr std::size_t kCapacity = Client::BUFFER_LENGTH - 1;

}  // namespace

bool TextChannel::send(std::string_view text) {
    while (!text.empty()) {
        // Each part gets a wait of its own, as the socket may accept fewer bytes than it is
        // offered.
        if (_socket.select(Socket::SELECT_WRITE, _patience) != Socket::SELECT_STATUS_READY) {
            return false;
        }
        const int sent = _socket.send(reinterpret_cast<const unsigned char*>(text.data()),
                                      static_cast<unsigned int>(text.size()));
        if (sent <= 0) return false;
        text.remove_prefix(sent);
    }
    return true;
}

TextChannel::Arrival TextChannel::receive() {
    _held.erase(0, _position);
    _position = 0;
    // Still full after the erasure means that the unread bytes leave no room, so waiting could not
    // complete the line.
    if (_held.size() == kCapacity) return Arrival::End;

    const auto status = _socket.select(Socket::SELECT_READ, _patience);
    if (status == Socket::SELECT_STATUS_TIMEOUT) return Arrival::Silence;
    if (status == Socket::SELECT_STATUS_ERROR) return Arrival::End;

    unsigned char bytes[kCapacity];
    const int count = _socket.receive(bytes, static_cast<unsigned int>(kCapacity - _held.size()));
    if (count <= 0) return Arrival::End;
    const std::string_view arrived(reinterpret_cast<const char*>(bytes), count);
    _held += arrived;
    if (_trace) *_trace << arrived;
    return Arrival::Bytes;
}

std::optional<std::string_view> TextChannel::takeLine() {
    const std::size_t end = _held.find('\n', _position);
    if (end == std::string::npos) return std::nullopt;
    // The count includes the line feed, so that the next search starts behind it; trimming then
    // removes it from the result.
    return text::trim(takeBytes(end + 1 - _position));
}

std::string_view TextChannel::takeBytes(std::size_t length) {
    const std::string_view bytes = std::string_view(_held).substr(_position, length);
    _position += bytes.size();
    return bytes;
}

}  // namespace quarnel::protocols::rtsp
