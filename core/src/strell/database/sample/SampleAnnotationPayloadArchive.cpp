/*
 * Stores the payloads of binary, text and symbol annotations in SQL tables, with a row for an
 * annotation action. Each type has a Format that names its payload columns and converts between
 * them and the annotation; kindOf() picks the entry for an action, and the statements are built
 * from it. Those that may meet a table without action numbers go through runFor(), which adds them
 * and tries again. readAll() and removeAll() work on many actions at once, take those they have
 * dealt with out of the caller's list and leave the others in it.
 */
#include "quarnel/strell/tools/SampleAnnotationPayloadArchive.h"

#include <algorithm>
#include <map>
#include <optional>

#include "core/src/strell/database/Sql.h"
#include "core/src/strell/query/SqlText.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"

namespace quarnel::strell::tools {

/// How a payload lies in the columns of its table.
struct SampleAnnotationPayloadArchive::Format {
    // Their order is that of the values from `toColumns` and of the column indexes that
    // `fromColumns` reads.
    std::vector<std::string> columns;
    // Gives nothing when the payload cannot be read or converted, and then no row may be written.
    std::optional<Values> (*toColumns)(Annotation* annotation);
    // Reads from column 0 on, so a SELECT has to name the payload columns first.
    bool (*fromColumns)(ResultSet& row, Annotation* annotation);
};

namespace {

using Payloads = SampleAnnotationUtilities;

/// Runs a statement of `store`, whose tables get action numbers if they were made without them.
Rows runFor(SampleAnnotationPayloadArchive& store, DataSource& dataSource,
            unsigned int connectionNumber, const std::string& sql, const Values& values) {
    const auto execute = [&](const std::string& statement, const Values& bound) {
        return run(dataSource, connectionNumber, statement, bound);
    };
    // A null result means that the statement failed. The cause is not known here, so the tables
    // are altered only after a first failure.
    if (Rows rows = execute(sql, values)) return rows;
    std::list<std::string> tables;
    store.getTables(tables);
    // All at once: a later statement may belong to a transaction, which its failure would end.
    const auto added = std::ranges::count_if(tables, [&](const std::string& table) {
        // Table names become part of the SQL text and cannot be bound as values, hence the check.
        return isPlainIdentifier(table) && addActionNumbers(execute, table);
    });
    // If no table was changed, a second try would fail like the first.
    return added > 0 ? execute(sql, values) : nullptr;
}

std::optional<Values> binaryToColumns(Annotation* annotation) {
    Buffer data;
    std::string base64;
    if (!Payloads::getBinary(annotation, data)) return std::nullopt;
    // An empty payload becomes an empty string without any conversion, and binaryFromColumns()
    // skips the conversion for it in the same way.
    if (data.getLength() > 0 && !ConversionUtilities::convertBinaryToBase64(base64, data)) {
        // The braces make an empty optional, not empty values, so callers see a failure.
        return {};
    }
    return Values{base64};
}

bool binaryFromColumns(ResultSet& row, Annotation* annotation) {
    std::string base64;
    if (!row.getString(0, base64)) {  // The column may have a binary type.
        std::vector<unsigned char> stored;
        bool isNull = false;
        if (!row.getBinary(stored, isNull, 0) || isNull) return false;
        // The bytes of a binary column are still Base64 characters, so they are copied as they are
        // and decoded below.
        base64.assign(stored.begin(), stored.end());
    }
    Buffer data;
    return (base64.empty() || ConversionUtilities::convertBase64ToBinary(data, base64)) &&
           Payloads::setBinary(annotation, data);
}

std::optional<Values> textToColumns(Annotation* annotation) {
    std::string text;
    if (!Payloads::getText(annotation, text)) return std::nullopt;
    return Values{text};
}

bool textFromColumns(ResultSet& row, Annotation* annotation) {
    std::string text;
    return row.getString(0, text) && Payloads::setText(annotation, text);
}

std::optional<Values> symbolToColumns(Annotation* annotation) {
    unsigned int id = 0, width = 0, height = 0;
    if (!Payloads::getSymbol(annotation, id, width, height)) return std::nullopt;
    return Values{toValue(id), toValue(width), toValue(height)};
}

bool symbolFromColumns(ResultSet& row, Annotation* annotation) {
    // The columns are read as signed numbers, and setSymbol() takes unsigned ones: a stored -1
    // arrives there as 4294967295.
    int id = 0, width = 0, height = 0;
    return row.getInt(0, id) && row.getInt(1, width) && row.getInt(2, height) &&
           Payloads::setSymbol(annotation, id, width, height);
}

}  // namespace

SampleAnnotationPayloadArchive::SampleAnnotationPayloadArchive(
    DataSource* dataSource, unsigned int binaryType, unsigned int textType, unsigned int symbolType,
    const std::string& binaryTable, const std::string& textTable, const std::string& symbolTable)
    : AnnotationPayloadArchive(dataSource) {
    // Every archive object points to these formats from its kinds, so they are static and outlive
    // them all.
    static const Format kBinary{{"BINARY_DATA"}, binaryToColumns, binaryFromColumns};
    static const Format kText{{"ANNOTATION_TEXT"}, textToColumns, textFromColumns};
    static const Format kSymbol{{"ID", "WIDTH", "HEIGHT"}, symbolToColumns, symbolFromColumns};
    _kinds = {{binaryType, binaryTable, &kBinary},
              {textType, textTable, &kText},
              {symbolType, symbolTable, &kSymbol}};
}

// Null unless there is a data source, an annotation of a known type and a plain table name.
// Callers rely on this when they use `_dataSource` and put the table into SQL without another
// check. The result points into `_kinds`, so two of them can be compared by address.
const SampleAnnotationPayloadArchive::Kind* SampleAnnotationPayloadArchive::kindOf(
    const AnnotationAction* action) const {
    if (!_dataSource || !action || !action->getAnnotation()) return nullptr;
    const auto kind = std::ranges::find(_kinds, action->getAnnotation()->getType(), &Kind::type);
    return kind != _kinds.end() && isPlainIdentifier(kind->table) ? &*kind : nullptr;
}

void SampleAnnotationPayloadArchive::getTables(std::list<std::string>& tables) {
    tables.clear();
    for (const Kind& kind : _kinds) {
        // Only empty names are left out. Others are listed unchecked, which is why runFor() tests
        // each one itself.
        if (!kind.table.empty()) tables.push_back(kind.table);
    }
}

bool SampleAnnotationPayloadArchive::read(AnnotationAction* action, const ArchiveID& archiveID,
                                          unsigned int connectionNumber) {
    const Kind* kind = kindOf(action);
    if (!kind) return false;
    const Condition where = whereAction(*_dataSource, archiveID, *action, action->getOffset());
    const auto select = [&](const Kind& from) {
        return runFor(
            *this, *_dataSource, connectionNumber,
            "SELECT " + join(from.format->columns, ", ") + " FROM " + from.table + where.sql,
            where.values);
    };
    // Only an empty result leads on to the other tables. After a failed statement nobody knows
    // whether the row is there, so that ends the search.
    if (const Rows rows = select(*kind); !rows || !rows->isEmpty()) {
        return rows && kind->format->fromColumns(*rows, action->getAnnotation());
    }

    // An update that changed the type may have been cut short before it reached the action's row.
    for (const Kind& other : _kinds) {
        if (other.table == kind->table || !isPlainIdentifier(other.table)) continue;
        if (const Rows rows = select(other); rows && !rows->isEmpty()) {
            // The type has to follow the payload, or kindOf() would go on choosing the table that
            // has no row for this action.
            action->getAnnotation()->setType(other.type);
            return other.format->fromColumns(*rows, action->getAnnotation());
        }
    }
    return false;
}

bool SampleAnnotationPayloadArchive::insert(AnnotationAction* action, const ArchiveID& archiveID,
                                            unsigned int connectionNumber, const std::string&) {
    const Kind* kind = kindOf(action);
    const auto payload = kind ? kind->format->toColumns(action->getAnnotation()) : std::nullopt;
    // A removal that was cut short may have left a row under this number.
    if (!payload || (action->getNumber() != 0 && !remove(action, archiveID, connectionNumber))) {
        return false;
    }

    // In the order of the columns named below. A symbol gives 4 + 3 = 7 values, and the statement
    // gets one question mark for each.
    const Values values =
        Values{toValue(archiveID), toValue(action->getOffset()),
               toValue(action->getAnnotation()->getID()), toValue(action->getNumber())} +
        *payload;
    return runFor(*this, *_dataSource, connectionNumber,
                  "INSERT INTO " + kind->table + " (ARCHIVE_ID, " + offsetColumn(*_dataSource) +
                      ", ANNOTATION_ID, ACTION_NUMBER, " + join(kind->format->columns, ", ") +
                      ") VALUES (" + join(std::vector<std::string>(values.size(), "?"), ", ") + ')',
                  values) != nullptr;
}

bool SampleAnnotationPayloadArchive::remove(AnnotationAction* action, const ArchiveID& archiveID,
                                            unsigned int connectionNumber) {
    const Kind* kind = kindOf(action);
    if (!kind) return false;
    const Condition where = whereAction(*_dataSource, archiveID, *action, action->getOffset());
    // Tells whether the statement ran, not whether it met a row. insert() calls this first for a
    // numbered action, usually with nothing to delete.
    return runFor(*this, *_dataSource, connectionNumber, "DELETE FROM " + kind->table + where.sql,
                  where.values) != nullptr;
}

bool SampleAnnotationPayloadArchive::adjust(const ArchiveID& archiveID, unsigned long long amount,
                                            unsigned int connectionNumber) {
    if (!_dataSource) return false;
    bool allAdjusted = true;
    for (const Kind& kind : _kinds) {
        // The loop goes on after a failure, so one bad table does not keep the others from being
        // shifted, but the result is then false.
        allAdjusted &= isPlainIdentifier(kind.table) &&
                       run(*_dataSource, connectionNumber, shiftStatement(*_dataSource, kind.table),
                           shiftValues(archiveID, amount));
    }
    return allAdjusted;
}

bool SampleAnnotationPayloadArchive::update(AnnotationAction* action, const ArchiveID& archiveID,
                                            unsigned long long previousOffset,
                                            unsigned int connectionNumber) {
    const Kind* kind = kindOf(action);
    const auto payload = kind ? kind->format->toColumns(action->getAnnotation()) : std::nullopt;
    if (!payload) return false;
    // The row still lies under the previous offset, while the action already carries the new one.
    const Condition where = whereAction(*_dataSource, archiveID, *action, previousOffset);
    const auto execute = [&](const std::string& sql, const Values& values = {}) {
        // Placeholders are filled from left to right, so the values of the statement's own part
        // come before those of the condition.
        return runFor(*this, *_dataSource, connectionNumber, sql + where.sql,
                      values + where.values);
    };

    // When the annotation's type has changed, so has its table.
    for (const Kind& other : _kinds) {
        if (other.table == kind->table || !isPlainIdentifier(other.table)) continue;
        Rows rows = execute("SELECT ANNOTATION_ID FROM " + other.table);
        if (!rows) return false;
        if (rows->isEmpty()) continue;
        // Lets go of the open result before the same connection is used for the next statement.
        rows.reset();
        // Inserted before the old row is deleted, so that a break between the two leaves the
        // payload in both tables rather than in neither.
        if (!insert(action, archiveID, connectionNumber, "")) return false;
        execute("DELETE FROM " + other.table);
        return true;
    }
    // join() puts its text only between the columns, so the last one needs its own. A symbol gives
    // "ID = ?, WIDTH = ?, HEIGHT = ?", followed by the offset.
    return execute("UPDATE " + kind->table + " SET " + join(kind->format->columns, " = ?, ") +
                       " = ?, " + offsetColumn(*_dataSource) + " = ?",
                   *payload + Values{toValue(action->getOffset())}) != nullptr;
}

AnnotationPayloadArchive::PresenceEnum SampleAnnotationPayloadArchive::find(
    const AnnotationAction& action, const ArchiveID& archiveID, unsigned int connectionNumber) {
    const Kind* kind = kindOf(&action);
    if (!kind) return AnnotationPayloadArchive::find(action, archiveID, connectionNumber);
    const Condition where = whereAction(*_dataSource, archiveID, action, action.getOffset());
    const Rows rows = runFor(*this, *_dataSource, connectionNumber,
                             "SELECT ANNOTATION_ID FROM " + kind->table + where.sql, where.values);
    // Kept apart from ABSENT, so that a failed query is not taken for a missing row.
    if (!rows) return UNREACHABLE;
    return rows->isEmpty() ? ABSENT : PRESENT;
}

void SampleAnnotationPayloadArchive::readAll(std::list<AnnotationAction*>& actions,
                                             const ArchiveID& archiveID,
                                             unsigned int connectionNumber) {
    // Sorted by number, which yields the bounds of the query below. The iterators stay valid while
    // other actions are erased, because the actions are in a linked list.
    std::map<unsigned int, std::list<AnnotationAction*>::iterator> unread;
    for (auto action = actions.begin(); action != actions.end(); ++action) {
        const unsigned int number = (*action)->getNumber();
        // Actions without a number, of an unknown type or with a number already seen are not
        // entered, and so stay in the caller's list.
        if (number != 0 && kindOf(*action)) unread.emplace(number, action);
    }
    for (const Kind& kind : _kinds) {
        if (unread.empty() || !isPlainIdentifier(kind.table)) continue;
        const auto fill = [&](ResultSet& row) {
            const auto payloadColumns = static_cast<unsigned int>(kind.format->columns.size());
            long long number = 0, id = 0;
            // Number and ID follow the payload columns. For a symbol, which has three, they are
            // columns 3 and 4.
            if (!readValue(row, payloadColumns, number) ||
                !readValue(row, payloadColumns + 1, id)) {
                return false;
            }
            const auto found = unread.find(static_cast<unsigned int>(number));
            // The range also covers numbers that nobody asked for: for actions 5 and 9, a row with
            // number 7 is passed over here.
            if (found == unread.end()) return true;
            Annotation* annotation = (*found->second)->getAnnotation();
            // A row of another type or annotation under the same number does not belong to this
            // action, which then stays unread.
            if (annotation->getType() == kind.type &&
                annotation->getID() == static_cast<unsigned int>(id) &&
                kind.format->fromColumns(row, annotation)) {
                // The list goes first, because the iterator to erase is kept in the map entry.
                actions.erase(found->second);
                unread.erase(found);
            }
            return true;
        };
        const Rows rows = runFor(
            *this, *_dataSource, connectionNumber,
            "SELECT " + join(kind.format->columns, ", ") + ", ACTION_NUMBER, ANNOTATION_ID FROM " +
                kind.table + " WHERE ARCHIVE_ID = ? AND ACTION_NUMBER BETWEEN ? AND ?",
            {toValue(archiveID), toValue(unread.begin()->first), toValue(unread.rbegin()->first)});
        if (rows) forEachRow(*rows, fill);
    }
}

void SampleAnnotationPayloadArchive::removeAll(std::list<AnnotationAction*>& actions,
                                               const ArchiveID& archiveID,
                                               unsigned int connectionNumber) {
    const auto execute = [&](const std::string& sql, const Values& values) {
        return run(*_dataSource, connectionNumber, sql, values);
    };
    for (const Kind& kind : _kinds) {
        // A kind whose table name is not plain collects no numbers, since kindOf() never returns
        // it.
        const auto isMeant = [&](const AnnotationAction* action) {
            return action->getNumber() != 0 && kindOf(action) == &kind;
        };
        std::vector<unsigned int> numbers;
        for (const AnnotationAction* action : actions) {
            if (isMeant(action)) numbers.push_back(action->getNumber());
        }
        // Actions leave the list only once their rows are gone. After a failure the caller still
        // has them.
        if (removeRows(execute, kind.table, archiveID, numbers)) actions.remove_if(isMeant);
    }
}

}  // namespace quarnel::strell::tools
