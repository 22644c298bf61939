#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "core/src/strell/client/Request.h"

namespace quarnel::strell {

class Control;

/// The unanswered commands of a conduit's controls. Replies reach a control through this table
/// alone, and it lives as long as any is on its way, so a late one finds nothing and is dropped.
class ControlCommands : public std::enable_shared_from_this<ControlCommands> {
public:
    /// `command` is borrowed until it has been answered or forgotten.
    bool send(Command& command, Control& control, const Request::Router& route);
    /// Forgets the command if it is pending and `withdraw` then succeeds.
    bool cancel(unsigned int number, const std::function<bool()>& withdraw);

    // These two also wait for a reply that is being delivered.

    void forget(const Control& control);
    void failAll();

private:
    struct Pending {
        Command* command;
        Control* control;
    };

    void replyReceived(Exchange& exchange);

    std::recursive_mutex _replyMutex;  ///< Held while a control is called; taken first.
    std::mutex _pendingMutex;
    std::map<unsigned int, Pending> _pending;
};

}  // namespace quarnel::strell
