/*
 * Reads a response in the order it arrives: status line, header, body. All bytes come in through
 * fill, which receives a block only when _unread is empty; readLine and take then consume that
 * view, so body bytes that came along with the header are not lost. The order of calls matters, as
 * readStatusLine also sets the allowance that the header lines draw on. A step that fails leaves
 * its reason in _error.
 */
#include "core/src/protocols/http/ResponseReader.h"

#include <algorithm>
#include <charconv>

#include "core/src/protocols/text/Text.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/protocols/http/ConnectionTask.h"

namespace quarnel::protocols::http {
namespace {

/// The bytes that may stand between two chunks.
constexpr std::size_t kChunkLineAllowance = 4096;

std::string normalized(std::string_view text) {
    return StringUtilities::toLowercase(std::string(text::trim(text)));
}

/// Such a response only precedes the one that counts (RFC 9110, section 15.2).
bool isInterim(int code) {
    return code >= 100 && code < 200;
}

bool hasRoom(const Buffer& body, std::size_t length) {
    // Subtracting avoids the overflow that adding a huge length could cause. It relies on the body
    // never being above the limit, which take ensures.
    return length <= ConnectionTask::MAXIMUM_BODY_LENGTH - body.getLength();
}

}  // namespace

bool ResponseReader::readStatusLine(int& code) {
    // The status line, interim responses and the header share this one allowance, so a server
    // cannot keep the loop going for ever.
    _lineAllowance = ConnectionTask::MAXIMUM_HEADER_LENGTH;
    do {
        std::string line;
        // Skips what is left of an interim response: after "HTTP/1.1 100 Continue" come its fields
        // and an empty line, then the next status line.
        while (!text::contains(line, "HTTP")) {
            if (!readLine(line)) return false;
        }
        const auto number = text::parseInteger<int>(text::cut(line, ' ').after);
        if (!number) return fail(Request::INVALID_RESPONSE_FORMAT);
        code = *number;
        _isVersion10 = text::contains(line, "HTTP/1.0");
    } while (isInterim(code));
    return true;
}

bool ResponseReader::readResponseHeader(Request::Headers& headers) {
    std::vector<HeaderItem> items;
    const bool complete = readResponseHeader(items);
    // If a name occurs twice, the last value wins. Lower case lets "Chunked" match "chunked" later
    // on.
    for (const auto& [name, value] : items) headers[name] = normalized(value);
    return complete;
}

bool ResponseReader::readResponseHeader(std::vector<HeaderItem>& items) {
    for (std::string line; readLine(line);) {
        // The line is already trimmed, so the bare line break that ends the header arrives as an
        // empty string.
        if (line.empty()) return true;
        const auto [name, value, found] = text::cut(line, ':');
        if (found) items.push_back({normalized(name), std::string(text::trim(value))});
    }
    return false;
}

bool ResponseReader::endsConnection(const std::vector<HeaderItem>& items) const {
    const auto says = [&](std::string_view option) {
        return std::any_of(items.begin(), items.end(), [&](const HeaderItem& item) {
            return item.name == "connection" && normalized(item.value) == option;
        });
    };
    // HTTP/1.1 keeps a connection open unless told to close it, HTTP/1.0 the other way round. The
    // version is known only after readStatusLine.
    return says("close") || (_isVersion10 && !says("keep-alive"));
}

bool ResponseReader::readResponseBody(Buffer& body, const Request::Headers& headers) {
    const auto coding = headers.find("transfer-encoding");
    // Chunked coding takes precedence, and a content-length beside it is ignored. With neither,
    // only the end of the connection marks the end of the body.
    if (coding != headers.end() && coding->second == "chunked") return readChunkedBody(body);
    const auto field = headers.find("content-length");
    if (field == headers.end()) return readBodyUntilClosed(body);
    const auto length = text::parseInteger<std::size_t>(field->second);
    return length ? readFixedBody(body, *length) : fail(Request::INVALID_RESPONSE_FORMAT);
}

bool ResponseReader::readChunkedBody(Buffer& body) {
    // Chunks of 5, 3 and 0 bytes add 8 bytes to the body; the empty one ends it, and what follows
    // is left unread.
    for (std::size_t size = 0; readChunkSize(size) && readFixedBody(body, size);) {
        if (size == 0) return true;
    }
    return false;
}

bool ResponseReader::readChunkSize(std::size_t& size) {
    _lineAllowance = kChunkLineAllowance;
    for (std::string line; readLine(line);) {
        // Parsing stops at the first character that is no hexadecimal digit, so "1A;x=y" gives 26.
        // The empty line after the previous chunk's data holds no number and is passed over.
        const auto error = std::from_chars(line.data(), line.data() + line.size(), size, 16).ec;
        if (error == std::errc()) return true;
        if (error == std::errc::result_out_of_range) return fail(Request::MEMORY_ERROR);
    }
    return false;
}

bool ResponseReader::readFixedBody(Buffer& body, std::size_t length) {
    if (!hasRoom(body, length)) return fail(Request::MEMORY_ERROR);
    while (length > 0) {
        if (!fill()) return false;
        const std::size_t count = std::min(length, _unread.size());
        if (!take(body, count)) return false;
        length -= count;
    }
    return true;
}

bool ResponseReader::readBodyUntilClosed(Buffer& body) {
    while (fill()) {
        if (!take(body, _unread.size())) return false;
    }
    // fill also returns false on a time-out or an abort, and those must not pass for a complete
    // body. After a normal close this returns true although _error holds SOCKET_READ_FAILURE.
    return _closedByPeer;
}

bool ResponseReader::readLine(std::string& line) {
    line.clear();
    while (!line.ends_with('\n')) {
        if (!fill()) return false;
        // In "ab\ncd" the line break is at 2, so 3 bytes are taken. Without one, find returns npos
        // and the minimum selects all unread bytes.
        const std::size_t count = std::min(_unread.find('\n'), _unread.size() - 1) + 1;
        if (count > _lineAllowance) return fail(Request::INVALID_RESPONSE_FORMAT);
        _lineAllowance -= count;
        line += _unread.substr(0, count);
        _unread.remove_prefix(count);
    }
    line = StringUtilities::trim(line);
    return true;
}

bool ResponseReader::fill() {
    // Asked even while bytes are left, so an abort also ends the parsing of a block already
    // received.
    if (_isAborted()) return fail(Request::INVALID_STATE);
    if (!_unread.empty()) return true;
    if (_socket.select(Socket::SELECT_READ, _timeout) != Socket::SELECT_STATUS_READY) {
        return fail(Request::SOCKET_READ_TIMEOUT);
    }
    const int count =
        _socket.receive(reinterpret_cast<unsigned char*>(_received.data()), _received.size());
    _closedByPeer = count == 0;
    if (count <= 0) return fail(Request::SOCKET_READ_FAILURE);
    // This view points into _received, so the next receive has to wait until it is used up.
    _unread = {_received.data(), static_cast<std::size_t>(count)};
    return true;
}

bool ResponseReader::take(Buffer& body, std::size_t length) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(_unread.data());
    // Room is checked here too, because a body that runs until the close announces no length
    // beforehand.
    if (!hasRoom(body, length) || body.write(bytes, length) != static_cast<int>(length)) {
        return fail(Request::MEMORY_ERROR);
    }
    _unread.remove_prefix(length);
    return true;
}

bool ResponseReader::fail(Request::ErrorEnum error) {
    _error = error;
    return false;
}

}  // namespace quarnel::protocols::http
