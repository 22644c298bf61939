#pragma once

#include <optional>
#include <string>
#include <vector>

// The requests that the server reads and the replies that it writes.
namespace quarnel::protocols::rtsp {

struct Header {
    std::string name;
    std::string value;
};

struct Request {
    /// Takes the next line of the connection; true when that completes the request. Lines before
    /// the request line are passed over.
    bool addLine(std::string_view line);

    /// The value of a header, by its name in lower case.
    std::optional<std::string> first(std::string_view name) const;
    std::optional<std::string> last(std::string_view name) const;

    bool hasRequestLine = false;
    std::string method;
    std::string url;
    std::vector<Header> headers;
};

struct Reply {
    enum Status {
        kOK = 200,
        kNotFound = 404,
        kMethodNotAllowed = 405,
        kUnsupportedMediaType = 415,
        kSessionNotFound = 454,
        kNotValidInThisState = 455,
        kInvalidRange = 457,
        kAggregateNotAllowed = 459,
        kOnlyAggregateAllowed = 460,
        kUnsupportedTransport = 461,
        kInternalError = 500,
        kOptionNotSupported = 551,
    };

    /// Headers without a value are left out.
    std::string format(const Request& request) const;

    Status status;
    std::vector<Header> headers;
    std::string body;
};

/// The path of a URL, which names either a file, or a file and one of its streams.
struct Target {
    std::string fullPath;
    std::string mediaPath;   ///< All but the last component, or the only one.
    std::string streamName;  ///< The last component, if there are several.
};

/// Nothing for a URL without a path, or with one that could leave the base directory.
std::optional<Target> parseURL(std::string_view url);

/// A path of which players have escaped spaces or letters as "%20" (RFC 3986 clause 2.1). Nothing
/// for one that could leave the base directory.
std::optional<std::string> unescapePath(std::string_view path);

}  // namespace quarnel::protocols::rtsp
