// A conduit's attachment, and the ways of its commands and events.

#include "quarnel/strell/client/ClientConduit.h"

#include "core/src/strell/client/Request.h"
#include "core/src/strell/client/conduit/ConduitOperation.h"
#include "core/src/strell/client/conduit/ControlCommands.h"
#include "core/src/strell/protocol/Routing.h"
#include "quarnel/strell/client/Client.h"

namespace quarnel::strell {

namespace {

constexpr OperationLog kRouteLog{"ClientConduit", "routeCommand"};

}  // namespace

ClientConduit::ClientConduit(ClientConfiguration* configuration)
    : _configuration(configuration), _controlCommands(std::make_shared<ControlCommands>()) {}

// A conduit that is still attached is handed to its client, so that the client does not keep a
// pointer to a destroyed object.
ClientConduit::~ClientConduit() {
    if (Client* client = _client) client->detach(this);
}

// Claims the client first, then attaches the configuration and starts the thread, if there is a
// media handler. Each failure undoes the steps before it, and commands and events are refused
// until the last line has set _attached.
bool ClientConduit::attach(Client* client, unsigned int number) {
    const OperationLog log{"ClientConduit", "attach"};
    if (!_configuration) return log.fail("The ClientConfiguration is NULL.");
    Client* none = nullptr;
    // The exchange succeeds only from NULL, so of two simultaneous calls just one goes on and the
    // other changes nothing.
    if (!_client.compare_exchange_strong(none, client)) {
        return log.fail("The conduit is already attached.");
    }
    _number = number;
    // The client is cleared last, because that is what lets another attach() in; a number reset
    // after it could overwrite the new one.
    const auto giveUp = [&](const char* reason) {
        _number = 0;
        _client = nullptr;
        return log.fail(reason);
    };
    if (!_configuration->attach(this)) return giveUp("Could not attach ClientConfiguration.");

    AcquisitionThread thread;
    if (ClientMediaHandler* handler = _configuration->getMediaHandler()) {
        thread = std::make_shared<ClientMediaAcquisitionThread>(*this, *handler);
        if (!thread->start(0, handler->getMediaAcquisitionThreadStackSize())) {
            _configuration->detach();
            return giveUp("Thread execution failed.");
        }
    }
    // detach() takes the two locks in the same order, which keeps the two methods from blocking
    // each other.
    const std::lock_guard operationLock(_operationMutex);
    const std::lock_guard lock(_threadMutex);
    _thread = std::move(thread);
    _attached = true;
    return true;
}

// Undoes attach() from the inside outwards: the server's source, the thread, the pending commands,
// the configuration and at last the client. It uses _configuration unchecked, so it is for a
// conduit whose attach() has succeeded.
void ClientConduit::detach() {
    {
        const std::lock_guard operationLock(_operationMutex);
        closeServerMediaSource(true);
        // Stopped before _threadMutex is taken, since stopping waits for work that may itself ask
        // for the thread through getMediaAcquisitionThread().
        if (_thread) _thread->stop();
        const std::lock_guard lock(_threadMutex);
        _thread = nullptr;
        _attached = false;
        _sourceType = NONE;
    }
    // This follows the reset of _attached, from which point routeCommand() turns new commands
    // away.
    _controlCommands->failAll();
    _configuration->detach();
    _number = 0;
    _client = nullptr;
}

// The caller gets a share in the ownership, so the object outlives a detach() that happens
// meanwhile, though it may by then be stopped.
ClientConduit::AcquisitionThread ClientConduit::getMediaAcquisitionThread() const {
    const std::lock_guard lock(_threadMutex);
    return _thread;
}

// An attached conduit without a thread is one whose configuration has no media handler, hence the
// two different messages.
ClientConduit::AcquisitionThread ClientConduit::requireThread(const char* method) const {
    AcquisitionThread thread = getMediaAcquisitionThread();
    if (!thread) {
        Logger::log("ClientConduit", method,
                    _attached ? "Thread is NULL." : "The conduit is not attached.");
    }
    return thread;
}

// Stamps the command with its origin and then picks one of two ways. External commands for the
// client's media handler go to this conduit's own thread; internal ones and those for other
// destinations go through the client.
bool ClientConduit::routeCommand(Command& command, Completion completed) {
    Client* client = _client;
    if (!client || !_attached) return kRouteLog.fail("The conduit is not attached.");
    Routing::setOrigin(command, Command::CLIENT_CONDUIT);
    Routing::setOriginConduitNumber(command, _number);
    command.getReply()->setReturnStatus(Reply::PENDING);

    const std::string serviceID = _configuration->getServiceID();
    if (command.getClassification() == Command::INTERNAL ||
        command.getDestination() != Command::CLIENT_MEDIA_HANDLER) {
        return client->routeCommand(command, serviceID, std::move(completed));
    }
    const AcquisitionThread thread = getMediaAcquisitionThread();
    if (!thread) return kRouteLog.fail("Thread to route to is NULL.");
    // This way bypasses Client::routeCommand(), so the number has to be asked for here, before the
    // command is queued.
    client->setCommandNumber(command);
    return thread->submit(std::make_shared<Exchange>(command, serviceID, std::move(completed))) ||
           kRouteLog.fail("Thread to route to is inactive.");
}

bool ClientConduit::routeCommand(Command& command, Control& control) {
    const unsigned int destination = command.getDestination();
    // The check relies on the external destinations being numbered without a break from
    // CLIENT_MEDIA_HANDLER to MEDIA_PROCESSOR.
    if (destination < Command::CLIENT_MEDIA_HANDLER || destination > Command::MEDIA_PROCESSOR) {
        return kRouteLog.fail("Invalid destination (" + std::to_string(destination) +
                              ") for external Command.");
    }
    // Must precede sending, because the other overload looks at the classification before it
    // considers the media handler as a destination.
    Routing::setClassification(command, Command::EXTERNAL);
    return _controlCommands->send(command, control, [this](Command& routed, Completion completed) {
        return routeCommand(routed, std::move(completed));
    });
}

bool ClientConduit::cancelCommand(unsigned int number) {
    // The callback refers to the local number, and is therefore valid only until this call
    // returns.
    return _controlCommands->cancel(number, [&] { return getClient()->cancelCommand(number); });
}

bool ClientConduit::sendInternalCommand(Request& request, Command::InternalLocationEnum destination,
                                        unsigned int destinationConduitNumber) {
    const auto route = [this](Command& command, Completion completed) {
        return routeCommand(command, std::move(completed));
    };
    // The command is a local object that is passed on by reference, so it must not be used once
    // this method has returned.
    Command command = request.makeCommand(destination, destinationConduitNumber);
    if (request.send(command, route)) return true;
    if (const std::string text = request.getStatusText(); !text.empty()) {
        Logger::log("ClientConduit Internal Error: " + text);
    }
    return false;
}

bool ClientConduit::sendInternalCommand(Command::InternalIDEnum id,
                                        Command::InternalLocationEnum destination) {
    // For callers that need only success or failure: the request, and any reply in it, is gone on
    // return.
    Request request(id);
    return sendInternalCommand(request, destination);
}

bool ClientConduit::sendEvent(Event& event) {
    Client* client = _client;
    if (!client || !_attached) {
        return OperationLog{"ClientConduit", "sendEvent"}.fail("The conduit is not attached.");
    }
    // The event is completed in place before the client sees it. Its type becomes CLIENT whatever
    // it was, which includes the errors that the acquisition thread reports.
    client->setEventNumber(event);
    Routing::setServiceID(event, _configuration->getServiceID());
    Routing::setOriginConduitNumber(event, _number);
    Routing::setType(event, Event::CLIENT);
    client->eventReceived(event);
    return true;
}

}  // namespace quarnel::strell
