/*
 * Converts between RTSP text and the structures the server works with. Lines go to
 * `Request::addLine` until it returns true; after that, `first` and `last` look up headers, and
 * `Reply::format` writes the answer, taking the request again for its number. `parseURL` splits a
 * URL into paths relative to the base directory, and `unescapePath` decodes such a path. Both
 * refuse a path that climbs with "..".
 */
#include "core/src/protocols/rtsp/Messages.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <iomanip>
#include <sstream>

#include "core/src/protocols/text/Text.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::protocols::rtsp {
namespace {

const char* reasonOf(Reply::Status status) {
    switch (status) {
        case Reply::kOK: return "OK";
        case Reply::kNotFound: return "Not Found";
        case Reply::kMethodNotAllowed: return "Method Not Allowed";
        case Reply::kUnsupportedMediaType: return "Unsupported Media Type";
        case Reply::kSessionNotFound: return "Session Not Found";
        case Reply::kNotValidInThisState: return "Method Not Valid In This State";
        case Reply::kInvalidRange: return "Invalid Range";
        case Reply::kAggregateNotAllowed: return "Aggregate Operation Not Allowed";
        case Reply::kOnlyAggregateAllowed: return "Only Aggregate Operation Allowed";
        case Reply::kUnsupportedTransport: return "Unsupported Transport";
        case Reply::kOptionNotSupported: return "Option Not Supported";
        case Reply::kInternalError: break;
    }
    return "Internal Server Error";
}

// Forward iterators find the first header of that name, reverse ones the last. Names are stored in
// lowercase, so `name` must be too.
template <class Iterator>
std::optional<std::string> findValue(Iterator begin, Iterator end, std::string_view name) {
    const auto header = std::ranges::find(begin, end, name, &Header::name);
    return header == end ? std::nullopt : std::optional(header->value);
}

// Needs a leading slash in `path`. The slash added at the end catches "/a/..", while "/a..b"
// passes.
bool mayLeaveBase(std::string path) {
    std::ranges::replace(path, '\\', '/');
    // The system would see only what comes before a zero byte.
    return text::contains(path + '/', "/../") || path.find('\0') != std::string::npos;
}

}  // namespace

bool Request::addLine(std::string_view line) {
    if (!hasRequestLine) {
        const text::Halves start = text::cut(line, ' ');
        // Players send the spaces of a file's name as they are.
        const std::size_t end = start.after.rfind(' ');
        // Until a line qualifies, each one replaces the one before, so blank lines ahead of a
        // request are passed over.
        hasRequestLine = end != std::string_view::npos && text::contains(line, "RTSP");
        method = text::trim(start.before);
        url = text::trim(start.after.substr(0, end));
        return false;
    }
    if (const auto [name, value, found] = text::cut(line, ':'); found) {
        headers.push_back({StringUtilities::toLowercase(std::string(text::trim(name))),
                           std::string(text::trim(value))});
    }
    return line.empty();
}

std::optional<std::string> Request::first(std::string_view name) const {
    return findValue(headers.begin(), headers.end(), name);
}

std::optional<std::string> Request::last(std::string_view name) const {
    return findValue(headers.rbegin(), headers.rend(), name);
}

std::string Reply::format(const Request& request) const {
    const std::time_t now = std::time(nullptr);
    std::tm utc;
    // `gmtime` would share its result between the connection threads.
    gmtime_r(&now, &utc);

    std::ostringstream out;
    // Keeps day and month names in English, whatever the global locale.
    out.imbue(std::locale::classic());
    out << "RTSP/1.0 " << status << ' ' << reasonOf(status) << "\r\n";
    if (const auto number = request.first("cseq")) out << "CSeq: " << *number << "\r\n";
    out << std::put_time(&utc, "Date: %a, %d %b %Y %H:%M:%S GMT") << "\r\n";
    for (const auto& [name, value] : headers) {
        if (!value.empty()) out << name << ": " << value << "\r\n";
    }
    out << "\r\n" << body;
    return out.str();
}

std::optional<Target> parseURL(std::string_view url) {
    constexpr std::string_view kScheme = "rtsp://";
    // Starts past the scheme, to find the slash that ends the host.
    const std::size_t start = url.find('/', kScheme.size());
    const bool hasScheme = text::contains(url, kScheme) || text::contains(url, "RTSP://");
    if (!hasScheme || start == std::string_view::npos) return std::nullopt;

    std::string path(text::trim(url.substr(start)));
    // Content-Base ends in a slash, which players may send back.
    if (path.ends_with('/')) path.pop_back();
    if (path.empty() || mayLeaveBase(path)) return std::nullopt;

    path.erase(0, 1);
    const std::size_t slash = path.rfind('/');
    if (slash == std::string::npos) return Target{path, path, {}};
    // "shows/clip.ts/video" gives the file "shows/clip.ts" and stream "video", though it may also
    // be a file in folders.
    return Target{path, path.substr(0, slash), path.substr(slash + 1)};
}

std::optional<std::string> unescapePath(std::string_view path) {
    std::string plain;
    for (; !path.empty(); path.remove_prefix(1)) {
        const char* const digits = path.data() + 1;
        unsigned char byte = 0;
        // "%20" becomes a space; "%4G" stops after one digit and stays as it is.
        if (path[0] == '%' && path.size() > 2 &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            plain += static_cast<char>(byte);
            path.remove_prefix(2);
        } else {
            plain += path[0];
        }
    }
    // Checked again, as "%2e%2e" turns into ".." only here.
    return mayLeaveBase('/' + plain) ? std::nullopt : std::optional(plain);
}

}  // namespace quarnel::protocols::rtsp
