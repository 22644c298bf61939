#pragma once

#include <array>
#include <deque>
#include <mutex>
#include <optional>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::strell {

/// Lets the two ends of a UDP stream agree on a position, although datagrams carry none. Each end
/// notes a signature of every datagram; the sender then looks for the receiver's newest ones among
/// its own. Safe to share between threads.
class QUARNEL_API UDPSynchronizer {
public:
    void reset();
    /// Notes a datagram. The newest 2001 are remembered.
    void update(const unsigned char* data, unsigned int length, unsigned long long offset);

    /// Appends the five newest signatures to `data`; false while there are fewer.
    bool getSynchronizationData(Buffer& data) const;
    /// The offset of the newest datagram that both ends know. It is looked for among the newest
    /// five in a row in which three of the other end's signatures occur in order.
    bool getOffset(Buffer& data, unsigned long long& offset) const;

private:
    using Signatures = std::array<unsigned int, 5>;

    struct Entry {
        unsigned int signature;
        unsigned long long offset;
    };

    /// The last of `ours` that matches, if enough do.
    static std::optional<std::size_t> compareData(const Signatures& theirs, const Signatures& ours);
    Signatures signaturesBefore(std::size_t end) const;

    mutable std::mutex _mutex;
    std::deque<Entry> _history;
};

}  // namespace quarnel::strell
