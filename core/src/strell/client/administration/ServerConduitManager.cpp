#include "quarnel/strell/client/ServerConduitManager.h"

#include "core/src/strell/client/Request.h"
#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/client/ServerManager.h"

namespace quarnel::strell {

namespace {

constexpr char kClassName[] = "ServerConduitManager";

}  // namespace

void ServerConduitManager::attach(ServerManager* manager, unsigned int connection,
                                  const std::string& serverRun, unsigned int number,
                                  const std::string& serviceID, bool managed) {
    _manager = manager;
    _connection = connection;
    _serverRun = serverRun;
    _number = number;
    _serviceID = serviceID;
    _managed = managed;
}

// A server that has been restarted gives the same numbers to other conduits.
bool ServerConduitManager::isCurrent(const char* method) const {
    const OperationLog log{kClassName, method};
    if (!isAttached()) return log.fail("Not attached.");
    return _manager->hasKeptNumbers(_connection, _serverRun) ||
           log.fail("The Server may have been restarted; the conduits need to be listed again.");
}

bool ServerConduitManager::isChangeable(const char* method) const {
    const OperationLog log{kClassName, method};
    return isCurrent(method) && (_managed || log.fail("The ServerConduit is not managed."));
}

bool ServerConduitManager::change(const char* method, Request& request) {
    if (!isChangeable(method)) return false;
    return _manager->sendCommand(request) ||
           OperationLog{kClassName, method}.fail("Failed on Server.");
}

bool ServerConduitManager::getInformation(ServerConduit::MediaSourceTypeEnum& type, bool& acquiring,
                                          unsigned long long& offset) {
    const OperationLog log{kClassName, "getInformation"};
    type = ServerConduit::NO_SOURCE;
    if (!isCurrent(log.method)) return false;
    Request request(Command::GET_SERVER_CONDUIT_INFORMATION, _number);
    if (!_manager->sendCommand(request)) return log.fail("Failed on Server.");

    unsigned int typeNumber = 0;
    if (!request.read(typeNumber, acquiring, offset) ||
        typeNumber > ServerConduit::APPLICATION_SOURCE) {
        return log.fail("Deserialization error.");
    }
    type = ServerConduit::MediaSourceTypeEnum{typeNumber};
    return true;
}

bool ServerConduitManager::import(const std::string& filename, bool sliced,
                                  unsigned long long& length) {
    const OperationLog log{kClassName, "import"};
    Request request(Command::IMPORT, _number, sliced, filename);
    if (!change(log.method, request)) return false;
    return request.read(length) || log.fail("Deserialization error.");
}

bool ServerConduitManager::import(const std::string& filename, bool sliced, unsigned short port,
                                  unsigned int connectionTimeout, unsigned long long& length) {
    const OperationLog log{kClassName, "import"};
    if (!isChangeable(log.method)) return false;
    std::string address;
    if (!_manager->restrictToServer(_sender, address)) {
        return log.fail("Failed to get local address.");
    }
    std::string error;
    if (!_sender.start(filename, sliced, port, length, error)) return log.fail(error);

    Request request(Command::REMOTE_IMPORT, _number, address, _sender.getPort(), connectionTimeout);
    if (change(log.method, request)) return true;
    _sender.stop();
    return false;
}

bool ServerConduitManager::setSharedMediaSource(const UDPMediaSourceInformation& source,
                                                unsigned int acquisitionLength,
                                                unsigned int receiveBufferLength) {
    // The copy leaves out what a subclass would add to the serial form.
    Request request(Command::SET_SHARED_MEDIA_SOURCE, _number, UDPMediaSourceInformation(source),
                    acquisitionLength, receiveBufferLength);
    return change("setSharedMediaSource", request);
}

bool ServerConduitManager::setSharedMediaSource(const UDPMediaSourceInformation& source,
                                                const ArchiveInformation& archive,
                                                unsigned int acquisitionLength,
                                                unsigned int receiveBufferLength) {
    Request request(Command::SET_SHARED_UDP_MEDIA_SOURCE, _number,
                    UDPMediaSourceInformation(source), acquisitionLength, receiveBufferLength,
                    archive);
    return change("setSharedMediaSource", request);
}

bool ServerConduitManager::startMediaAcquisition() {
    const OperationLog log{kClassName, "startMediaAcquisition"};
    if (!isChangeable(log.method)) return false;
    if (_sender.isActive() && !_sender.startMediaDelivery()) {
        _sender.stop();
        return log.fail("Failed to start remote import delivery.");
    }
    Request request(Command::START_MEDIA_ACQUISITION, _number);
    return change(log.method, request);
}

bool ServerConduitManager::stopMediaAcquisition() {
    _sender.stopMediaDelivery();  // Fails only when there is nothing left to pause.
    Request request(Command::STOP_MEDIA_ACQUISITION, _number);
    return change("stopMediaAcquisition", request);
}

}  // namespace quarnel::strell
