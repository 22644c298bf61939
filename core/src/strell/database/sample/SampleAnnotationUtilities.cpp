/*
 * Converts annotation payloads between a buffer and their fields, and searches the database for
 * annotations by text or symbol. The getters and setters share readPayload() and writePayload(),
 * except for binary data, which is copied as a whole. Both searches end in queryCreations(), which
 * joins the payload table with the annotation actions, so that a hit is the action that created
 * the annotation. A symbol search runs in batches, whose sorted results are merged and cut to the
 * common maximum.
 */
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/strell/protocol/AnnotationAction.h"
#include "quarnel/strell/query/ColumnQueryConstraint.h"
#include "quarnel/strell/query/NumericQueryConstraint.h"
#include "quarnel/strell/query/StringQueryConstraint.h"

namespace quarnel::strell::tools {

namespace {

// Limits a single query as well as the merged result of several batches.
constexpr unsigned int kMaximumResults = 100;
/// In one query. A server takes 4,096 comparisons, but SQLite's driver copies long texts many
/// times.
constexpr std::size_t kMaximumSymbols = 1000;

Buffer* payloadOf(Annotation* annotation) {
    return annotation ? annotation->getPayload() : nullptr;
}

// Resets the payload before reading, as someone may have read from it already, and afterwards for
// the next reader. The fields must have the types and order in which writePayload() was given
// them.
template <class... Fields>
bool readPayload(Annotation* annotation, Fields&... fields) {
    Buffer* payload = payloadOf(annotation);
    if (!payload) return false;
    payload->reset();
    const bool isRead = BufferDeserializer(payload).deserializeAll(fields...);
    payload->reset();
    return isRead;
}

template <class... Fields>
bool writePayload(Annotation* annotation, const Fields&... fields) {
    Buffer* payload = payloadOf(annotation);
    if (!payload) return false;
    // The old payload is lost even if the serialization then fails.
    payload->clear();
    return BufferSerializer(payload).serializeAll(fields...);
}

/// Finds the creations of the annotations that have a row in `table` which meets `condition`.
bool queryCreations(QueryRunner& client, const std::string& table,
                    const QueryStatement::DataColumnStruct& column, QueryConstraintGroup condition,
                    std::list<QueryResult>& results) {
    // Ties the payload row to the actions on the same annotation in the same archive. Without the
    // condition on the event, later actions on that annotation would be found too.
    ColumnQueryConstraint sameAnnotation("AnnotationAction.ANNOTATION_ID");
    sameAnnotation.setComparisonColumnName(table + ".ANNOTATION_ID", ColumnQueryConstraint::EQUAL);
    ColumnQueryConstraint sameArchive("AnnotationAction.ARCHIVE_ID");
    sameArchive.setComparisonColumnName(table + ".ARCHIVE_ID", ColumnQueryConstraint::EQUAL);
    NumericQueryConstraint isCreation("AnnotationAction.EVENT_ID");
    isCreation.setEquality(static_cast<int>(AnnotationAction::CREATE));
    // The group gets pointers to these local constraints, so the query has to run before this
    // function returns.
    condition.addConstraint(&sameAnnotation);
    condition.addConstraint(&sameArchive);
    condition.addConstraint(&isCreation);

    QueryStatement statement;
    statement.setColumnNames("AnnotationAction.ARCHIVE_ID", "AnnotationAction.OFFSET");
    statement.addTableName("AnnotationAction");
    statement.addTableName(table);
    statement.addDataColumn(column.name, column.type);
    statement.setConstraintGroup(&condition);
    return client.query(statement, results, kMaximumResults);
}

bool querySymbols(QueryRunner& client, std::span<const unsigned int> ids, const std::string& table,
                  std::list<QueryResult>& results) {
    const std::string column = table + ".ID";
    // A list, because the group keeps pointers to the elements, and a growing vector would move
    // them.
    std::list<NumericQueryConstraint> symbols;
    QueryConstraintGroup anySymbol(QueryConstraintGroup::OR_GROUP);
    for (const unsigned int id : ids) {
        symbols.emplace_back(column).setEquality(static_cast<int>(id));  // The column is signed.
        anySymbol.addConstraint(&symbols.back());
    }
    QueryConstraintGroup condition;
    // Nested, so that the OR joins only the symbols and not the conditions that queryCreations()
    // adds.
    condition.addConstraintGroup(&anySymbol);
    return queryCreations(client, table, {column, QueryResult::DATA_TYPE_INT}, condition, results);
}

/// The order of the database.
bool isEarlier(const QueryResult& first, const QueryResult& second) {
    ArchiveInformation a, b;
    first.getArchiveInformation(a);
    second.getArchiveInformation(b);
    // The archive counts before the offset: archive 1 at offset 900 comes before archive 2 at
    // offset 10.
    return std::pair(a.getID(), a.getOffset()) < std::pair(b.getID(), b.getOffset());
}

void shorten(std::list<QueryResult>& results, std::size_t length) {
    // The data of a dropped result is deleted here, since removing it from the list does not do
    // so.
    for (; results.size() > length; results.pop_back()) delete results.back().getData();
}

}  // namespace

bool SampleAnnotationUtilities::getBinary(Annotation* annotation, Buffer& data) {
    Buffer* payload = payloadOf(annotation);
    if (!payload) return false;
    data.clear();
    payload->reset();
    return payload->copy(data);
}

bool SampleAnnotationUtilities::setBinary(Annotation* annotation, Buffer& data) {
    Buffer* payload = payloadOf(annotation);
    if (!payload) return false;
    payload->clear();
    if (data.getLength() > 0) payload->write(data, data.getLength());
    // Success means that nothing is left in `data`, so the caller must not count on its contents
    // afterwards.
    return data.getLength() == 0;
}

bool SampleAnnotationUtilities::getText(Annotation* annotation, std::string& text) {
    return readPayload(annotation, text);
}

bool SampleAnnotationUtilities::setText(Annotation* annotation, const std::string& text) {
    return writePayload(annotation, text);
}

bool SampleAnnotationUtilities::getSymbol(Annotation* annotation, unsigned int& symbolID,
                                          unsigned int& width, unsigned int& height) {
    return readPayload(annotation, symbolID, width, height);
}

bool SampleAnnotationUtilities::setSymbol(Annotation* annotation, unsigned int symbolID,
                                          unsigned int width, unsigned int height) {
    return writePayload(annotation, symbolID, width, height);
}

bool SampleAnnotationUtilities::queryTextAnnotation(const std::string& text, bool exact,
                                                    const std::string& textTable,
                                                    QueryRunner* client,
                                                    std::list<QueryResult>& results) {
    if (!client) return false;
    results.clear();

    const std::string column = textTable + ".ANNOTATION_TEXT";
    StringQueryConstraint hasText(column);
    hasText.setString(text, exact);
    QueryConstraintGroup condition;
    condition.addConstraint(&hasText);
    return queryCreations(*client, textTable, {column, QueryResult::DATA_TYPE_STRING}, condition,
                          results);
}

bool SampleAnnotationUtilities::querySymbolAnnotation(const std::list<unsigned int>& symbolIDs,
                                                      const std::string& symbolTable,
                                                      QueryRunner* client,
                                                      std::list<QueryResult>& results) {
    if (!client) return false;
    results.clear();
    if (symbolIDs.empty()) return false;

    std::vector<unsigned int> ids;
    std::set<unsigned int> known;
    // Keeps the first of equal IDs, so 7, 3, 7 becomes 7, 3. The same symbol in two batches would
    // bring its annotations twice.
    std::ranges::copy_if(symbolIDs, std::back_inserter(ids),
                         [&](unsigned int id) { return known.insert(id).second; });
    for (std::span rest(ids); !rest.empty();) {
        // For 2,500 different IDs the batches have 1,000, 1,000 and 500.
        const auto batch = rest.first(std::min(rest.size(), kMaximumSymbols));
        rest = rest.subspan(batch.size());
        std::list<QueryResult> found;
        if (!querySymbols(*client, batch, symbolTable, found)) {
            // Frees what earlier batches have found, so that a failure leaves no partial result.
            shorten(results, 0);
            return false;
        }
        // Merging needs both lists in this order. As each batch brings its own earliest hits,
        // cutting after every merge still keeps the earliest of all.
        results.merge(found, isEarlier);
        shorten(results, kMaximumResults);
    }
    return true;
}

}  // namespace quarnel::strell::tools
