/*
 * Keeps the commands that await a reply, and takes each one out of the table before its control is
 * called. A reply, a cancellation and a failure can therefore not claim the same command twice.
 * The reply mutex is held during the call, but the pending one is not.
 */
#include "core/src/strell/client/conduit/ControlCommands.h"

#include <utility>

#include "quarnel/strell/client/Control.h"

namespace quarnel::strell {

bool ControlCommands::send(Command& command, Control& control, const Request::Router& route) {
    // Routing gives the number; the lock holds back a reply that comes before it is noted.
    const std::lock_guard lock(_pendingMutex);
    if (!route(command, std::bind_front(&ControlCommands::replyReceived, shared_from_this()))) {
        return false;
    }
    _pending[command.getNumber()] = {&command, &control};
    return true;
}

bool ControlCommands::cancel(unsigned int number, const std::function<bool()>& withdraw) {
    const std::lock_guard lock(_pendingMutex);
    // If withdrawing fails, the entry stays and the reply still finds its control.
    return _pending.contains(number) && withdraw() && _pending.erase(number) > 0;
}

// The reply mutex is recursive, so a control can be forgotten from within its own reply.
void ControlCommands::forget(const Control& control) {
    const std::lock_guard replyLock(_replyMutex);
    const std::lock_guard lock(_pendingMutex);
    std::erase_if(_pending, [&](const auto& entry) { return entry.second.control == &control; });
}

void ControlCommands::failAll() {
    const std::lock_guard replyLock(_replyMutex);
    std::unique_lock lock(_pendingMutex);
    // Emptied in one step, so that a real reply that comes later finds nothing.
    const auto abandoned = std::exchange(_pending, {});
    lock.unlock();
    for (const auto& [number, pending] : abandoned) {
        pending.command->getReply()->setReturnStatus(Reply::FAILED);
        pending.control->processReply(*pending.command);
    }
}

void ControlCommands::replyReceived(Exchange& exchange) {
    const std::lock_guard replyLock(_replyMutex);
    std::unique_lock lock(_pendingMutex);
    const auto entry = _pending.extract(exchange.getCommand().getNumber());
    // Freed before the call, which may send or cancel through this table.
    lock.unlock();
    if (!entry) return;
    const auto [command, control] = entry.mapped();
    exchange.copyReplyTo(*command->getReply());
    control->processReply(*command);
}

}  // namespace quarnel::strell
