#include "quarnel/strell/client/Client.h"

#include <utility>

#include "core/src/strell/client/EventListenerThread.h"
#include "core/src/strell/client/Request.h"
#include "core/src/strell/client/connection/ClientConnection.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/strell/client/ClientConduit.h"

namespace quarnel::strell {

Client::Client() : _eventThread(std::make_unique<EventListenerThread>(*this)) {}

Client::~Client() {
    {
        const std::lock_guard lock(_connectMutex);
        closeConnection();  // The event thread may be waiting for the server.
    }
    _eventThread->stop();
    closeConnection();  // A listener may have connected again.
    const std::lock_guard lock(_attachMutex);
    for (ClientConduit* conduit : getConduits()) release(conduit);
}

bool Client::initialize() {
    const std::lock_guard lock(_stateMutex);
    if (_initialized) return true;
    if (!_eventThread->start()) {
        return OperationLog{"Client", "initialize"}.fail("Event listener thread execution failed.");
    }
    _initialized = true;
    return true;
}

Client::ConnectReturnEnum Client::connect(const std::string& host, unsigned short port,
                                          unsigned int timeout) {
    const OperationLog log{"Client", "connect"};
    if (!_initialized) {
        log.note("The Client is not initialized.");
        return CONNECTION_FAILED;
    }
    const std::lock_guard connectLock(_connectMutex);
    if (isConnected()) return ALREADY_CONNECTED;

    auto connection = std::make_shared<ClientConnection>(*this);
    if (const std::string failure = connection->open(host, port, timeout); !failure.empty()) {
        log.note(failure);
        return CONNECTION_FAILED;
    }
    {
        const std::lock_guard lock(_stateMutex);
        ++_connectionCount;
        _connection = std::move(connection);
        _serverHost = host;
        _serverPort = port;
    }
    log.note("Client connected.");
    return CONNECTED;
}

bool Client::disconnect() {
    const OperationLog log{"Client", "disconnect"};
    if (!_initialized) return log.fail("The Client is not initialized.");
    const std::lock_guard connectLock(_connectMutex);
    if (!closeConnection()) return true;
    const std::lock_guard lock(_attachMutex);
    for (ClientConduit* conduit : getConduits()) conduit->handleDisconnect();
    log.note("Disconnection succeeded.");
    return true;
}

void Client::handleServerShutdown(Moment arrival) {
    const std::lock_guard connectLock(_connectMutex);
    const auto connection = getConnection();
    if (!connection || arrival < connection->getOpeningTime()) return;
    closeConnection();
    const std::lock_guard lock(_attachMutex);
    for (ClientConduit* conduit : getConduits()) conduit->handleServerShutdown();
}

// Comes before any conduit is told: it ends the waits in which they may hold their locks.
bool Client::closeConnection() {
    std::shared_ptr<ClientConnection> connection;
    {
        const std::lock_guard lock(_stateMutex);
        connection = std::exchange(_connection, nullptr);
    }
    if (connection) connection->close();
    return connection != nullptr;
}

std::shared_ptr<ClientConnection> Client::getConnection() const {
    const std::lock_guard lock(_stateMutex);
    return _connection;
}

bool Client::isConnected() const {
    return getConnection() != nullptr;
}

bool Client::isConnected(std::string& host, unsigned short& port) const {
    const std::lock_guard lock(_stateMutex);
    host = _serverHost;
    port = _serverPort;
    return _connection != nullptr;
}

bool Client::serverIsLocalhost() const {
    const auto connection = getConnection();
    return connection && connection->getLocalAddress() == connection->getPeerAddress();
}

bool Client::getAddress(std::string& address) const {
    const auto connection = getConnection();
    if (connection) address = connection->getLocalAddress();
    return connection != nullptr;
}

bool Client::getServerLocation(std::string& address) const {
    const auto connection = getConnection();
    if (connection) address = connection->getPeerAddress();
    return connection != nullptr;
}

void Client::setCommandNumber(Command& command) {
    Routing::setNumber(command, _nextCommandNumber++);
}

void Client::setEventNumber(Event& event) {
    Routing::setNumber(event, _nextEventNumber++);
}

bool Client::routeCommand(Command& command, const std::string& serviceID, Completion completed) {
    const auto connection = getConnection();
    if (connection && connection->route(command, serviceID, std::move(completed))) return true;
    return OperationLog{"Client", "routeCommand"}.fail(
        command.getClassification() == Command::INTERNAL
            ? "Could not route internal Command to Server."
            : "Could not route external Command to Server.");
}

bool Client::cancelCommand(unsigned int number) {
    const auto connection = getConnection();
    return connection && connection->cancel(number);
}

bool Client::sendCommand(Request& request) {
    const auto route = [this](Command& command, Completion completed) {
        return routeCommand(command, "", std::move(completed));
    };
    const std::lock_guard lock(_sendMutex);
    Command command = request.makeCommand(Command::SERVER);
    if (request.send(command, route)) return true;
    if (const std::string text = request.getStatusText(); !text.empty()) {
        Logger::log("Client", "sendCommand", "Command failed: " + text);
    }
    return false;
}

void Client::setEventListener(EventListener* listener) {
    _eventThread->setListener(listener);
}

void Client::eventReceived(const Event& event) {
    _eventThread->post(event);
}

}  // namespace quarnel::strell
