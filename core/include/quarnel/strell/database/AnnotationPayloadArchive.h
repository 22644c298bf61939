#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/DataSource.h"
#include "quarnel/strell/protocol/AnnotationAction.h"
#include "quarnel/strell/protocol/ArchiveID.h"

namespace quarnel::strell {

/// The base of the stores for the payloads of a service's `CREATE` and `MODIFY` actions; by itself
/// it refuses them all.
///
/// A payload row is addressed by ARCHIVE_ID, OFFSET and ANNOTATION_ID. A store that also keeps
/// `AnnotationAction::getNumber`, and finds its rows by that, tells apart several payloads of one
/// annotation at one offset, and loses none when the server is killed while offsets are shifted.
/// The action table calls under its lock, and passes the connection to use.
class QUARNEL_API AnnotationPayloadArchive {
public:
    enum PresenceEnum {
        PRESENT,     ///< There is a row, or the store cannot rule that out.
        ABSENT,      ///< The database has answered that there is none.
        UNREACHABLE  ///< The database has not answered.
    };

    /// `dataSource` is borrowed.
    explicit AnnotationPayloadArchive(DataSource* dataSource) : _dataSource(dataSource) {}
    AnnotationPayloadArchive(const AnnotationPayloadArchive&) = default;
    AnnotationPayloadArchive& operator=(const AnnotationPayloadArchive&) = default;
    virtual ~AnnotationPayloadArchive();

    /// Replaces the list by the tables that hold the rows.
    virtual void getTables(std::list<std::string>& tables);

    /// Fills the payload buffer of the action's annotation.
    virtual bool read(AnnotationAction* action, const ArchiveID& archiveID,
                      unsigned int connectionNumber);
    /// `text` came with the client's request, and may be ignored.
    virtual bool insert(AnnotationAction* action, const ArchiveID& archiveID,
                        unsigned int connectionNumber, const std::string& text);
    virtual bool remove(AnnotationAction* action, const ArchiveID& archiveID,
                        unsigned int connectionNumber);
    /// Subtracts `amount` from the offsets of all of the archive's rows.
    virtual bool adjust(const ArchiveID& archiveID, unsigned long long amount,
                        unsigned int connectionNumber);
    /// Moves the row to the action's offset, and stores the present payload in it.
    virtual bool update(AnnotationAction* action, const ArchiveID& archiveID,
                        unsigned long long previousOffset, unsigned int connectionNumber);

    /// Whether the rows are found by number. Otherwise `update` moves those of a dropped slice up
    /// to its end, one by one, before `adjust`.
    virtual bool findsByNumber() const { return false; }
    /// Asked after a failed `read`: only an action whose payload is `ABSENT` is deleted. The base
    /// looks for any row of the annotation in the tables of `getTables`.
    virtual PresenceEnum find(const AnnotationAction& action, const ArchiveID& archiveID,
                              unsigned int connectionNumber);

protected:
    friend class AnnotationActionArchive;

    /// Does `read` for many actions of an archive at once, and strikes those out of the list that
    /// it has filled. The base leaves all to `read`.
    virtual void readAll(std::list<AnnotationAction*>& actions, const ArchiveID& archiveID,
                         unsigned int connectionNumber);
    /// Likewise with `remove`.
    virtual void removeAll(std::list<AnnotationAction*>& actions, const ArchiveID& archiveID,
                           unsigned int connectionNumber);

    DataSource* _dataSource;
};

}  // namespace quarnel::strell
