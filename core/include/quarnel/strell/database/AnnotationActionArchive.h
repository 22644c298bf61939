#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/DataSource.h"
#include "quarnel/strell/database/AnnotationPayloadArchive.h"

namespace quarnel::strell {

class ActionTable;

/// Stores the annotation actions of all archives in one table, and their payloads in the payload
/// store that each call is given, which may be null. Safe to share between threads.
///
/// An action that has no number, because it did not come from this table, stands for the first
/// stored one of its annotation and event at that offset.
class QUARNEL_API AnnotationActionArchive {
public:
    /// `dataSource` is borrowed and must outlive this object. The table must exist.
    AnnotationActionArchive(DataSource* dataSource, const std::string& tableName);
    virtual ~AnnotationActionArchive();

    std::string getTableName() const { return _tableName; }

    /// Loads an archive's actions, in order, into an empty list; the caller frees them. An action
    /// whose payload is gone is deleted; one whose payload cannot be read is left out and kept.
    virtual bool initialize(const ArchiveID& archiveID, unsigned int& nextAnnotationID,
                            std::list<AnnotationAction*>& actions,
                            AnnotationPayloadArchive* payloadArchive);
    /// Numbers and stores the action: with its payload, or not at all.
    virtual bool insert(const ArchiveID& archiveID, AnnotationAction* action,
                        AnnotationPayloadArchive* payloadArchive, const std::string& text);
    virtual bool remove(const ArchiveID& archiveID, AnnotationAction* action,
                        AnnotationPayloadArchive* payloadArchive);
    /// Moves all of an archive's actions back by `amount` bytes, but not below 0.
    virtual bool adjust(const ArchiveID& archiveID, unsigned long long amount,
                        AnnotationPayloadArchive* payloadArchive);
    /// Rewrites the action that is stored at `previousOffset`, also to another event; a failure
    /// leaves it as it was. Its payload stays when `action` has none.
    virtual bool update(const ArchiveID& archiveID, AnnotationAction* action,
                        unsigned long long previousOffset,
                        AnnotationPayloadArchive* payloadArchive);

private:
    friend class AnnotationManager;
    friend class ArchiveAnnotations;

    /// Does `remove` for many actions at once.
    bool removeAll(const ArchiveID& archiveID, const std::list<AnnotationAction*>& actions,
                   AnnotationPayloadArchive* payloadArchive);
    /// Rewrites actions that have numbers. Their payloads stay.
    bool updateAll(const ArchiveID& archiveID, const std::vector<const AnnotationAction*>& actions);

    /// Runs `changes`, which call the operations above, as one transaction: when they are false,
    /// none of them takes effect. Other threads can load archives meanwhile.
    bool transact(const std::function<bool()>& changes);

    /// Both give nothing on failure. The last offset of an archive without actions is 0.
    std::optional<unsigned long long> getLastOffset(const ArchiveID& archiveID);
    std::optional<bool> hasActionAt(const ArchiveID& archiveID, unsigned long long offset);

    /// While it rests, `initialize` fails, also where it has already begun.
    void setResting(bool isResting) { _isResting = isResting; }
    bool isResting() const { return _isResting; }

    enum class PayloadLoad { Loaded, LeftOut, Failed };

    bool loadPayloads(ActionTable& table, const ArchiveID& archiveID,
                      std::vector<AnnotationAction::Owner>& actions,
                      AnnotationPayloadArchive& payloadArchive);
    PayloadLoad loadPayload(ActionTable& table, const ArchiveID& archiveID,
                            AnnotationAction& action, AnnotationPayloadArchive& payloadArchive);
    bool updateWithPayload(const ArchiveID& archiveID, AnnotationAction& action,
                           AnnotationAction* previous, unsigned long long previousOffset,
                           AnnotationPayloadArchive& payloadArchive);
    bool removeAction(const ArchiveID& archiveID, AnnotationAction& action,
                      AnnotationPayloadArchive* payloadArchive);

    const std::string _tableName;
    std::atomic<bool> _isResting = false;
    std::recursive_mutex _writeMutex;     ///< Also held through a transaction.
    std::mutex _payloadMutex;             ///< Taken last, for as long as a payload store is used.
    std::unique_ptr<ActionTable> _table;  ///< Null without a data source or a valid name.
};

}  // namespace quarnel::strell
