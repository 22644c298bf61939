#include "quarnel/strell/client/ServerManager.h"

#include <optional>
#include <vector>

#include "core/src/strell/client/Request.h"
#include "core/src/strell/protocol/Log.h"

namespace quarnel::strell {

namespace {

constexpr char kClassName[] = "ServerManager";
constexpr char kUnreadable[] = "Deserialization error.";
constexpr char kNotAttached[] = "Failed to attach on Server.";
constexpr char kListNotEmpty[] = "The list is not initially empty.";

// Where the server takes the sample for a detection from.
constexpr unsigned int kSampleFromFile = 0;
constexpr unsigned int kSampleFromUDP = 1;
constexpr unsigned int kSampleFromClient = 2;

/// Reads a list of managers, each of which `readOne` attaches. A failure gives none.
template <class Manager, class ReadOne>
bool readManagers(Request& request, std::list<Manager*>& managers, ReadOne readOne) {
    std::vector<std::unique_ptr<Manager>> made;
    const auto readNext = [&] { return readOne(*made.emplace_back(std::make_unique<Manager>())); };
    if (!request.readEach(readNext)) return false;
    for (auto& manager : made) managers.push_back(manager.release());
    return true;
}

}  // namespace

bool ServerManager::isReady(const char* method) const {
    const OperationLog log{kClassName, method};
    if (!isInitialized()) return log.fail("The ServerManager is not initialized.");
    return isConnected() || log.fail("The ServerManager is not connected.");
}

bool ServerManager::ask(const char* method, Request& request, const char* failure) {
    if (!isReady(method)) return false;
    if (sendCommand(request)) return true;
    if (failure) Logger::log(kClassName, method, failure);
    return false;
}

bool ServerManager::hasKeptNumbers(unsigned int connection, const std::string& serverRun) {
    if (connection == _connectionCount) return true;
    // A server of an earlier version names no run, and may have been restarted.
    Request request(Command::GET_CHANNEL_MANAGERS);
    return !serverRun.empty() && sendCommand(request) && request.getStatusText() == serverRun;
}

template <class Manager, class... Fields>
void ServerManager::attach(Manager& manager, Origins& origins, const Origin& origin,
                           unsigned int number, const Fields&... fields) {
    manager.attach(this, origin.first, origin.second, number, fields...);
    const std::lock_guard lock(_originsMutex);
    origins[number] = origin;
}

bool ServerManager::detach(const char* method, Origins& origins, Request& request,
                           unsigned int number) {
    if (!isReady(method)) return false;
    std::unique_lock lock(_originsMutex);
    const auto known = origins.find(number);
    const std::optional<Origin> origin =
        known != origins.end() ? std::optional(known->second) : std::nullopt;
    lock.unlock();
    if (origin && !hasKeptNumbers(origin->first, origin->second)) {
        return OperationLog{kClassName, method}.fail(
            "The Server may have been restarted; its numbers need to be listed again.");
    }
    if (!sendCommand(request)) return false;
    lock.lock();
    origins.erase(number);
    return true;
}

bool ServerManager::getServerConduitManagers(std::list<ServerConduitManager*>& managers) {
    const OperationLog log{kClassName, "getServerConduitManagers"};
    if (!isReady(log.method)) return false;
    if (!managers.empty()) return log.fail(kListNotEmpty);
    const unsigned int connection = _connectionCount;
    Request request(Command::GET_SERVER_CONDUIT_MANAGERS);
    if (!sendCommand(request)) return false;

    const auto readOne = [&](ServerConduitManager& manager) {
        unsigned int number = 0;
        std::string serviceID;
        bool managed = false;
        if (!request.read(number, serviceID, managed)) return false;
        attach(manager, _conduitOrigins, {connection, request.getStatusText()}, number, serviceID,
               managed);
        return true;
    };
    return readManagers(request, managers, readOne) || log.fail(kUnreadable);
}

bool ServerManager::attach(ServerConduitManager& manager, const std::string& serviceID) {
    const OperationLog log{kClassName, "attach"};
    const unsigned int connection = _connectionCount;
    Request request(Command::ATTACH_SERVER_CONDUIT, serviceID);
    if (!ask(log.method, request, kNotAttached)) return false;
    unsigned int number = 0;
    if (!request.read(number)) return log.fail(kUnreadable);
    attach(manager, _conduitOrigins, {connection, request.getStatusText()}, number, serviceID,
           true);
    return true;
}

bool ServerManager::detachServerConduit(unsigned int number) {
    Request request(Command::DETACH_SERVER_CONDUIT, number);
    return detach("detachServerConduit", _conduitOrigins, request, number);
}

bool ServerManager::getChannelManagers(std::list<ChannelManager*>& managers) {
    const OperationLog log{kClassName, "getChannelManagers"};
    if (!isReady(log.method)) return false;
    if (!managers.empty()) return log.fail(kListNotEmpty);
    const unsigned int connection = _connectionCount;
    Request request(Command::GET_CHANNEL_MANAGERS);
    if (!sendCommand(request)) return false;

    const auto readOne = [&](ChannelManager& manager) {
        unsigned int number = 0;
        bool managed = false;
        if (!request.read(number, managed)) return false;
        attach(manager, _channelOrigins, {connection, request.getStatusText()}, number, managed);
        return true;
    };
    return readManagers(request, managers, readOne) || log.fail(kUnreadable);
}

bool ServerManager::attach(ChannelManager& manager) {
    const OperationLog log{kClassName, "attach"};
    const unsigned int connection = _connectionCount;
    Request request(Command::ATTACH_CHANNEL);
    if (!ask(log.method, request, kNotAttached)) return false;
    unsigned int number = 0;
    if (!request.read(number)) return log.fail(kUnreadable);
    attach(manager, _channelOrigins, {connection, request.getStatusText()}, number, true);
    return true;
}

bool ServerManager::detachChannel(unsigned int number) {
    Request request(Command::DETACH_CHANNEL, number);
    return detach("detachChannel", _channelOrigins, request, number);
}

bool ServerManager::load(const std::string& libraryName) {
    Request request(Command::LOAD_SCHEMA, libraryName);
    return ask("load", request);
}

bool ServerManager::removeArchive(const ArchiveID& archive) {
    Request request(Command::REMOVE_ARCHIVE, archive);
    return ask("removeArchive", request);
}

bool ServerManager::removeArchive(unsigned int archiveNumber) {
    return removeArchive(ArchiveID(archiveNumber));
}

bool ServerManager::updateArchiveDescription(const ArchiveID& archive,
                                             const std::string& description) {
    Request request(Command::UPDATE_ARCHIVE_DESCRIPTION, archive, description);
    return ask("updateArchiveDescription", request);
}

bool ServerManager::updateArchiveDescription(unsigned int archiveNumber,
                                             const std::string& description) {
    return updateArchiveDescription(ArchiveID(archiveNumber), description);
}

bool ServerManager::getLoadedSchemas(std::list<std::string>& serviceIDs) {
    const OperationLog log{kClassName, "getLoadedSchemas"};
    serviceIDs.clear();
    Request request(Command::GET_LOADED_SCHEMAS);
    return ask(log.method, request) && (request.readList(serviceIDs) || log.fail(kUnreadable));
}

bool ServerManager::getConnectedClients(std::list<ClientInformation>& clients) {
    const OperationLog log{kClassName, "getConnectedClients"};
    clients.clear();
    Request request(Command::GET_CONNECTED_CLIENTS);
    return ask(log.method, request) && (request.readList(clients) || log.fail(kUnreadable));
}

bool ServerManager::getDiskInformation(std::string& path, unsigned long long& total,
                                       unsigned long long& used, unsigned long long& free) {
    const OperationLog log{kClassName, "getDiskInformation"};
    Request request(Command::GET_DISK_INFORMATION);
    return ask(log.method, request, "Unable to get disk information from Server.") &&
           (request.read(path, total, used, free) || log.fail(kUnreadable));
}

bool ServerManager::detectSchema(std::string& serviceID, const std::string& filename, bool sliced,
                                 unsigned int minimumBytes, unsigned int timeLimit) {
    Request request(Command::DETECT_SCHEMA, kSampleFromFile, minimumBytes, timeLimit, filename,
                    sliced);
    return detect(serviceID, request);
}

bool ServerManager::detectSchema(std::string& serviceID, const UDPMediaSourceInformation& source,
                                 unsigned int minimumBytes, unsigned int timeLimit) {
    Request request(Command::DETECT_SCHEMA, kSampleFromUDP, minimumBytes, timeLimit,
                    UDPMediaSourceInformation(source));
    return detect(serviceID, request);
}

bool ServerManager::detectSchema(std::string& serviceID, const std::string& filename, bool sliced,
                                 unsigned short port, unsigned int connectionTimeout,
                                 unsigned int minimumBytes, unsigned int timeLimit) {
    const OperationLog log{kClassName, "detectSchema"};
    if (!isReady(log.method)) return false;
    ImportDeliveryThread sender;
    std::string address;
    if (!restrictToServer(sender, address)) return log.fail("Failed to get local address.");
    unsigned long long length = 0;
    std::string error;
    if (!sender.start(filename, sliced, port, length, error)) return log.fail(error);
    if (!sender.startMediaDelivery()) return log.fail("Failed to start media delivery");

    Request request(Command::DETECT_SCHEMA, kSampleFromClient, minimumBytes, timeLimit, address,
                    sender.getPort(), connectionTimeout);
    return detect(serviceID, request);
}

bool ServerManager::detect(std::string& serviceID, Request& request) {
    const OperationLog log{kClassName, "detectSchema"};
    return ask(log.method, request) && (request.read(serviceID) || log.fail(kUnreadable));
}

bool ServerManager::restrictToServer(ImportDeliveryThread& sender, std::string& address) const {
    std::string server;
    if (!getAddress(address) || !getServerLocation(server)) return false;
    sender.setEndpoints(address, server);
    return true;
}

}  // namespace quarnel::strell
