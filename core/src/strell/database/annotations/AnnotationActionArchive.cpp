#include "quarnel/strell/database/AnnotationActionArchive.h"

#include <algorithm>
#include <set>

#include "core/src/strell/database/annotations/ActionTable.h"
#include "core/src/strell/protocol/Log.h"
#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

namespace {

constexpr std::ptrdiff_t kPayloadPortion = 5000;

constexpr OperationLog kLog{"AnnotationActionArchive", "initialize"};

bool hasPayloadRow(const AnnotationAction& action) {
    return action.getEventID() == AnnotationAction::CREATE ||
           action.getEventID() == AnnotationAction::MODIFY;
}

bool carriesPayload(const AnnotationAction& action) {
    return hasPayloadRow(action) && action.getAnnotation()->getPayload();
}

bool isComplete(const AnnotationAction* action) {
    return action && action->getAnnotation();
}

}  // namespace

AnnotationActionArchive::AnnotationActionArchive(DataSource* dataSource,
                                                 const std::string& tableName)
    : _tableName(tableName) {
    if (dataSource && isPlainIdentifier(tableName)) {
        _table = std::make_unique<ActionTable>(*dataSource, tableName);
    }
}

AnnotationActionArchive::~AnnotationActionArchive() = default;

bool AnnotationActionArchive::initialize(const ArchiveID& archiveID, unsigned int& nextAnnotationID,
                                         std::list<AnnotationAction*>& actions,
                                         AnnotationPayloadArchive* payloadArchive) {
    if (!isPlainIdentifier(_tableName)) return kLog.fail("Invalid table name.");
    if (!_table) return kLog.fail("Data source is NULL.");
    if (!actions.empty()) return kLog.fail("AnnotationAction list must be initially empty.");
    if (_isResting) return kLog.fail("The server is stopping.");

    // With a connection of its own, a long history holds up nobody else.
    ActionTable table(_table->connection().dataSource(), _tableName);
    if (!table.connection().connect()) return kLog.fail("Unable to connect to the data source.");
    table.addNumbers();
    const auto next = table.nextAnnotationID(archiveID);
    if (!next) return kLog.fail("Failed to get next annotation action number.");
    auto stored = table.selectAll(archiveID, _isResting);
    if (!stored) return kLog.fail("Query failed.");

    if (payloadArchive && !loadPayloads(table, archiveID, *stored, *payloadArchive)) {
        return kLog.fail("Query failed.");
    }

    nextAnnotationID = *next;
    for (AnnotationAction::Owner& action : *stored) actions.push_back(action.release());
    return true;
}

/// Drops the actions that are left out.
bool AnnotationActionArchive::loadPayloads(ActionTable& table, const ArchiveID& archiveID,
                                           std::vector<AnnotationAction::Owner>& actions,
                                           AnnotationPayloadArchive& payloadArchive) {
    std::vector<AnnotationAction*> unread;
    for (const AnnotationAction::Owner& action : actions) {
        action->getAnnotation()->setPayload(new Buffer);
        if (hasPayloadRow(*action)) unread.push_back(action.get());
    }
    std::ranges::sort(unread, {}, &AnnotationAction::getNumber);

    std::set<const AnnotationAction*> leftOut;
    for (auto begin = unread.begin(); begin != unread.end();) {
        if (_isResting) return false;
        // In portions, between which others can use the payload store.
        const auto end = begin + std::min(kPayloadPortion, unread.end() - begin);
        std::list<AnnotationAction*> portion(begin, end);
        begin = end;
        std::unique_lock lock(_payloadMutex);
        payloadArchive.readAll(portion, archiveID, table.connection().number());
        lock.unlock();
        for (AnnotationAction* action : portion) {
            if (_isResting) return false;
            const PayloadLoad outcome = loadPayload(table, archiveID, *action, payloadArchive);
            if (outcome == PayloadLoad::Failed) return false;
            if (outcome == PayloadLoad::LeftOut) leftOut.insert(action);
        }
    }
    std::erase_if(actions, [&](const auto& action) { return leftOut.contains(action.get()); });
    return true;
}

AnnotationActionArchive::PayloadLoad AnnotationActionArchive::loadPayload(
    ActionTable& table, const ArchiveID& archiveID, AnnotationAction& action,
    AnnotationPayloadArchive& payloadArchive) {
    const auto read = [&] {
        const std::lock_guard lock(_payloadMutex);
        return payloadArchive.read(&action, archiveID, table.connection().number());
    };
    if (read()) return PayloadLoad::Loaded;

    // A payload store cannot replace a lost connection; any statement of the table does.
    if (!table.find(archiveID, action, action.getOffset())) return PayloadLoad::Failed;
    std::unique_lock lock(_payloadMutex);
    const auto presence = payloadArchive.find(action, archiveID, table.connection().number());
    lock.unlock();
    if (presence == AnnotationPayloadArchive::UNREACHABLE) return PayloadLoad::Failed;
    if (presence == AnnotationPayloadArchive::ABSENT) {
        remove(archiveID, &action, &payloadArchive);
        return PayloadLoad::LeftOut;
    }
    if (read()) return PayloadLoad::Loaded;
    kLog.fail("Left out an action of annotation " +
              std::to_string(action.getAnnotation()->getID()) + ", whose payload is unreadable.");
    return PayloadLoad::LeftOut;
}

bool AnnotationActionArchive::insert(const ArchiveID& archiveID, AnnotationAction* action,
                                     AnnotationPayloadArchive* payloadArchive,
                                     const std::string& text) {
    if (!_table || !isComplete(action) || (carriesPayload(*action) && !payloadArchive)) {
        return false;
    }

    const std::lock_guard lock(_writeMutex);
    const std::lock_guard payloadLock(_payloadMutex);
    if (!_table->insert(archiveID, *action)) return false;
    if (!carriesPayload(*action) ||
        payloadArchive->insert(action, archiveID, _table->connection().number(), text)) {
        return true;
    }
    removeAction(archiveID, *action, payloadArchive);
    return false;
}

bool AnnotationActionArchive::update(const ArchiveID& archiveID, AnnotationAction* action,
                                     unsigned long long previousOffset,
                                     AnnotationPayloadArchive* payloadArchive) {
    if (!_table || !isComplete(action) || (carriesPayload(*action) && !payloadArchive)) {
        return false;
    }

    const std::lock_guard lock(_writeMutex);
    const std::lock_guard payloadLock(_payloadMutex);
    const auto found =
        _table->find(archiveID, *action, previousOffset, ActionTable::Match::AnyEvent);
    if (!found) return false;
    AnnotationAction* previous = found->get();
    if (previous) action->setNumber(previous->getNumber());

    // At every moment the row that is stored has a payload, if its event calls for one.
    const bool hadPayload = !previous || hasPayloadRow(*previous);
    if (carriesPayload(*action) && hadPayload) {
        return updateWithPayload(archiveID, *action, previous, previousOffset, *payloadArchive);
    }
    if (hasPayloadRow(*action) && !hadPayload && payloadArchive &&
        !payloadArchive->insert(action, archiveID, _table->connection().number(), "")) {
        return false;
    }
    if (!_table->update(archiveID, *action, previousOffset)) return false;
    if (previous && hadPayload && !hasPayloadRow(*action) && payloadArchive) {
        payloadArchive->remove(previous, archiveID, _table->connection().number());
    }
    return true;
}

bool AnnotationActionArchive::updateWithPayload(const ArchiveID& archiveID,
                                                AnnotationAction& action,
                                                AnnotationAction* previous,
                                                unsigned long long previousOffset,
                                                AnnotationPayloadArchive& payloadArchive) {
    const auto connection = [this] { return _table->connection().number(); };
    if (previous) previous->getAnnotation()->setPayload(new Buffer);
    const bool canUndo = previous && payloadArchive.read(previous, archiveID, connection());

    // The payload goes first. An action that moves to a cut takes over the content of later ones,
    // and a kill in between must not leave it behind them with its old content.
    if (!payloadArchive.update(&action, archiveID, previousOffset, connection())) return false;
    if (_table->update(archiveID, action, previousOffset)) return true;
    if (canUndo) payloadArchive.update(previous, archiveID, action.getOffset(), connection());
    return false;
}

bool AnnotationActionArchive::remove(const ArchiveID& archiveID, AnnotationAction* action,
                                     AnnotationPayloadArchive* payloadArchive) {
    if (!_table || !isComplete(action)) return false;

    const std::lock_guard lock(_writeMutex);
    const std::lock_guard payloadLock(_payloadMutex);
    if (action->getNumber() == 0) {
        const auto found = _table->find(archiveID, *action, action->getOffset());
        if (!found) return false;
        if (*found) action->setNumber((*found)->getNumber());
    }
    return removeAction(archiveID, *action, payloadArchive);
}

bool AnnotationActionArchive::removeAction(const ArchiveID& archiveID, AnnotationAction& action,
                                           AnnotationPayloadArchive* payloadArchive) {
    if (!_table->remove(archiveID, action)) return false;
    return !payloadArchive || !hasPayloadRow(action) ||
           payloadArchive->remove(&action, archiveID, _table->connection().number());
}

bool AnnotationActionArchive::removeAll(const ArchiveID& archiveID,
                                        const std::list<AnnotationAction*>& actions,
                                        AnnotationPayloadArchive* payloadArchive) {
    const std::lock_guard lock(_writeMutex);
    bool allRemoved = true;
    std::vector<unsigned int> numbers;
    std::list<AnnotationAction*> payloads;
    for (AnnotationAction* action : actions) {
        if (!_table || action->getNumber() == 0) {
            allRemoved &= remove(archiveID, action, payloadArchive);
            continue;
        }
        numbers.push_back(action->getNumber());
        if (payloadArchive && hasPayloadRow(*action)) payloads.push_back(action);
    }
    if (numbers.empty()) return allRemoved;
    if (!_table->removeAll(archiveID, numbers)) return false;
    if (payloads.empty()) return allRemoved;

    const std::lock_guard payloadLock(_payloadMutex);
    const unsigned int connection = _table->connection().number();
    payloadArchive->removeAll(payloads, archiveID, connection);
    for (AnnotationAction* action : payloads) {
        allRemoved &= payloadArchive->remove(action, archiveID, connection);
    }
    return allRemoved;
}

bool AnnotationActionArchive::updateAll(const ArchiveID& archiveID,
                                        const std::vector<const AnnotationAction*>& actions) {
    const std::lock_guard lock(_writeMutex);
    return actions.empty() || (_table && _table->updateAll(archiveID, actions));
}

bool AnnotationActionArchive::adjust(const ArchiveID& archiveID, unsigned long long amount,
                                     AnnotationPayloadArchive* payloadArchive) {
    if (!_table) return false;

    const std::lock_guard lock(_writeMutex);
    if (!_table->shift(archiveID, amount)) return false;
    const std::lock_guard payloadLock(_payloadMutex);
    return !payloadArchive ||
           payloadArchive->adjust(archiveID, amount, _table->connection().number());
}

std::optional<unsigned long long> AnnotationActionArchive::getLastOffset(
    const ArchiveID& archiveID) {
    const std::lock_guard lock(_writeMutex);
    return _table ? _table->lastOffset(archiveID) : std::nullopt;
}

std::optional<bool> AnnotationActionArchive::hasActionAt(const ArchiveID& archiveID,
                                                         unsigned long long offset) {
    const std::lock_guard lock(_writeMutex);
    return _table ? _table->hasActionAt(archiveID, offset) : std::nullopt;
}

bool AnnotationActionArchive::transact(const std::function<bool()>& changes) {
    const std::lock_guard lock(_writeMutex);
    return _table ? _table->connection().transact(changes) : changes();
}

}  // namespace quarnel::strell
