#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/Command.h"

namespace quarnel::strell {

class ClientConduit;

/// The base of the objects that send a service's own commands about the media of one conduit.
///
/// A control that is part of a configuration must outlive its conduit's attachment. One that sends
/// without waiting is detached before it is destroyed, or a reply could meet half an object.
class QUARNEL_API Control {
public:
    Control() = default;
    /// An attachment is not copied: a copy starts detached, and one assigned to keeps its own.
    Control(const Control&) {}
    Control& operator=(const Control&) { return *this; }
    /// Withdraws its commands and wakes those who wait for them, with their replies still pending.
    virtual ~Control();

    bool isAttached() const { return _conduit != nullptr; }
    /// After true the command is never answered. False for one that a thread waits for, and for one
    /// that is not outstanding at the server.
    bool cancelCommand(unsigned int number);

protected:
    /// Null while detached.
    ClientConduit* getConduit() const { return _conduit; }

    /// True when the command was sent; its reply tells the outcome. The command and its reply are
    /// borrowed until it is answered or cancelled. The end of the connection and detaching answer
    /// it as failed; its work may take any time. Only an application's thread may `wait`.
    bool sendCommand(Command& command, bool wait);
    /// Gets each command that was sent without waiting, on the thread that completed it. That
    /// may be the one that reads the replies, so nothing here may wait for the server.
    virtual void replyReceived(Command& command) = 0;

private:
    friend class Client;
    friend class ClientConfiguration;
    friend class ControlCommands;

    struct Waiter {
        const Command* command;
        bool released = false;
    };

    bool attach(ClientConduit* conduit);
    void detach();
    void processReply(Command& command);

    std::atomic<ClientConduit*> _conduit = nullptr;
    std::mutex _mutex;
    std::condition_variable _waitersChanged;
    std::list<Waiter> _waiters;
};

}  // namespace quarnel::strell
