#pragma once

#include <atomic>
#include <mutex>

#include "quarnel/Export.h"

namespace quarnel::strell {

class Server;

/// The base of a further front end to a server's objects. The application attaches and drives it;
/// the server only numbers it, and detaches it on stopping.
class QUARNEL_API ServerAPI {
public:
    ServerAPI() = default;
    ServerAPI(const ServerAPI&) = delete;
    ServerAPI& operator=(const ServerAPI&) = delete;
    /// Detaches.
    virtual ~ServerAPI();

    virtual bool initialize() { return true; }
    virtual bool start() { return true; }
    virtual bool stop() { return true; }

protected:
    /// Null and 0 while detached.
    Server* getServer() const { return _server; }
    unsigned int getNumber() const { return _number; }

private:
    friend class ServerCore;

    bool attach(Server* server, unsigned int number);
    void detach();

    std::mutex _mutex;
    std::atomic<Server*> _server = nullptr;
    std::atomic<unsigned int> _number = 0;
};

}  // namespace quarnel::strell
