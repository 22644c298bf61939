#include "quarnel/strell/server/ServerAPI.h"

#include "core/src/strell/protocol/Outcome.h"
#include "quarnel/strell/server/Server.h"

namespace quarnel::strell {

ServerAPI::~ServerAPI() {
    if (Server* server = _server) server->detach(this);
}

bool ServerAPI::attach(Server* server, unsigned int number) {
    const std::lock_guard lock(_mutex);
    if (_server) return ClassLog{"ServerAPI"}.fail("attach", "The ServerAPI already attached.");
    _number = number;
    _server = server;
    return true;
}

void ServerAPI::detach() {
    _number = 0;
    _server = nullptr;
}

}  // namespace quarnel::strell
