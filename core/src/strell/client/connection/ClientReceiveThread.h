#pragma once

#include <atomic>
#include <cstddef>
#include <optional>

#include "core/src/strell/client/connection/ClientSendThread.h"
#include "quarnel/base/Deserializer.h"

namespace quarnel::strell {

class Client;

/// Reads the server's replies and events, keeps the connection alive, and reports its loss.
///
/// It is its own deserializer so that time-outs run on while the server stalls in mid-message.
class ClientReceiveThread : public Thread, private Deserializer {
public:
    ClientReceiveThread(Socket& socket, Client& client, ClientSendThread& sender)
        : _socket(socket), _client(client), _sender(sender) {}

    /// From now on the end of the connection is no loss to report.
    void expectEnd() { _isEndExpected = true; }

private:
    using Clock = ClientSendThread::Clock;

    void run() override;
    int read(unsigned char* data, unsigned int length) override;

    bool receiveMessage();
    bool receiveReply();
    bool receiveEvent();
    bool awaitBytes();
    bool keepAlive();
    void sendConnectionLostEvent();

    Socket& _socket;
    Client& _client;
    ClientSendThread& _sender;
    std::atomic<bool> _isEndExpected = false;

    std::size_t _allowance = 0;  ///< The bytes that the present message may still have.
    Clock::time_point _lastSweep;
    std::optional<Clock::time_point> _lastKeepAlive;
    std::atomic<bool> _isKeepAliveOutstanding = false;
};

}  // namespace quarnel::strell
