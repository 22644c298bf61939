/*
 * Ties a service ID to a media handler, and lets a conduit, as a friend, attach itself and detach
 * again.
 */
#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel::strell {

class ServerConduit;
class ServerMediaHandler;

/// What one `ServerConduit` works with.
class QUARNEL_API ServerConfiguration {
public:
    /// `handler` is borrowed. Without one, the conduit acquires nothing.
    ServerConfiguration(const std::string& serviceID, ServerMediaHandler* handler)
        : _serviceID(serviceID), _handler(handler) {}
    // A copy shares the handler, which has room for only one conduit at a time.
    ServerConfiguration(const ServerConfiguration&) = default;
    ServerConfiguration& operator=(const ServerConfiguration&) = default;
    virtual ~ServerConfiguration() = default;

    std::string getServiceID() const { return _serviceID; }
    ServerMediaHandler* getMediaHandler() const { return _handler; }

private:
    friend class ServerConduit;

    // The handler's own attach is private but befriends this class, so it can be reached from here
    // and not from the conduit.
    bool attach(ServerConduit* conduit);
    void detach();

    std::string _serviceID;
    ServerMediaHandler* _handler;
};

}  // namespace quarnel::strell
