/*
 * Judges the outcome of an exchange and puts it into words. A response that arrived with status
 * SUCCEEDED can still be turned into ERROR_OCCURRED here, because of its code or its content type.
 * The message is composed from the status, the error, the error number and the headers, so these
 * have to be set first.
 */
#include "quarnel/protocols/http/Request.h"

#include <span>

#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::http {
namespace {

// Both tables are indexed by the enum's value, so a new value needs the same place here as in its
// enum.
constexpr const char* kStatusTexts[] = {"NOT_STARTED", "SUCCEEDED",   "ERROR_OCCURRED",
                                        "ABORTED",     "DOWNLOADING", "INVALID_OBJECT_RECEIVED"};

constexpr const char* kErrorTexts[] = {
    "NONE",
    "INVALID_STATE",
    "EMPTY_REQUEST",
    "MEMORY_ERROR",
    "TCP_SOCKET_CREATE_FAILURE",
    "SOCKET_CONNECT_FAILURE",
    "SOCKET_WRITE_TIMEOUT",
    "SOCKET_READ_TIMEOUT",
    "SOCKET_GET_OPTION_FAILURE",
    "SOCKET_ERROR_NUMBER: ",
    "SOCKET_WRITE_FAILURE",
    "SOCKET_READ_FAILURE",
    "INVALID_RESPONSE_FORMAT",
    "RESPONSE_ERROR_CODE: ",
    "SERVER_EXCEPTION",
};

constexpr int kMovedPermanently = 301;

/// An unknown value reads as the first.
std::string nameOf(int value, std::span<const char* const> names) {
    return names[value >= 0 && value < std::ssize(names) ? value : 0];
}

std::string textOf(Buffer& body) {
    std::string text;
    return body.read(text, body.getLength()) > 0 ? text : "(unknown)";
}

}  // namespace

Request::Request(ContentTypeEnum expectedContentType) : _expectedContentType(expectedContentType) {}

Request::~Request() = default;

void Request::reportFailure() {
    // A request that succeeded keeps its message as it is.
    if (getStatus() == SUCCEEDED) return;
    _message = "Request failed. Status: " + getStatusText();
    if (getError() != NONE) _message += ", Error: " + getErrorText();
}

bool Request::responseReceived(Buffer& body, const Headers& headers) {
    // Stored before anything else, since the content type and the text for a moved address are
    // both looked up in _headers.
    _headers = headers;
    if (getStatus() != SUCCEEDED) {
        Request::reportFailure();
        return false;
    }
    const ContentTypeEnum type = readContentType();
    // An error can accompany SUCCEEDED: after a code such as 500 the download goes on, because the
    // body may explain it.
    if (getError() != NONE) {
        _message += "Request failed. Error: " + getErrorText();
        if (_includeResponseText && type == TEXT && body.getLength() > 0) {
            _message += ", Text: " + textOf(body);
        }
    } else if (_expectedContentType == IMAGE && (type == APPLICATION || type == TEXT)) {
        // An image was expected but text or application data came, so the body is taken for the
        // server's account of what went wrong and becomes part of the message.
        _message += "Request failed. Exception: " + textOf(body);
        setError(SERVER_EXCEPTION);
    } else {
        return true;
    }
    setStatus(ERROR_OCCURRED);
    return false;
}

Request::ContentTypeEnum Request::readContentType() {
    const auto field = _headers.find("content-type");
    if (field == _headers.end()) return OTHER;
    // For example, "image/png" gives IMAGE and the subtype "png". Plain comparisons suffice
    // because ResponseReader stores the values in lower case.
    const auto [type, subtype, found] = text::cut(field->second, '/');
    if (!found) return OTHER;
    if (!subtype.empty()) _contentSubtype = subtype;
    if (type == "image") return IMAGE;
    if (type == "text") return TEXT;
    return type == "application" ? APPLICATION : OTHER;
}

void Request::fail(const std::string& message) {
    // Message and status are in place before finished is called, so whatever reacts to it finds
    // the final state.
    _message = message;
    setStatus(ERROR_OCCURRED);
    finished();
}

std::string Request::getStatusText() {
    return nameOf(getStatus(), kStatusTexts);
}

std::string Request::getErrorText() {
    const ErrorEnum error = getError();
    std::string text = nameOf(error, kErrorTexts);
    if (error == SOCKET_ERROR_NUMBER) text += std::to_string(getErrorNumber());
    if (error == RESPONSE_ERROR_CODE) text += getResponseCodeText();
    return text;
}

std::string Request::getResponseCodeText() {
    std::string text = std::to_string(getErrorNumber());
    if (getErrorNumber() != kMovedPermanently) return text;
    text += " Moved Permanently";
    for (const char* name : {"content-location", "location"}) {
        // If both fields are present, content-location wins.
        if (_headers.contains(name)) return text + ". Location: " + _headers.at(name);
    }
    return text;
}

}  // namespace quarnel::protocols::http
