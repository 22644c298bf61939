/*
 * Attaches the media handler and then the controls to a conduit, and detaches them in the same
 * order. Either all are attached or, after a refusal, none by this call.
 */
#include "quarnel/strell/client/ClientConfiguration.h"

#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/client/ClientMediaHandler.h"
#include "quarnel/strell/client/Control.h"

namespace quarnel::strell {

bool ClientConfiguration::attach(ClientConduit* conduit) {
    const OperationLog log{"ClientConfiguration", "attach"};
    if (_handler && !_handler->attach(conduit)) return log.fail("Could not attach MediaHandler.");

    for (std::size_t index = 0; index < _controls.size(); ++index) {
        if (!_controls[index] || _controls[index]->attach(conduit)) continue;

        // Only these are undone: the control that refused still serves another conduit.
        const std::vector attached(_controls.begin(), _controls.begin() + index);
        // If the third of five controls refuses, this temporary configuration holds the handler
        // and the first two, and its detach() releases just those. Empty entries are skipped but
        // still count in the logged position.
        ClientConfiguration(_serviceID, _handler, attached, {}).detach();
        return log.fail("Could not attach Control (" + std::to_string(index + 1) + " of " +
                        std::to_string(_controls.size()) + ").");
    }
    return true;
}

void ClientConfiguration::detach() {
    if (_handler) _handler->detach();
    for (Control* control : _controls) {
        if (control) control->detach();
    }
}

}  // namespace quarnel::strell
