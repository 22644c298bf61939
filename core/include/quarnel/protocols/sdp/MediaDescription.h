#pragma once

#include "quarnel/protocols/sdp/Description.h"

namespace quarnel::protocols::sdp {

/// An "m=" line with the lines that belong to it (RFC 4566 section 5.14).
class QUARNEL_API MediaDescription : public Description {
public:
    /// Comes first: it discards the lines of a description that has no "m=" line yet.
    bool setDescription(const std::string& type, const std::string& port,
                        const std::string& protocol, const std::vector<std::string>& formats);
    bool getType(std::string& type) const { return getField(type, 0); }
    bool getPort(std::string& port) const { return getField(port, 1); }
    bool getProtocol(std::string& protocol) const { return getField(protocol, 2); }
    /// Replaces the vector, also when there is no format.
    bool getFormat(std::vector<std::string>& formats) const;

    bool getTitle(std::string& title) const { return get(title, "i"); }
    bool setTitle(const std::string& title) { return set("i", title); }

    void clear() { _lines.clear(); }
    /// False, leaving the description empty, unless the lines are those of one media description.
    bool read(const std::list<std::string>& lines);
    /// Appends; false without an "m=" line.
    bool write(std::string& text) const;

private:
    bool getField(std::string& field, std::size_t index) const;
};

}  // namespace quarnel::protocols::sdp
