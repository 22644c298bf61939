#include "core/src/strell/database/annotations/ActionTable.h"

#include <algorithm>
#include <utility>

#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

namespace {

/// In the order of `ActionTable::columns`, as `readAction` is.
Values valuesOf(const AnnotationAction& action) {
    const Annotation& annotation = *action.getAnnotation();
    return {toValue(action.getNumber()),
            toValue(static_cast<unsigned int>(action.getEventID())),
            toValue(action.getOffset()),
            toValue(annotation.getID()),
            toValue(annotation.getType()),
            annotation.getAuthor(),
            toValue(annotation.getPosition().getX()),
            toValue(annotation.getPosition().getY()),
            toValue(annotation.getSource())};
}

/// In SQL, where bound numbers would take most of the time. The rest goes to `bound`.
std::string toRow(const Values& values, Values& bound) {
    std::vector<std::string> fields;
    for (const auto& value : values) {
        const auto* number = std::get_if<long long>(&value);
        fields.push_back(number ? std::to_string(*number) : "?");
        if (!number) bound.push_back(value);
    }
    return " (" + join(fields, ", ") + ')';
}

AnnotationAction::Owner readAction(const ResultSet& row) {
    long long number = 0, event = 0, offset = 0, id = 0, type = 0, x = 0, y = 0, source = 0;
    std::string author;
    if (!readValues(row, number, event, offset, id, type, author, x, y, source)) return nullptr;

    const Annotation annotation(id, type, nullptr, author, Point<int>(x, y), source);
    auto action =
        AnnotationAction::make(static_cast<AnnotationAction::EventEnum>(event), offset, annotation);
    action->setNumber(number);
    return action;
}

bool fitsColumn(const AnnotationAction& action) {
    return std::in_range<long long>(action.getOffset());
}

}  // namespace

std::vector<std::string> ActionTable::columns() const {
    return {"ACTION_NUMBER",
            "EVENT_ID",
            offsetColumn(_connection.dataSource()),
            "ANNOTATION_ID",
            "TYPE",
            "AUTHOR",
            "X",
            "Y",
            "SOURCE"};
}

void ActionTable::addNumbers() {
    addActionNumbers(std::bind_front(&StoreConnection::execute, &_connection), _name);
}

std::optional<long long> ActionTable::highest(const std::string& column,
                                              const ArchiveID& archiveID) {
    const Rows rows = _connection.execute(
        "SELECT MAX(" + column + ") FROM " + _name + " WHERE ARCHIVE_ID = ?", {toValue(archiveID)});
    long long highest = 0;
    if (!rows || !readValues(*rows, highest)) return std::nullopt;
    return std::max(highest, 0LL);
}

std::optional<unsigned int> ActionTable::next(const std::string& column,
                                              const ArchiveID& archiveID) {
    const auto last = highest(column, archiveID);
    return last ? std::optional<unsigned int>(*last + 1) : std::nullopt;
}

std::optional<unsigned int> ActionTable::nextAnnotationID(const ArchiveID& archiveID) {
    return next("ANNOTATION_ID", archiveID);
}

std::optional<unsigned long long> ActionTable::lastOffset(const ArchiveID& archiveID) {
    return highest(offsetColumn(_connection.dataSource()), archiveID);
}

std::optional<bool> ActionTable::hasActionAt(const ArchiveID& archiveID,
                                             unsigned long long offset) {
    const Rows rows =
        _connection.execute("SELECT ACTION_NUMBER FROM " + _name + " WHERE ARCHIVE_ID = ? AND " +
                                offsetColumn(_connection.dataSource()) + " = ?",
                            {toValue(archiveID), toValue(offset)});
    return rows ? std::optional(!rows->isEmpty()) : std::nullopt;
}

std::optional<ActionTable::Actions> ActionTable::select(const Condition& where,
                                                        const std::atomic<bool>& isCancelled) {
    const Rows rows = _connection.execute(
        "SELECT " + join(columns(), ", ") + " FROM " + _name + where.sql + " ORDER BY " +
            offsetColumn(_connection.dataSource()) + ", ACTION_NUMBER",
        where.values);
    Actions actions;
    const auto append = [&](const ResultSet& row) {
        return !isCancelled && actions.emplace_back(readAction(row)) != nullptr;
    };
    if (!rows || !forEachRow(*rows, append)) return std::nullopt;
    return actions;
}

std::optional<ActionTable::Actions> ActionTable::selectAll(const ArchiveID& archiveID,
                                                           const std::atomic<bool>& isCancelled) {
    return select({" WHERE ARCHIVE_ID = ?", {toValue(archiveID)}}, isCancelled);
}

std::optional<AnnotationAction::Owner> ActionTable::find(const ArchiveID& archiveID,
                                                         const AnnotationAction& action,
                                                         unsigned long long offset, Match match) {
    const auto where = action.getNumber() == 0 ? whereAnnotation : whereAction;
    auto candidates = select(where(_connection.dataSource(), archiveID, action, offset), false);
    if (!candidates) return std::nullopt;
    for (auto& stored : *candidates) {
        if (action.getNumber() != 0 || stored->getEventID() == action.getEventID()) {
            return std::move(stored);
        }
    }
    if (match == Match::SameEvent || candidates->empty()) return nullptr;
    return std::move(candidates->front());
}

std::string ActionTable::insertStatement() const {
    return "INSERT INTO " + _name + " (ARCHIVE_ID, " + join(columns(), ", ") + ") VALUES";
}

bool ActionTable::insert(const ArchiveID& archiveID, AnnotationAction& action) {
    if (!fitsColumn(action)) return false;
    const std::string sql = insertStatement() + " (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";
    const auto nextNumber = [&] { return next("ACTION_NUMBER", archiveID); };
    // A row that is refused gets another try only when another store has taken its number.
    std::optional<unsigned int> refused;
    for (auto number = nextNumber(); number > refused; number = nextNumber()) {
        action.setNumber(*number);
        if (_connection.execute(sql, Values{toValue(archiveID)} + valuesOf(action))) return true;
        refused = number;
    }
    return false;
}

bool ActionTable::update(const ArchiveID& archiveID, const AnnotationAction& action,
                         unsigned long long previousOffset) {
    const Condition where =
        whereAction(_connection.dataSource(), archiveID, action, previousOffset);
    return fitsColumn(action) &&
           _connection.execute(
               "UPDATE " + _name + " SET " + join(columns(), " = ?, ") + " = ?" + where.sql,
               valuesOf(action) + where.values);
}

bool ActionTable::remove(const ArchiveID& archiveID, const AnnotationAction& action) {
    const Condition where =
        whereAction(_connection.dataSource(), archiveID, action, action.getOffset());
    return _connection.execute("DELETE FROM " + _name + where.sql, where.values) != nullptr;
}

bool ActionTable::updateAll(const ArchiveID& archiveID,
                            const std::vector<const AnnotationAction*>& actions) {
    std::vector<unsigned int> numbers;
    for (const AnnotationAction* action : actions) numbers.push_back(action->getNumber());
    if (!std::ranges::all_of(actions, [](auto* action) { return fitsColumn(*action); }) ||
        !removeAll(archiveID, numbers)) {
        return false;
    }
    for (auto begin = actions.begin(); begin != actions.end();) {
        const auto end = begin + std::min(kPortion, actions.end() - begin);
        std::vector<std::string> rows;
        Values texts;
        for (; begin != end; ++begin) {
            rows.push_back(toRow(Values{toValue(archiveID)} + valuesOf(**begin), texts));
        }
        if (!_connection.execute(insertStatement() + join(rows, ", "), texts)) return false;
    }
    return true;
}

bool ActionTable::removeAll(const ArchiveID& archiveID, const std::vector<unsigned int>& numbers) {
    const auto execute = std::bind_front(&StoreConnection::execute, &_connection);
    return removeRows(execute, _name, archiveID, numbers);
}

bool ActionTable::shift(const ArchiveID& archiveID, unsigned long long amount) {
    return _connection.execute(shiftStatement(_connection.dataSource(), _name),
                               shiftValues(archiveID, amount)) != nullptr;
}

}  // namespace quarnel::strell
