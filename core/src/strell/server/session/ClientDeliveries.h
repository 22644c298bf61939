#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>

#include "core/src/strell/server/delivery/MediaDeliveryThread.h"
#include "core/src/strell/server/session/ServerRequest.h"

namespace quarnel::strell {

/// The delivery threads of one client, by the numbers of its conduits. For the session's own
/// thread, except for `getArchives`.
class ClientDeliveries {
public:
    ClientDeliveries(ServerCore& core, std::shared_ptr<ServerSendThread> sender,
                     const Endpoints& endpoints)
        : _core(core), _sender(std::move(sender)), _endpoints(endpoints) {}

    /// Hands a command to the delivery of its origin conduit, or to that one's processor. The first
    /// `ACQUIRE_ARCHIVE` of a conduit creates the delivery.
    void route(const std::shared_ptr<ServerRequest>& request);
    MediaDeliveryThread* find(unsigned int conduitNumber) const;
    bool release(unsigned int conduitNumber);
    void releaseAll();

    std::list<ArchiveInformation> getArchives() const;

private:
    /// Each delivery holds a few times its payload length in memory.
    static constexpr std::size_t MAXIMUM_PAYLOAD_TOTAL = 48 << 20;

    struct Delivery {
        std::atomic<unsigned int> unfinishedCommands = 0;
        std::unique_ptr<MediaDeliveryThread> thread;
    };

    void create(const std::string& serviceID, unsigned int conduitNumber);
    /// Ends the deliveries whose archive was refused, which a client has no cause to release.
    void releaseUnused();

    ServerCore& _core;
    const std::shared_ptr<ServerSendThread> _sender;
    const Endpoints& _endpoints;
    mutable std::mutex _mutex;  ///< Never held while a thread is awaited.
    Allowance _payloadAllowance{MAXIMUM_PAYLOAD_TOTAL};
    std::map<unsigned int, Delivery> _deliveries;
};

}  // namespace quarnel::strell
