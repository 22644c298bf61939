/*
 * Carries a control's commands to its conduit and hands back the replies, either by waking the
 * caller that waits or through replyReceived(). One mutex guards the list of waiters and keeps the
 * conduit in place while a command is routed or cancelled. It must be free when the conduit's
 * table is told to forget this control, because a reply in delivery holds the table's lock and
 * then takes this one.
 */
#include "quarnel/strell/client/Control.h"

#include <algorithm>

#include "core/src/strell/client/conduit/ControlCommands.h"
#include "quarnel/strell/client/Client.h"
#include "quarnel/strell/client/ClientConduit.h"

namespace quarnel::strell {

Control::~Control() {
    ClientConduit* conduit = _conduit;
    // First, because a waiter that leaves takes its command with it.
    if (conduit) conduit->_controlCommands->forget(*this);
    {
        std::unique_lock lock(_mutex);
        for (Waiter& waiter : _waiters) waiter.released = true;
        _waitersChanged.notify_all();
        _waitersChanged.wait(lock, [this] { return _waiters.empty(); });
    }
    if (conduit && conduit->isManaged()) conduit->getClient()->detach(conduit);
}

bool Control::attach(ClientConduit* conduit) {
    ClientConduit* none = nullptr;
    return _conduit.compare_exchange_strong(none, conduit);
}

// Under the lock, so that the conduit stays for as long as a sender or a canceller uses it.
void Control::detach() {
    const std::lock_guard lock(_mutex);
    _conduit = nullptr;
}

bool Control::sendCommand(Command& command, bool wait) {
    std::unique_lock lock(_mutex);
    if (!command.getReply() || !isAttached() || !getConduit()->routeCommand(command, *this)) {
        return false;
    }
    if (!wait) return true;

    // The mutex has been held since before routing, so a quick reply cannot look for this entry
    // until it is there.
    const auto waiter = _waiters.insert(_waiters.end(), {&command});
    _waitersChanged.wait(lock, [&] { return waiter->released; });
    _waiters.erase(waiter);
    _waitersChanged.notify_all();
    // True means that the wait is over, not that the command succeeded: failAll() ends it too,
    // with the reply marked FAILED.
    return true;
}

bool Control::cancelCommand(unsigned int number) {
    const std::lock_guard lock(_mutex);
    // A withdrawn command gets no reply, so its waiter would sleep on.
    const bool isAwaited = std::ranges::any_of(
        _waiters, [&](const Waiter& waiter) { return waiter.command->getNumber() == number; });
    return isAttached() && !isAwaited && getConduit()->cancelCommand(number);
}

void Control::processReply(Command& command) {
    {
        const std::lock_guard lock(_mutex);
        const auto waiter = std::ranges::find(_waiters, &command, &Waiter::command);
        if (waiter != _waiters.end()) {
            waiter->released = true;
            _waitersChanged.notify_all();
            return;
        }
    }
    // Called without the mutex, so that the receiver can send another command.
    replyReceived(command);
}

}  // namespace quarnel::strell
