#pragma once

#include <chrono>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "core/src/strell/client/connection/Exchange.h"
#include "quarnel/base/Socket.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/ThreadMessageQueue.h"

namespace quarnel::strell {

/// Writes commands to the server, and keeps those that are outstanding. Whoever takes a command out
/// of that table completes it, under no lock, so each is completed once.
class ClientSendThread : public Thread {
public:
    using Clock = std::chrono::steady_clock;

    explicit ClientSendThread(Socket& socket) : _socket(socket) {}

    /// False once the connection is closed.
    bool addOutstandingCommand(const std::shared_ptr<Exchange>& exchange,
                               Clock::time_point deadline);
    /// Null when the command is not outstanding.
    std::shared_ptr<Exchange> removeOutstandingCommand(unsigned int number);
    void timeOutCommands();
    /// Fails all outstanding commands, and refuses new ones.
    void failOutstandingCommands();

    /// Lets the thread end after writing `notice`, and waits a moment for that.
    void finish(const std::shared_ptr<Exchange>& notice);

private:
    struct Outstanding {
        std::shared_ptr<Exchange> exchange;
        Clock::time_point deadline;
    };

    void run() override;

    Socket& _socket;
    ThreadMessageQueue<Exchange> _queue;
    std::promise<void> _finished;

    std::mutex _mutex;
    std::map<unsigned int, Outstanding> _outstanding;
    bool _isClosed = false;
};

}  // namespace quarnel::strell
