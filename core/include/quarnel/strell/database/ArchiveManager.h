#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/DataSource.h"
#include "quarnel/strell/database/Archive.h"
#include "quarnel/strell/database/ArchiveHost.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

class StoreConnection;

/// Keeps a server's archives: their rows in the archive table and their files. Safe to share
/// between threads. Failures are logged; a lost database connection is made anew.
class QUARNEL_API ArchiveManager {
public:
    /// `server` is borrowed. Without one nothing can be removed.
    explicit ArchiveManager(ArchiveHost* server);
    virtual ~ArchiveManager();

    /// Creates `archivesHome` and proves that it and the table, which must exist, can be used.
    /// The archives' file names begin with it as it stands, so a relative one stands for another
    /// folder when the working directory changes. `dataSource` is borrowed and must outlive the
    /// manager.
    virtual bool initialize(const std::string& archivesHome, DataSource* dataSource,
                            const std::string& tableName, ArchiveID::TypeEnum archiveIDType);

    std::string getArchivesHome() const { return _archivesHome; }
    std::string getTableName() const { return _tableName; }
    ArchiveID::TypeEnum getArchiveIDType() const { return _archiveIDType; }
    /// Whether the server removes an archive that a recording left empty; true at first.
    bool getEmptyArchiveRemovalEnabled() const { return _emptyArchiveRemoval; }
    void setEmptyArchiveRemovalEnabled(bool enabled) { _emptyArchiveRemoval = enabled; }

    /// Takes the service ID and the description from `information`, and fills in the ID, a file
    /// name of its own and the creation time. The files appear when the archive is opened.
    virtual bool newArchive(ArchiveInformation& information, const std::string& archiveExtension,
                            const std::string& directory, bool useMasterFile);

    /// False also while the archive has no file.
    virtual bool getArchive(const ArchiveID& id, ArchiveInformation& information);
    virtual bool getArchive(unsigned int id, ArchiveInformation& information);
    /// Replaces the list by all archives that have a file, in the order of their IDs.
    virtual bool getArchives(std::list<ArchiveInformation>& archives);
    /// Appends. Unless `exactMatch`, the text may stand anywhere and in either case, and "%" and
    /// "_" are wildcards.
    virtual bool queryDescriptions(std::list<ArchiveInformation>& archives,
                                   const std::string& description, bool exactMatch);

    virtual bool updateDescription(const ArchiveID& id, const std::string& description);
    virtual bool updateDescription(unsigned int id, const std::string& description);

    /// Deletes the row, the files, the annotations and the service's rows of an archive that is
    /// neither being recorded nor delivered. When the row cannot be deleted, nothing is.
    virtual bool removeArchive(Archive& archive);
    virtual bool removeArchive(ArchiveInformation& information);
    /// Deletes the oldest slice, but never the only one, of an open archive that is not being
    /// delivered. Its annotations move back by `removedLength` bytes: at once for all who ask the
    /// `AnnotationManager`, and soon in the database, for which this does not wait.
    virtual bool removeArchiveSlice(unsigned long long& removedLength, Archive& archive);

    /// Each opens at a moment when no archive is being created or removed.
    bool open(Archive& archive);
    bool open(MediaSource& source);

protected:
    // These take no lock: the manager calls them while it holds its own.

    /// Deletes the rows that other tables hold for the archive.
    virtual bool removeArchiveData(ArchiveInformation& information);
    /// "directory/serviceID-MMDDYYYY-HHMMSS.extension", in local time.
    virtual std::string getNewArchiveFilename(const std::string& serviceID,
                                              const std::string& extension,
                                              const std::string& directory);
    /// The same with "-counter" before the extension.
    virtual std::string getNewArchiveFilename(const std::string& serviceID,
                                              const std::string& extension,
                                              const std::string& directory, unsigned int counter);
    /// The caller gives the result back to the data source.
    ResultSet* execute(const std::string& sql, const std::vector<DataSource::Value>& values = {});
    bool remove(Archive& archive) { return archive.remove(); }

private:
    bool isReady(const char* method) const;
    bool isReadyFor(const char* method, const ArchiveID& id) const;
    bool isHomeWritable();
    bool selectArchives(const char* method, std::list<ArchiveInformation>& archives,
                        const std::string& condition, const std::vector<DataSource::Value>& values);
    void appendExisting(const char* method, std::list<ArchiveInformation>& archives,
                        std::list<ArchiveInformation> stored);
    bool readRow(ResultSet& row, ArchiveInformation& information) const;
    bool chooseFilename(ArchiveInformation& information, const std::string& extension,
                        const std::string& directory);
    bool insertRow(ArchiveInformation& information);
    bool mayRemove(const ArchiveInformation& information);

    ArchiveHost* const _server;
    std::mutex _mutex;       ///< For the connection.
    std::mutex _filesMutex;  ///< For creating, removing and opening files. Taken last.
    std::unique_ptr<StoreConnection> _connection;  ///< Null until initialized.
    std::string _archivesHome;
    std::string _tableName;
    ArchiveID::TypeEnum _archiveIDType = ArchiveID::NUMERIC_ID;
    std::atomic<bool> _emptyArchiveRemoval = true;
};

}  // namespace quarnel::strell
