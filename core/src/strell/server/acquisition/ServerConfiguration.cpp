#include "quarnel/strell/server/ServerConfiguration.h"

#include "core/src/strell/protocol/Outcome.h"
#include "quarnel/strell/server/ServerMediaHandler.h"

namespace quarnel::strell {

bool ServerConfiguration::attach(ServerConduit* conduit) {
    return !_handler || _handler->attach(conduit) ||
           ClassLog{"ServerConfiguration"}.fail("attach", "Could not attach MediaHandler.");
}

void ServerConfiguration::detach() {
    if (_handler) _handler->detach();
}

}  // namespace quarnel::strell
