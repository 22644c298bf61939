#pragma once

#include <functional>

#include "quarnel/strell/protocol/CommandHandler.h"
#include "quarnel/strell/protocol/ThreadMessageQueue.h"

namespace quarnel::strell {

/// How the routing code hands commands to a `CommandHandler`.
struct CommandIntake {
    /// Calls `answered` once the reply has its final status, now or later on another thread. The
    /// command must live until then; `answered` may be what keeps it alive.
    static void submit(CommandHandler& handler, Command& command, std::function<void()> answered);
    /// Pushes the answered command, borrowed, on `replyQueue`.
    static void submit(CommandHandler& handler, Command& command,
                       ThreadMessageQueue<Command>& replyQueue);
    /// Waits for the handler's command threads. Due before a handler is destroyed, because its own
    /// destructor waits only when the subclass is already gone.
    static void drain(CommandHandler& handler);
};

}  // namespace quarnel::strell
