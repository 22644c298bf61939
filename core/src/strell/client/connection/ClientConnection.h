#pragma once

#include <chrono>
#include <mutex>
#include <string>

#include "core/src/strell/client/connection/ClientReceiveThread.h"
#include "core/src/strell/client/connection/ClientSendThread.h"

namespace quarnel::strell {

/// One TCP connection of a client, with its two threads. Any thread may hold on to it and route
/// commands; once it is closed, they are refused.
class ClientConnection {
public:
    using Clock = ClientSendThread::Clock;

    explicit ClientConnection(Client& client,
                              Clock::duration commandTimeout = std::chrono::seconds(45))
        : _client(client), _commandTimeout(commandTimeout) {}

    /// The reason for a failure, or nothing. After a success `close` is due.
    std::string open(const std::string& host, unsigned short port, unsigned int timeout);
    /// Takes leave of the server, and fails what is outstanding. Not for the connection's threads.
    void close();

    /// In dotted decimal.
    const std::string& getLocalAddress() const { return _localAddress; }
    const std::string& getPeerAddress() const { return _peerAddress; }
    Clock::time_point getOpeningTime() const { return _openedAt; }

    bool route(Command& command, const std::string& serviceID, Exchange::Completion completed);
    bool cancel(unsigned int number) { return _sender.removeOutstandingCommand(number) != nullptr; }

private:
    std::string connect(const std::string& host, unsigned short port, unsigned int timeout);

    Client& _client;
    const Clock::duration _commandTimeout;
    Socket _socket;
    std::string _localAddress;
    std::string _peerAddress;
    Clock::time_point _openedAt;
    std::mutex _routeMutex;  ///< Keeps commands in the order of their numbers.
    ClientSendThread _sender{_socket};
    ClientReceiveThread _receiver{_socket, _client, _sender};
};

}  // namespace quarnel::strell
