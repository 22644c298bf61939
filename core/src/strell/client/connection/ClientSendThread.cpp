#include "core/src/strell/client/connection/ClientSendThread.h"

#include "core/src/strell/protocol/Framing.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/SocketSerializer.h"

namespace quarnel::strell {

namespace {

/// How long a server that does not read can hold up a disconnection.
constexpr std::chrono::seconds kFarewellPatience{1};

}  // namespace

bool ClientSendThread::addOutstandingCommand(const std::shared_ptr<Exchange>& exchange,
                                             Clock::time_point deadline) {
    const std::lock_guard lock(_mutex);
    if (_isClosed || !_queue.push(exchange)) return false;
    _outstanding[exchange->getCommand().getNumber()] = {exchange, deadline};
    return true;
}

std::shared_ptr<Exchange> ClientSendThread::removeOutstandingCommand(unsigned int number) {
    const std::lock_guard lock(_mutex);
    const auto entry = _outstanding.extract(number);
    return entry ? entry.mapped().exchange : nullptr;
}

void ClientSendThread::timeOutCommands() {
    std::vector<unsigned int> overdue;
    {
        const std::lock_guard lock(_mutex);
        const auto now = Clock::now();
        for (const auto& [number, command] : _outstanding) {
            if (command.deadline < now) overdue.push_back(number);
        }
    }
    for (const unsigned int number : overdue) {
        if (const auto exchange = removeOutstandingCommand(number)) {
            Logger::log("Command (#" + std::to_string(number) + ") timed out.");
            exchange->fail();
        }
    }
}

void ClientSendThread::failOutstandingCommands() {
    std::map<unsigned int, Outstanding> abandoned;
    {
        const std::lock_guard lock(_mutex);
        _isClosed = true;
        abandoned.swap(_outstanding);
    }
    for (const auto& [number, command] : abandoned) {
        command.exchange->fail("Server connection closed.");
    }
}

void ClientSendThread::finish(const std::shared_ptr<Exchange>& notice) {
    _queue.push(notice);
    _queue.close();
    if (isActive()) _finished.get_future().wait_for(kFarewellPatience);
}

void ClientSendThread::run() {
    SocketSerializer out(&_socket);
    while (const auto exchange = _queue.pop().message) {
        const Command& command = exchange->getCommand();
        if (writeCommandMessage(out, command, exchange->getServiceID()) && out.flush()) continue;
        // The connection itself is for the receiving thread to judge.
        if (removeOutstandingCommand(command.getNumber())) exchange->fail();
    }
    _finished.set_value();
}

}  // namespace quarnel::strell
