#include "quarnel/strell/database/AnnotationActionArchive.h"

#include "core/src/strell/database/annotations/ActionTable.h"
#include "core/src/strell/query/SqlText.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

/// Always false.
bool failToLoad(const std::string& message) {
    Logger::log("AnnotationActionArchive", "initialize", message);
    return false;
}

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
    if (!isPlainIdentifier(_tableName)) return failToLoad("Invalid table name.");
    if (!_table) return failToLoad("Data source is NULL.");
    if (!actions.empty()) return failToLoad("AnnotationAction list must be initially empty.");

    const std::lock_guard lock(_mutex);
    if (!_table->connection().connect()) return failToLoad("Unable to connect to the data source.");
    const auto next = _table->nextAnnotationID(archiveID);
    if (!next) return failToLoad("Failed to get next annotation action number.");
    auto stored = _table->selectAll(archiveID);
    if (!stored) return failToLoad("Query failed.");

    for (AnnotationAction::Owner& action : *stored) {
        if (!payloadArchive) break;
        action->getAnnotation()->setPayload(new Buffer);
        if (!hasPayloadRow(*action)) continue;
        const PayloadLoad outcome = loadPayload(archiveID, *action, *payloadArchive);
        if (outcome == PayloadLoad::Failed) return failToLoad("Query failed.");
        if (outcome == PayloadLoad::LeftOut) action.reset();
    }

    nextAnnotationID = *next;
    for (AnnotationAction::Owner& action : *stored) {
        if (action) actions.push_back(action.release());
    }
    return true;
}

AnnotationActionArchive::PayloadLoad AnnotationActionArchive::loadPayload(
    const ArchiveID& archiveID, AnnotationAction& action,
    AnnotationPayloadArchive& payloadArchive) {
    const auto read = [&] {
        return payloadArchive.read(&action, archiveID, _table->connection().number());
    };
    if (read()) return PayloadLoad::Loaded;

    // A payload store cannot replace a lost connection; any statement of the table does.
    if (!_table->find(archiveID, action, action.getOffset())) return PayloadLoad::Failed;
    const auto presence = payloadArchive.find(action, archiveID, _table->connection().number());
    if (presence == AnnotationPayloadArchive::UNREACHABLE) return PayloadLoad::Failed;
    if (presence == AnnotationPayloadArchive::ABSENT) {
        removeAction(archiveID, action, &payloadArchive);
        return PayloadLoad::LeftOut;
    }
    if (read()) return PayloadLoad::Loaded;
    failToLoad("Left out an action of annotation " +
               std::to_string(action.getAnnotation()->getID()) + ", whose payload is unreadable.");
    return PayloadLoad::LeftOut;
}

bool AnnotationActionArchive::insert(const ArchiveID& archiveID, AnnotationAction* action,
                                     AnnotationPayloadArchive* payloadArchive,
                                     const std::string& text) {
    if (!_table || !isComplete(action) || (carriesPayload(*action) && !payloadArchive))
        return false;

    const std::lock_guard lock(_mutex);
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
    if (!_table || !isComplete(action) || (carriesPayload(*action) && !payloadArchive))
        return false;

    const std::lock_guard lock(_mutex);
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

    const std::lock_guard lock(_mutex);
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

bool AnnotationActionArchive::adjust(const ArchiveID& archiveID, unsigned long long amount,
                                     AnnotationPayloadArchive* payloadArchive) {
    if (!_table) return false;

    const std::lock_guard lock(_mutex);
    if (!_table->shift(archiveID, amount)) return false;
    return !payloadArchive ||
           payloadArchive->adjust(archiveID, amount, _table->connection().number());
}

}  // namespace quarnel::strell
