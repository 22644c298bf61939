#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "quarnel/strell/protocol/ArchiveID.h"

namespace quarnel::strell {

// The small tables of a server. Each has its own lock, and calls nothing while it holds that.

/// Gives back, when it goes, what its holder was granted.
using Claim = std::shared_ptr<void>;

/// Which conduit records which archive.
class Recordings {
public:
    /// Null when the archive is being recorded already.
    Claim claim(unsigned int conduitNumber, const ArchiveID& archive);
    std::optional<unsigned int> conduitOf(const ArchiveID& archive) const;
    std::optional<ArchiveID> archiveOf(unsigned int conduitNumber) const;

private:
    mutable std::mutex _mutex;
    std::map<ArchiveID, unsigned int> _conduits;
};

/// The archives that deliveries hold.
class OpenArchives {
public:
    Claim claim(const ArchiveID& archive);
    bool contains(const ArchiveID& archive) const;

private:
    mutable std::mutex _mutex;
    std::multiset<ArchiveID> _archives;
};

/// The unicast UDP ports on which conduits receive. A second socket would take their datagrams.
class FeedPorts {
public:
    Claim claim(unsigned int port, unsigned int conduitNumber);
    /// Whether a conduit other than `except` has the port.
    bool isHeld(unsigned int port, std::optional<unsigned int> except) const;

private:
    mutable std::mutex _mutex;
    std::multimap<unsigned int, unsigned int> _conduits;
};

/// A number of bytes, shared out.
class Allowance {
public:
    explicit Allowance(std::size_t bytes) : _left(bytes) {}

    /// Null when fewer are left.
    Claim claim(std::size_t bytes);

private:
    std::mutex _mutex;
    std::size_t _left;
};

class DeliveryPorts {
public:
    using Range = std::pair<unsigned short, unsigned short>;

    void setRange(Range range);
    Range getRange() const;
    /// Takes the lowest free port, or 0 where the system chooses. Null when all are in use.
    Claim claim(unsigned short& port);

private:
    mutable std::mutex _mutex;
    Range _range{0, 0};
    std::set<unsigned short> _inUse;
};

class Properties {
public:
    bool add(const std::string& key, const std::string& value);
    bool set(const std::string& key, const std::string& value);
    bool get(const std::string& key, std::string& value) const;
    bool remove(const std::string& key);
    std::list<std::string> keys() const;
    void clear();

private:
    struct Property {
        std::string key;
        std::string value;
    };

    mutable std::mutex _mutex;
    std::list<Property> _all;
};

}  // namespace quarnel::strell
