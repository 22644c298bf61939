#include "core/src/strell/client/connection/ClientReceiveThread.h"

#include "core/src/strell/client/Request.h"
#include "core/src/strell/protocol/Framing.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/client/Client.h"

namespace quarnel::strell {

namespace {

constexpr std::chrono::milliseconds kIdlePeriod{1000};
constexpr std::size_t kMaximumReplyLength = 256 << 20;
constexpr std::size_t kMaximumEventLength = 16 << 20;

}  // namespace

void ClientReceiveThread::run() {
    while (receiveMessage()) {
    }
    const bool isLost = !_isEndExpected;
    _sender.failOutstandingCommands();
    if (isLost) sendConnectionLostEvent();
}

bool ClientReceiveThread::receiveMessage() {
    unsigned int kind = 0;
    _allowance = sizeof kind;
    if (!deserialize(kind)) return false;
    switch (MessageKind{kind}) {
        case MessageKind::Reply: return receiveReply();
        case MessageKind::Event: return receiveEvent();
    }
    return true;
}

bool ClientReceiveThread::receiveReply() {
    unsigned int number = 0;
    Buffer payload;
    Reply reply(&payload);
    _allowance = kMaximumReplyLength;
    if (!deserializeAll(number, reply)) return false;
    if (const auto exchange = _sender.removeOutstandingCommand(number)) exchange->answer(reply);
    return true;
}

bool ClientReceiveThread::receiveEvent() {
    Buffer payload;
    Event event(0, &payload);
    _allowance = kMaximumEventLength;
    if (!deserialize(event)) return false;
    Routing::setType(event, Event::SERVER);  // It must not pass for one of our own.
    _client.eventReceived(event);
    return true;
}

int ClientReceiveThread::read(unsigned char* data, unsigned int length) {
    if (length > _allowance || !awaitBytes()) return -1;
    const int received = _socket.receive(data, length);
    if (received <= 0) return -1;
    _allowance -= received;
    return received;
}

bool ClientReceiveThread::awaitBytes() {
    while (true) {
        if (const auto now = Clock::now(); now - _lastSweep >= kIdlePeriod) {
            _lastSweep = now;
            _sender.timeOutCommands();
        }
        const auto status = _socket.select(Socket::SELECT_READ, kIdlePeriod.count());
        if (status != Socket::SELECT_STATUS_TIMEOUT) return status == Socket::SELECT_STATUS_READY;
        if (!keepAlive()) return false;
    }
}

bool ClientReceiveThread::keepAlive() {
    const std::chrono::seconds timeout(_client.getKeepAliveTimeout());
    const std::chrono::seconds interval(_client.getKeepAliveInterval());
    if (timeout.count() == 0 || interval.count() == 0) return true;

    const auto now = Clock::now();
    if (_isKeepAliveOutstanding) {
        if (now - *_lastKeepAlive <= timeout) return true;
        Logger::log("Client: Server connection lost (keep alive timeout).");
        return false;
    }
    if (_lastKeepAlive && now - *_lastKeepAlive < interval) return true;

    Request request(Command::KEEP_ALIVE);
    Command command = request.makeCommand(Command::SERVER);
    _client.setCommandNumber(command);
    _lastKeepAlive = now;
    _isKeepAliveOutstanding = true;
    const auto exchange = std::make_shared<Exchange>(
        command, "", [this](Exchange&) { _isKeepAliveOutstanding = false; });
    if (_sender.addOutstandingCommand(exchange, Clock::time_point::max())) return true;
    if (!_isEndExpected) Logger::log("Client: Failed to send keep alive.");
    return false;
}

void ClientReceiveThread::sendConnectionLostEvent() {
    Event event(Event::SERVER_CONNECTION_LOST, nullptr);
    Routing::makeInternal(event, Event::CLIENT_CONNECTION);
    _client.setEventNumber(event);
    _client.eventReceived(event);
}

}  // namespace quarnel::strell
