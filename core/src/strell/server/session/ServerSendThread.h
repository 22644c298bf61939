#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "quarnel/base/Socket.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/Event.h"

namespace quarnel::strell {

/// The one writer of a client's connection, which it owns. Replies and events are queued as whole
/// messages, from any thread and without waiting; after `close` they are dropped.
///
/// The queue is bounded twice: a client that does not read its replies is no longer read from, and
/// one that lets events pile up is disconnected.
class ServerSendThread : public Thread {
public:
    explicit ServerSendThread(std::unique_ptr<Socket> socket) : _socket(std::move(socket)) {}
    ~ServerSendThread() override;

    Socket& getSocket() { return *_socket; }

    /// Waits until the client may have one more command outstanding, and counts that. False once
    /// the connection is closed.
    bool admitCommand();
    /// For each admitted command, once.
    void queueReply(const Command& command);
    void queueEvent(const Event& event);

    /// Ends the connection, and wakes every thread that waits on it.
    void close();
    /// The same, after what is queued has been written or a short time has passed.
    void flushAndClose();
    bool isClosed() const;
    /// Closed, or left by the client while the session was not reading.
    bool isAbandoned() const { return isClosed() || _socket->hasPeerClosed(); }

private:
    struct Message {
        std::vector<unsigned char> bytes;
        bool isEvent;
    };

    void run() override;
    std::size_t& backlogOf(const Message& message);
    void enqueue(Message message);
    bool write(const std::vector<unsigned char>& bytes);

    const std::unique_ptr<Socket> _socket;
    mutable std::mutex _mutex;
    std::condition_variable _changed;
    std::deque<Message> _messages;  ///< The first stays while it is being written.
    std::size_t _replyBytes = 0;
    std::size_t _eventBytes = 0;
    unsigned int _outstandingCommands = 0;
    bool _closed = false;
};

}  // namespace quarnel::strell
