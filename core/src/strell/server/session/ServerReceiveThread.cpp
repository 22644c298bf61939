#include "core/src/strell/server/session/ServerReceiveThread.h"

#include "core/src/strell/protocol/CommandIntake.h"
#include "core/src/strell/server/commands/Commands.h"
#include "core/src/strell/server/session/CommandReader.h"
#include "quarnel/strell/server/ServerConduit.h"
#include "quarnel/strell/server/ServerMediaHandler.h"

namespace quarnel::strell {

namespace {

bool isFarewell(const Command& command) {
    return command.getClassification() == Command::INTERNAL &&
           command.getDestination() == Command::DAEMON_THREAD &&
           command.getID() == Command::DISCONNECT;
}

void submit(CommandHandler* handler, const std::shared_ptr<ServerRequest>& request) {
    if (!handler) return;
    CommandIntake::submit(*handler, request->command(), [request] { request->sendReply(); });
}

}  // namespace

ServerReceiveThread::ServerReceiveThread(ServerCore& core, std::unique_ptr<Socket> socket)
    : _core(core),
      _sender(std::make_shared<ServerSendThread>(std::move(socket))),
      _peerPort(_sender->getSocket().getPeerPort()),
      _deliveries(core, _sender, _endpoints) {}

ServerReceiveThread::~ServerReceiveThread() {
    disconnect();
    waitUntilInactive();
}

bool ServerReceiveThread::startCommunicationThreads() {
    Socket& socket = _sender->getSocket();
    return socket.getAddress(_endpoints.localAddress) &&
           socket.getPeerAddress(_endpoints.peerAddress) && socket.setBlocking(true) &&
           socket.setNoDelay(true) && socket.setKeepAlive(true) && _sender->start() && start();
}

std::string ServerReceiveThread::getPeer() const {
    return _endpoints.peerAddress + ':' + std::to_string(_peerPort);
}

ClientInformation ServerReceiveThread::getInformation() const {
    using namespace std::chrono;
    const duration<double> connected = floor<seconds>(steady_clock::now() - _connectionTime);
    return ClientInformation(_endpoints.peerAddress, "", _peerPort, connected.count(),
                             _deliveries.getArchives());
}

void ServerReceiveThread::run() {
    CommandReader reader(_sender->getSocket());
    while (_sender->admitCommand()) {
        // A request that no route takes is dropped, and so fails.
        const auto request = std::make_shared<ServerRequest>(_sender);
        Command& command = request->command();
        std::string serviceID;
        if (!reader.next(command, serviceID) || isFarewell(command)) {
            _sender->flushAndClose();
        } else if (command.getClassification() == Command::INTERNAL) {
            routeInternal(request);
        } else {
            routeExternal(request, serviceID);
        }
    }
    _deliveries.releaseAll();
    _sender->waitUntilInactive();
}

void ServerReceiveThread::routeInternal(const std::shared_ptr<ServerRequest>& request) {
    const commands::Context context{_core, *request, _deliveries, _endpoints, *_sender};
    switch (request->command().getDestination()) {
        case Command::SERVER: return request->answer(commands::execute(context));
        case Command::MEDIA_DELIVERY_THREAD: return _deliveries.route(request);
        case Command::SERVER_MEDIA_ACQUISITION_THREAD:
            return request->answer(commands::steerAcquisition(context));
    }
}

void ServerReceiveThread::routeExternal(const std::shared_ptr<ServerRequest>& request,
                                        const std::string& serviceID) {
    const Command& command = request->command();
    switch (command.getDestination()) {
        case Command::SERVER_MEDIA_HANDLER:
            if (const auto conduit = _core.conduits.lease(command.getDestinationConduitNumber())) {
                submit(conduit->object->getConfiguration()->getMediaHandler(), request);
            }
            return;
        case Command::SERVICE_COMMAND_HANDLER:
            if (const Service* service = _core.catalog.getService(serviceID)) {
                submit(service->getCommandHandler(), request);
            }
            return;
        case Command::MEDIA_PROCESSOR: return _deliveries.route(request);
    }
}

}  // namespace quarnel::strell
