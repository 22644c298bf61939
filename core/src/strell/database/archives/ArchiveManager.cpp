#include "quarnel/strell/database/ArchiveManager.h"

#include <array>
#include <cstdio>
#include <ctime>

#include "core/src/strell/database/StoreConnection.h"
#include "core/src/strell/database/archives/PendingCuts.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/query/SqlText.h"
#include "core/src/strell/query/TextSearch.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/strell/database/AnnotationManager.h"

namespace quarnel::strell {

namespace {

constexpr char kColumns[] = "FILENAME, SERVICE_ID, DESCRIPTION, DATE_TIME_CREATED, ID";
constexpr unsigned int kTimeColumn = 3;
constexpr unsigned int kIDColumn = 4;
constexpr unsigned int kLastCounter = 999;
constexpr ClassLog kLog{"ArchiveManager"};

std::string withoutTrailingSeparator(std::string directory) {
    if (directory != "/" && (directory.ends_with('/') || directory.ends_with('\\'))) {
        directory.pop_back();
    }
    return directory;
}

std::string quoted(const ArchiveID& id) {
    return id.getType() == ArchiveID::UUID_ID ? '\'' + id.toString() + '\'' : id.toString();
}

std::string describeMissingFile(const ArchiveInformation& archive, const std::string& id) {
    return "Failed to verify the existence of the sliced file (" + archive.getFilename() +
           ") for the archive with ID = " + id + '.';
}

bool readID(const ResultSet& row, ArchiveID::TypeEnum type, ArchiveID& id) {
    if (type == ArchiveID::UUID_ID) {
        UUID uuid;
        bool isNull = false;
        if (!row.getUUID(uuid, isNull, kIDColumn)) return false;
        id.set(uuid);
    } else {
        long long number = 0;
        if (!readValue(row, kIDColumn, number)) return false;
        id.set(static_cast<unsigned int>(number));
    }
    return true;
}

}  // namespace

ArchiveManager::ArchiveManager(ArchiveHost* server) : _server(server) {}

ArchiveManager::~ArchiveManager() = default;

bool ArchiveManager::initialize(const std::string& archivesHome, DataSource* dataSource,
                                const std::string& tableName, ArchiveID::TypeEnum archiveIDType) {
    std::unique_lock lock(_mutex);
    _connection.reset();
    _archivesHome = withoutTrailingSeparator(archivesHome);
    _tableName = tableName;
    _archiveIDType = archiveIDType;

    if (!dataSource) return kLog.fail("initialize", "DataSource is NULL.");
    if (!isPlainIdentifier(tableName)) return kLog.fail("initialize", "Invalid table name.");
    auto connection = std::make_unique<StoreConnection>(*dataSource, "ArchiveManager");
    if (!connection->connect()) return kLog.fail("initialize", "Failed to connect to data source.");
    FileUtilities::createDirectory(_archivesHome);
    if (!isHomeWritable()) {
        return kLog.fail("initialize", "Unable to create file in " + _archivesHome + '.');
    }

    _connection = std::move(connection);
    lock.unlock();
    std::list<ArchiveInformation> archives;
    if (getArchives(archives)) return true;
    lock.lock();
    _connection.reset();
    return false;
}

bool ArchiveManager::isHomeWritable() {
    const std::string name = getNewArchiveFilename("ArchiveManager", "tmp", _archivesHome);
    std::FILE* file = std::fopen(name.c_str(), "wb");
    if (!file) return false;
    std::fclose(file);
    std::remove(name.c_str());
    return true;
}

bool ArchiveManager::isReady(const char* method) const {
    return _connection || kLog.fail(method, "The ArchiveManager is not initialized.");
}

bool ArchiveManager::isReadyFor(const char* method, const ArchiveID& id) const {
    return isReady(method) &&
           (id.getType() == _archiveIDType ||
            kLog.fail(method,
                      "The archive ID type does not match the type used by the ArchiveManager."));
}

ResultSet* ArchiveManager::execute(const std::string& sql, const Values& values) {
    return _connection ? _connection->execute(sql, values).release() : nullptr;
}

bool ArchiveManager::open(Archive& archive) {
    const std::lock_guard lock(_filesMutex);
    return archive.open();
}

bool ArchiveManager::open(MediaSource& source) {
    const std::lock_guard lock(_filesMutex);
    return source.open();
}

// Creating

std::string ArchiveManager::getNewArchiveFilename(const std::string& serviceID,
                                                  const std::string& extension,
                                                  const std::string& directory) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    std::array<char, 32> time{};
    std::strftime(time.data(), time.size(), "-%m%d%Y-%H%M%S.", &local);

    const std::string bareExtension = extension.substr(extension.starts_with('.') ? 1 : 0);
    return (directory.empty() ? "" : directory + '/') + serviceID + time.data() +
           (bareExtension.empty() ? "arc" : bareExtension);
}

std::string ArchiveManager::getNewArchiveFilename(const std::string& serviceID,
                                                  const std::string& extension,
                                                  const std::string& directory,
                                                  unsigned int counter) {
    std::string name = getNewArchiveFilename(serviceID, extension, directory);
    return name.insert(std::min(name.rfind('.'), name.size()), '-' + std::to_string(counter));
}

bool ArchiveManager::chooseFilename(ArchiveInformation& information, const std::string& extension,
                                    const std::string& directory) {
    const std::string serviceID = information.getServiceID();
    for (unsigned int counter = 0; counter <= kLastCounter; ++counter) {
        information.setFilename(
            counter == 0 ? getNewArchiveFilename(serviceID, extension, directory)
                         : getNewArchiveFilename(serviceID, extension, directory, counter));
        if (ArchiveInformation onDisk = information; Archive::exists(onDisk)) continue;

        // An archive has only its row until its recording starts.
        const Rows rows = _connection->execute(
            "SELECT ID FROM " + _tableName + " WHERE FILENAME = ?", {information.getFilename()});
        if (!rows) return kLog.fail("newArchive", "Unable to assign ID for new archive.");
        if (rows->isEmpty()) return true;
    }
    return kLog.fail(
        "newArchive",
        "Unable to create a unique filename for the archive.  Last filename tried was '" +
            information.getFilename() + "'.");
}

bool ArchiveManager::insertRow(ArchiveInformation& information) {
    Values values = {information.getFilename(), information.getServiceID(),
                     information.getDescription(), Timestamp()};
    std::string sql = "INSERT INTO " + _tableName;
    if (_archiveIDType == ArchiveID::UUID_ID) {
        UUID uuid;
        uuid.setRandom();
        values.emplace_back(uuid.toString());
        sql += std::string(" (") + kColumns + ") VALUES (?, ?, ?, ?, ?)";
    } else {
        sql += " (FILENAME, SERVICE_ID, DESCRIPTION, DATE_TIME_CREATED) VALUES (?, ?, ?, ?)";
    }
    if (!_connection->execute(sql, values)) return false;

    const Rows rows = _connection->execute(
        std::string("SELECT ") + kColumns + " FROM " + _tableName + " WHERE FILENAME = ?",
        {information.getFilename()});
    return rows && readRow(*rows, information);
}

bool ArchiveManager::newArchive(ArchiveInformation& information,
                                const std::string& archiveExtension, const std::string& directory,
                                bool useMasterFile) {
    const std::lock_guard lock(_mutex);
    if (!isReady("newArchive") ||
        !chooseFilename(information, useMasterFile ? "xml" : archiveExtension,
                        withoutTrailingSeparator(directory))) {
        return false;
    }

    const std::string filename = information.getFilename();
    const auto giveUp = [&](const std::string& message) {
        _connection->execute("DELETE FROM " + _tableName + " WHERE FILENAME = ?", {filename});
        return kLog.fail("newArchive", message);
    };
    if (!insertRow(information)) return giveUp("Unable to assign ID for new archive.");
    if (Archive::exists(information)) {
        return giveUp("Archive with filename " + filename + " already exists.");
    }

    const std::lock_guard filesLock(_filesMutex);
    Archive trial;
    useMasterFile ? trial.initialize(information, archiveExtension) : trial.initialize(information);
    if (!trial.open()) return giveUp("Archive initialization failed.");
    remove(trial);
    kLog.note("newArchive", "New Archive with filename " + filename + " created successfully.");
    return true;
}

// Reading and describing

bool ArchiveManager::readRow(ResultSet& row, ArchiveInformation& information) const {
    if (!readValues(row, information._filename, information._serviceID, information._description) ||
        !readID(row, _archiveIDType, information._id)) {
        return false;
    }
    if (!row.getTimestamp(kTimeColumn, information._timestamp.emplace())) {
        information.unsetTimestamp();
    }
    return true;
}

bool ArchiveManager::selectArchives(const char* method, std::list<ArchiveInformation>& archives,
                                    const std::string& condition, const Values& values) {
    const std::string sql =
        std::string("SELECT ") + kColumns + " FROM " + _tableName + condition + " ORDER BY ID ASC";
    const Rows rows = _connection->execute(sql, values);
    const auto append = [&](ResultSet& row) { return readRow(row, archives.emplace_back()); };
    return (rows && forEachRow(*rows, append)) ||
           kLog.fail(method, "Retrieval from DataSource failed." + (condition.empty() ? "" : sql));
}

/// Takes no lock: looking at the files of very many archives takes seconds.
void ArchiveManager::appendExisting(const char* method, std::list<ArchiveInformation>& archives,
                                    std::list<ArchiveInformation> stored) {
    stored.remove_if([&](ArchiveInformation& archive) {
        if (Archive::exists(archive)) return false;
        kLog.note(method, describeMissingFile(archive, archive.getID().toString()) +
                              " This archive will not be included in the result list.");
        return true;
    });
    archives.splice(archives.end(), stored);
}

bool ArchiveManager::getArchives(std::list<ArchiveInformation>& archives) {
    constexpr char kMethod[] = "getArchives";
    archives.clear();
    std::list<ArchiveInformation> stored;
    std::unique_lock lock(_mutex);
    if (!isReady(kMethod) || !selectArchives(kMethod, stored, "", {})) return false;
    lock.unlock();
    appendExisting(kMethod, archives, std::move(stored));
    return true;
}

bool ArchiveManager::queryDescriptions(std::list<ArchiveInformation>& archives,
                                       const std::string& description, bool exactMatch) {
    constexpr char kMethod[] = "queryDescriptions";
    std::list<ArchiveInformation> stored;
    std::unique_lock lock(_mutex);
    if (!isReady(kMethod)) return false;
    const TextSearch search('%' + description + '%', _connection->dataSource().getDBMSType());
    if (!selectArchives(kMethod, stored,
                        std::string(" WHERE DESCRIPTION") + (exactMatch ? " = ?" : search.sql),
                        {exactMatch ? description : search.pattern})) {
        return false;
    }
    lock.unlock();
    appendExisting(kMethod, archives, std::move(stored));
    return true;
}

bool ArchiveManager::getArchive(const ArchiveID& id, ArchiveInformation& information) {
    const std::lock_guard lock(_mutex);
    if (!isReadyFor("getArchive", id)) return false;
    const Rows rows = _connection->execute(
        std::string("SELECT ") + kColumns + " FROM " + _tableName + " WHERE ID = ?", {toValue(id)});
    if (!rows || !readRow(*rows, information)) {
        return kLog.fail("getArchive",
                         "Could not find archive entry in database with ID = " + quoted(id) + '.');
    }
    return Archive::exists(information) ||
           kLog.fail("getArchive", describeMissingFile(information, quoted(id)));
}

bool ArchiveManager::getArchive(unsigned int id, ArchiveInformation& information) {
    return getArchive(ArchiveID(id), information);
}

bool ArchiveManager::updateDescription(const ArchiveID& id, const std::string& description) {
    const std::lock_guard lock(_mutex);
    if (!isReadyFor("updateDescription", id)) return false;
    const std::string select = "SELECT ID FROM " + _tableName + " WHERE ID = ?";
    if (const Rows rows = _connection->execute(select, {toValue(id)}); rows && rows->isEmpty()) {
        return kLog.fail("updateDescription", "There is no archive with ID = " + quoted(id) + '.');
    }
    return _connection->execute("UPDATE " + _tableName + " SET DESCRIPTION = ? WHERE ID = ?",
                                {description, toValue(id)}) ||
           kLog.fail("updateDescription", "Failed to update data source.");
}

bool ArchiveManager::updateDescription(unsigned int id, const std::string& description) {
    return updateDescription(ArchiveID(id), description);
}

// Removing

bool ArchiveManager::mayRemove(const ArchiveInformation& information) {
    constexpr char kMethod[] = "removeArchive";
    if (!isReady(kMethod)) return false;
    if (!_server) return kLog.fail(kMethod, "Server is NULL");
    if (unsigned int conduit = 0; _server->mapArchiveToConduit(conduit, information.getID())) {
        return kLog.fail(kMethod,
                         "The Archive is currently open by a ServerConduit and cannot be removed.");
    }
    if (_server->isArchiveOpen(information.getID())) {
        return kLog.fail(kMethod,
                         "The Archive is currently open for delivery and cannot be removed.");
    }
    if (ArchiveHost::ServiceStorage storage;
        !_server->getServiceStorage(storage, information.getServiceID())) {
        return kLog.fail(kMethod, "The associated Service is not loaded.  Load Service '" +
                                      information.getServiceID() + "' first.");
    }
    return isReadyFor(kMethod, information.getID());
}

bool ArchiveManager::removeArchive(ArchiveInformation& information) {
    Archive archive;
    return archive.initialize(information) && removeArchive(archive);
}

bool ArchiveManager::removeArchive(Archive& archive) {
    constexpr char kMethod[] = "removeArchive";
    ArchiveInformation information;
    if (!archive.getArchiveInformation(information)) {
        return kLog.fail(kMethod, "The Archive is not initialized.");
    }

    std::unique_lock lock(_mutex);
    if (!mayRemove(information)) return false;
    const auto removeRow = [&] {
        return _connection->execute("DELETE FROM " + _tableName + " WHERE ID = ?",
                                    {toValue(information.getID())}) != nullptr;
    };
    // On a full disk, a database needs the room of the files to write even that.
    const bool needsRoom = !removeRow();
    if (needsRoom && _connection->lastError() != DataSource::STORAGE_FULL) {
        return kLog.fail(kMethod, "Failed to update data source.");
    }
    std::unique_lock filesLock(_filesMutex);
    PendingCuts(information.getFilename()).clear();
    const bool isGone = remove(archive);
    filesLock.unlock();
    if (needsRoom && !removeRow()) {
        return kLog.fail(kMethod,
                         "The Archive's files have been removed, but not its database entry.");
    }
    if (!isGone) {
        kLog.note(
            kMethod,
            "Failed to remove the Archive's SlicedFile. The Archive has been removed from the "
            "database and is no longer managed by the ArchiveManager.  The Archive's SlicedFile "
            "needs to be manually removed.");
    }
    lock.unlock();

    // Nobody annotates the archive from here on.
    if (auto* annotations = _server->getAnnotationManager()) {
        annotations->forget(information.getID());
    }
    lock.lock();
    removeArchiveData(information);
    lock.unlock();
    kLog.note(kMethod, "Archive with filename " + information.getFilename() + " removed.");
    return true;
}

bool ArchiveManager::removeArchiveData(ArchiveInformation& information) {
    ArchiveHost::ServiceStorage storage;
    if (!_connection || !_server ||
        !_server->getServiceStorage(storage, information.getServiceID())) {
        return false;
    }

    std::list<std::string> tables = storage.dataTables;
    if (const AnnotationManager* annotations = _server->getAnnotationManager()) {
        if (const auto* actions = annotations->getAnnotationActionArchive()) {
            tables.push_back(actions->getTableName());
        }
    }
    if (storage.payloadArchive) {
        std::list<std::string> payloadTables;
        storage.payloadArchive->getTables(payloadTables);
        tables.splice(tables.end(), payloadTables);
    }

    for (const std::string& table : tables) {
        if (!isPlainIdentifier(table)) continue;
        _connection->execute("DELETE FROM " + table + " WHERE ARCHIVE_ID = ?",
                             {toValue(information.getID())});
    }
    return true;
}

bool ArchiveManager::removeArchiveSlice(unsigned long long& removedLength, Archive& archive) {
    constexpr char kMethod[] = "removeArchiveSlice";
    ArchiveInformation information;
    if (!archive.getArchiveInformation(information)) {
        return kLog.fail(kMethod, "The Archive is not initialized.");
    }
    if (!archive.isOpen()) return kLog.fail(kMethod, "The Archive is not open.");
    if (archive.getNumberOfSlices() < 2) {
        return kLog.fail(kMethod, "The Archive must have at least two slices.");
    }

    // The database may be busy, and a recording does not wait for it.
    const std::lock_guard lock(_filesMutex);
    if (!isReady(kMethod)) return false;
    if (!_server) return kLog.fail(kMethod, "Server is NULL");
    if (_server->isArchiveOpen(information.getID())) {
        return kLog.fail(kMethod, "The Archive is currently open for delivery.");
    }
    const auto removeFirst = [&](unsigned long long& length) {
        const bool isGone = archive.removeSlice(removedLength);
        length = removedLength;
        return isGone;
    };
    AnnotationManager* annotations = _server->getAnnotationManager();
    const bool isGone = annotations ? annotations->cutArchive(information, removeFirst)
                                    : removeFirst(removedLength);
    return isGone || kLog.fail(kMethod, "Failed to remove slice.");
}

}  // namespace quarnel::strell
