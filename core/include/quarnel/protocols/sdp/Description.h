#pragma once

#include "quarnel/protocols/sdp/Section.h"

namespace quarnel::protocols::sdp {

/// The lines that may describe a whole session as well as one of its media.
class QUARNEL_API Description : public Section {
public:
    /// The address keeps any "/ttl" suffix; `rest` is whatever follows it.
    bool getConnectionData(std::string& networkType, std::string& addressType, std::string& address,
                           std::string& rest) const;
    bool setConnectionData(const std::string& networkType, const std::string& addressType,
                           const std::string& address, const std::string& rest);

    /// Appends to both lists.
    bool getBandwidths(std::list<std::string>& types, std::list<std::string>& values) const;
    bool addBandwidth(const std::string& type, const std::string& value) {
        return add("b", type + ':' + value);
    }

    bool getEncryptionKeys(std::string& keys) const { return get(keys, "k"); }
    bool setEncryptionKeys(const std::string& keys) { return set("k", keys); }

    /// Replaces the list, also when there is none.
    bool getAttributes(std::list<std::string>& attributes) const;
    bool addAttribute(const std::string& attribute) { return add("a", attribute); }
};

}  // namespace quarnel::protocols::sdp
