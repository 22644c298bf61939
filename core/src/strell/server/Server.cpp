#include "core/src/strell/protocol/Outcome.h"
#include "core/src/strell/protocol/Routing.h"
#include "core/src/strell/server/ServerCore.h"
#include "core/src/strell/server/session/DaemonThread.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/server/ServerConduit.h"

namespace quarnel::strell {

namespace {

template <class T>
bool assign(T& target, const std::optional<T>& value) {
    if (value) target = *value;
    return value.has_value();
}

}  // namespace

Server::Server() : _core(std::make_unique<ServerCore>(*this)) {}

Server::~Server() {
    setResting(true);  // The annotation manager may go later.
    if (_core->isRunning()) _core->stop();
    _core->detachAll();
}

bool Server::initialize(DataSource* dataSource, ArchiveManager* archiveManager,
                        AnnotationManager* annotationManager, unsigned int maximumByteRate) {
    _core->dataSource = dataSource;
    _core->archiveManager = archiveManager;
    _core->annotationManager = annotationManager;
    _core->maximumByteRate = maximumByteRate;
    if (annotationManager) adopt(*annotationManager);
    _core->initialized = true;
    return true;
}

bool Server::start(unsigned short port) {
    return _core->start(port);
}

bool Server::start() {
    return _core->start(std::nullopt);
}

bool Server::stop() {
    setResting(true);
    const bool stopped = _core->stop();
    setResting(false);
    return stopped;
}

unsigned short Server::getPort() const {
    const auto daemon = _core->getDaemonThread();
    return daemon ? daemon->getPort() : 0;
}

DataSource* Server::getDataSource() {
    return _core->dataSource;
}

ArchiveManager* Server::getArchiveManager() {
    return _core->archiveManager;
}

AnnotationManager* Server::getAnnotationManager() {
    return _core->annotationManager;
}

void Server::setNetworkInterface(const std::string& address) {
    _core->reach.setNetworkInterface(address);
}

void Server::setPluginDirectory(const std::string& directory) {
    _core->reach.setPluginDirectory(directory);
}

void Server::setImportDirectories(const std::list<std::string>& directories) {
    _core->reach.setImportDirectories(directories);
}

bool Server::setArchiveDeliveryPortRange(unsigned short first, unsigned short last) {
    constexpr const char* kMethod = "setArchiveDeliveryPortRange";
    if (last < first || (first == 0) != (last == 0)) {
        return kServerLog.fail(kMethod, "Invalid port range.");
    }
    if (_core->isRunning()) {
        return kServerLog.fail(kMethod, "The port range cannot be set when the Server is running.");
    }
    _core->deliveryPorts.setRange({first, last});
    return true;
}

void Server::getArchiveDeliveryPortRange(unsigned short& first, unsigned short& last) const {
    std::tie(first, last) = _core->deliveryPorts.getRange();
}

void Server::setMaximumByteRate(unsigned int bytesPerSecond) {
    _core->maximumByteRate = bytesPerSecond;
}

unsigned int Server::getMaximumByteRate() const {
    return _core->maximumByteRate;
}

bool Server::load(Schema* schema) {
    return _core->requireInitialized("load") && _core->catalog.load(schema);
}

bool Server::load(const std::string& libraryName) {
    return _core->requireInitialized("load") && _core->catalog.load(libraryName);
}

bool Server::support(Service* service) {
    if (!service) return kServerLog.fail("support", "Service is NULL");
    return _core->requireInitialized("support") && _core->catalog.support(service);
}

Schema* Server::getSchema(const std::string& serviceID) {
    return _core->requireInitialized("getSchema") ? _core->catalog.getSchema(serviceID) : nullptr;
}

Service* Server::getService(const std::string& serviceID) {
    return _core->requireInitialized("getService") ? _core->catalog.getService(serviceID) : nullptr;
}

void Server::getLoadedSchemas(std::list<std::string>& ids) {
    if (_core->requireInitialized("getLoadedSchemas")) ids = _core->catalog.getSchemaIDs();
}

void Server::getSupportedServices(std::list<std::string>& ids) {
    if (_core->requireInitialized("getSupportedServices")) ids = _core->catalog.getServiceIDs();
}

bool Server::detectSchema(std::string& serviceID, Buffer& sample) {
    return _core->catalog.detect(serviceID, sample);
}

bool Server::detectSchema(std::string& serviceID, MediaSource& source, unsigned int maximumBytes,
                          unsigned int maximumMilliseconds) {
    return _core->catalog.detect(serviceID, source, {maximumBytes, maximumMilliseconds});
}

bool Server::sendEvent(Event& event) {
    if (!_core->requireInitialized("sendEvent")) return false;
    const auto daemon = _core->getDaemonThread();
    if (!daemon) return kServerLog.fail("sendEvent", "The Server is not running.");

    _core->setEventNumber(event);
    const bool isInternal = event.getClassification() == Event::INTERNAL;
    if (event.getOrigin() == Event::UNKNOWN_ORIGIN) {
        if (isInternal) return kServerLog.fail("sendEvent", "Internal Event has unknown origin");
        Routing::setOrigin(event, Event::SERVER_ORIGIN);
    }
    daemon->broadcastEvent(event);
    Logger::log(std::string(isInternal ? "Internal" : "External") +
                " event with ID = " + std::to_string(event.getID()) + " sent.");
    return true;
}

bool Server::addProperty(const std::string& key, const std::string& value) {
    return _core->properties.add(key, value);
}

bool Server::setProperty(const std::string& key, const std::string& value) {
    return _core->properties.set(key, value);
}

bool Server::getProperty(const std::string& key, std::string& value) const {
    return _core->properties.get(key, value);
}

bool Server::removeProperty(const std::string& key) {
    return _core->properties.remove(key);
}

void Server::getPropertyKeys(std::list<std::string>& keys) const {
    keys = _core->properties.keys();
}

void Server::clearProperties() {
    _core->properties.clear();
}

bool Server::getArchives(std::list<ArchiveInformation>& archives) {
    archives.clear();
    ArchiveManager* manager = getArchiveManager();
    return _core->requireInitialized("getArchives") && manager && manager->getArchives(archives);
}

bool Server::getConnectedClients(std::list<ClientInformation>& clients) {
    constexpr const char* kMethod = "getConnectedClients";
    clients.clear();
    if (!_core->initialized) return kServerLog.fail(kMethod, "The server is not initialized.");
    const auto daemon = _core->getDaemonThread();
    if (!daemon) return kServerLog.fail(kMethod, "The server is not running.");
    clients = daemon->getClients();
    return true;
}

bool Server::getDiskInformation(std::string& path, unsigned long long& total,
                                unsigned long long& used, unsigned long long& free) {
    constexpr const char* kMethod = "getDiskInformation";
    if (!_core->requireInitialized(kMethod)) return false;
    const ArchiveManager* manager = getArchiveManager();
    if (!manager) return kServerLog.fail(kMethod, "The ArchiveManager is NULL");
    path = manager->getArchivesHome();
    // An empty home is the working directory.
    return FileUtilities::getDiskStatistics(path.empty() ? "." : path, total, used, free) ||
           kServerLog.fail(kMethod, "Failed to get disk statistics for " + path + ".");
}

bool Server::isArchiveOpen(const ArchiveID& archive) {
    return _core->requireRunning("isArchiveOpen") && _core->openArchives.contains(archive);
}

bool Server::isArchiveOpen(unsigned int archiveNumber) {
    return isArchiveOpen(ArchiveID(archiveNumber));
}

bool Server::mapArchiveToConduit(unsigned int& conduitNumber, const ArchiveID& archive) {
    return assign(conduitNumber, _core->recordings.conduitOf(archive));
}

bool Server::mapArchiveToConduit(unsigned int archiveNumber, unsigned int& conduitNumber) {
    return mapArchiveToConduit(conduitNumber, ArchiveID(archiveNumber));
}

bool Server::mapConduitToArchive(ArchiveID& archive, unsigned int conduitNumber) {
    return assign(archive, _core->recordings.archiveOf(conduitNumber));
}

bool Server::mapConduitToArchive(unsigned int conduitNumber, unsigned int& archiveNumber) {
    ArchiveID archive;
    return mapConduitToArchive(archive, conduitNumber) && archive.get(archiveNumber);
}

bool Server::getServiceStorage(ServiceStorage& storage, const std::string& serviceID) {
    const Service* service = getService(serviceID);
    if (!service) return false;
    service->getDataTables(storage.dataTables);
    storage.payloadArchive = service->getAnnotationPayloadArchive();
    return true;
}

bool Server::getConduitOffset(unsigned long long& offset, unsigned int conduitNumber) {
    const auto conduit = _core->conduits.lease(conduitNumber);
    return conduit && conduit->object->getOffset(offset);
}

}  // namespace quarnel::strell
