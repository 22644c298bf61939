#pragma once

#include <list>
#include <memory>
#include <mutex>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/Command.h"

namespace quarnel::strell {

class CommandHandlerThread;

/// The base of everything that answers external commands. Each command is answered exactly once:
/// one that `receiveCommand` leaves pending fails.
class QUARNEL_API CommandHandler {
public:
    CommandHandler();
    CommandHandler(const CommandHandler&) = delete;
    CommandHandler& operator=(const CommandHandler&) = delete;
    /// Waits for the commands that run on threads of their own, so it is not for those to call.
    virtual ~CommandHandler();

    /// Executes the command and fills its reply. The base fails every command.
    virtual void receiveCommand(Command& command);
    /// True, as in the base, to run such commands one at a time on the thread that routes them.
    /// Otherwise each gets a thread of its own, and the subclass guards its state.
    virtual bool block(unsigned int commandID);
    /// In bytes, for a command that gets its own thread.
    virtual unsigned int getThreadStackSize(unsigned int commandID);

private:
    friend struct CommandIntake;

    std::mutex _receiveMutex;
    std::mutex _threadsMutex;
    std::list<std::unique_ptr<CommandHandlerThread>> _threads;
};

}  // namespace quarnel::strell
