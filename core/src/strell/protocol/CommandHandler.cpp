#include "core/src/strell/protocol/CommandIntake.h"

namespace quarnel::strell {

namespace {

constexpr std::size_t kMaximumThreads = 1024;
constexpr unsigned int kDefaultStackSize = 65536;

void execute(CommandHandler& handler, Command& command) {
    handler.receiveCommand(command);
    Reply* reply = command.getReply();
    if (reply && reply->getReturnStatus() == Reply::PENDING) reply->setReturnStatus(Reply::FAILED);
}

}  // namespace

/// Runs one command that must not hold up the thread that routed it.
class CommandHandlerThread : public Thread {
public:
    CommandHandlerThread(CommandHandler& handler, Command& command, std::function<void()> answered)
        : _handler(handler), _command(command), _answered(std::move(answered)) {}
    ~CommandHandlerThread() override { waitUntilInactive(); }

private:
    void run() override {
        execute(_handler, _command);
        _answered();
        _answered = nullptr;  // An ended thread is collected late, and must hold nothing.
    }

    CommandHandler& _handler;
    Command& _command;
    std::function<void()> _answered;
};

CommandHandler::CommandHandler() = default;

CommandHandler::~CommandHandler() {
    CommandIntake::drain(*this);
}

void CommandHandler::receiveCommand(Command& command) {
    if (Reply* reply = command.getReply()) reply->setReturnStatus(Reply::FAILED);
}

bool CommandHandler::block(unsigned int) {
    return true;
}

unsigned int CommandHandler::getThreadStackSize(unsigned int) {
    return kDefaultStackSize;
}

void CommandIntake::submit(CommandHandler& handler, Command& command,
                           std::function<void()> answered) {
    const std::lock_guard intake(handler._receiveMutex);
    if (handler.block(command.getID())) {
        execute(handler, command);
        answered();
        return;
    }

    const unsigned int stackSize = handler.getThreadStackSize(command.getID());
    const std::lock_guard lock(handler._threadsMutex);
    handler._threads.remove_if([](const auto& thread) { return !thread->isActive(); });
    auto thread = std::make_unique<CommandHandlerThread>(handler, command, answered);
    if (handler._threads.size() < kMaximumThreads && thread->start(0, stackSize)) {
        handler._threads.push_back(std::move(thread));
        return;
    }
    if (Reply* reply = command.getReply()) {
        reply->setReturnStatus(Reply::FAILED);
        reply->setReturnStatusString("Allocation of CommandHandlerThread failed.");
    }
    answered();
}

void CommandIntake::submit(CommandHandler& handler, Command& command,
                           ThreadMessageQueue<Command>& replyQueue) {
    submit(handler, command, [&command, &replyQueue] { replyQueue.push(&command); });
}

void CommandIntake::drain(CommandHandler& handler) {
    std::list<std::unique_ptr<CommandHandlerThread>> threads;  // Awaited after the lock has gone.
    const std::lock_guard lock(handler._threadsMutex);
    threads.swap(handler._threads);
}

}  // namespace quarnel::strell
