/*
 * Answers a client's query against the strell database. The handler reads the request, opens a
 * watched connection, has the text parsed and rewritten against the tables it may read, runs the
 * rewritten statement and packs the rows into the reply. Parsing needs the open connection,
 * because column names are checked by probing the database. Rows gather in a buffer of their own
 * and reach the reply only after the last one was read, so a failure on the way leaves no partial
 * rows there.
 */
#include "core/src/strell/server/commands/Commands.h"
#include "core/src/strell/server/commands/QueryConnection.h"
#include "quarnel/base/ResultSet.h"
#include "quarnel/strell/database/AnnotationManager.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/query/QueryResult.h"

namespace quarnel::strell::commands {

namespace {

/// A larger result fails rather than being cut short; tables can be multiplied with each other.
constexpr unsigned int kLargestAnswer = 128 << 20;
constexpr const char* kTooManyResults = "Query: Too many results.";

// Checked before the first descriptor is read, so a count sent by the client cannot make the list
// grow without bound.
constexpr unsigned int kMaximumColumns = 1024;
/// The archive's ID and the offset.
constexpr int kArchiveColumns = 2;

struct Query {
    std::string text;
    std::list<QueryResult::ColumnDescriptorStruct> columns;
    unsigned int maximumRows = 0;
    bool withArchive = false;

    bool read(ServerRequest& request) {
        unsigned int count = 0;
        if (!request.read(text, count) || count > kMaximumColumns) return false;
        for (; count > 0; --count) {
            std::string name;
            unsigned int type = 0;
            if (!request.read(name, type)) return false;
            columns.push_back({name, QueryResult::DataTypeEnum{type}});
        }
        return request.read(maximumRows, withArchive);
    }

    // The number of columns the statement itself must select. With the archive, its two columns
    // come first and the described ones follow, so two descriptors make four.
    std::size_t columnCount() const { return columns.size() + (withArchive ? kArchiveColumns : 0); }

    /// Each value takes 12 bytes of the answer or more, for its descriptor. There must be columns.
    unsigned int rowLimit() const { return kLargestAnswer / (12 * columnCount()); }

    /// One more than may be answered, where the client's own limit does not come first.
    unsigned int rowsToFetch() const {
        // One column without archive gives a limit of 134217728 / 12 = 11184810 rows. A maximum of
        // 0 or 20000000 then fetches 11184811, and the extra row reveals that the answer is too
        // large; a maximum of 50 fetches just 50.
        return maximumRows == 0 || maximumRows > rowLimit() ? rowLimit() + 1 : maximumRows;
    }
};

// Builds the list of tables that a query may name. The parser writes table names in the spelling
// found here, not in the client's.
std::list<std::string> getKnownTables(ServerCore& core, const ArchiveManager& archives) {
    std::list<std::string> tables{archives.getTableName()};
    const AnnotationManager* annotations = core.annotationManager;
    if (annotations && annotations->getAnnotationActionArchive()) {
        tables.push_back(annotations->getAnnotationActionArchive()->getTableName());
    }
    for (const std::string& id : core.catalog.getServiceIDs()) {
        const Service& service = *core.catalog.getService(id);
        std::list<std::string> more;
        service.getDataTables(more);
        // Splicing empties `more`, so the payload archive below can fill the same list without
        // adding the service's tables twice.
        tables.splice(tables.end(), more);
        if (auto* payloads = service.getAnnotationPayloadArchive()) payloads->getTables(more);
        tables.splice(tables.end(), more);
    }
    return tables;
}

/// Packs the rows of one query, and reads each archive that they name only once.
class RowPacker {
public:
    RowPacker(Query& query, ArchiveManager& manager) : _query(query), _manager(manager) {}

    /// Leaves out a row whose archive is gone.
    Outcome add(ResultSet& row) {
        Buffer data;
        QueryResult result(&data);
        if (_query.withArchive) {
            ArchiveID id;
            if (!readID(row, id)) return failure("Query: Error getting archive ID from result.");
            long long offset = 0;
            if (!readOffset(row, offset)) {
                return failure("Query: Error getting offset from result.");
            }
            std::optional<ArchiveInformation> archive = findArchive(id);
            // Success without touching `_count` or `_packed`, so the client can get fewer rows
            // than it asked for although more exist.
            if (!archive) return true;
            archive->setOffset(offset);
            result.setArchiveInformation(*archive);
        }
        // The last argument skips the ID and the offset, which were read above and have no
        // descriptor in the query's columns.
        if (!result.readResultSet(_query.columns, &row, _query.withArchive ? kArchiveColumns : 0)) {
            return failure("Query: Error reading results.");
        }
        ++_count;
        if (!BufferSerializer(&_packed).serialize(result)) return failure(kWriteFailure);
        // Each row repeats the client's own column names, however long they are.
        return require(_packed.getLength() <= kLargestAnswer, kTooManyResults);
    }

    // The count goes ahead of the rows but is known only at the end, since rows can be left out;
    // hence the separate buffer.
    Outcome writeTo(ServerRequest& request) {
        Buffer& reply = *request.command().getReply()->getPayload();
        return require(request.write(_count) && _packed.copy(reply), kWriteFailure);
    }

private:
    static constexpr const char* kWriteFailure = "Query: Serialization error.";
    static constexpr unsigned int kPackedBlockLength = 65536;

    // The ID is in column 0, as a UUID or an integer depending on the manager. A null UUID counts
    // as an error, not as a missing archive.
    bool readID(ResultSet& row, ArchiveID& id) const {
        if (_manager.getArchiveIDType() == ArchiveID::UUID_ID) {
            UUID uuid;
            bool isNull = true;
            if (!row.getUUID(uuid, isNull, 0) || isNull) return false;
            id.set(uuid);
        } else {
            int number = 0;
            if (!row.getInt(0, number)) return false;
            id.set(number);
        }
        return true;
    }

    // Column 1 is tried as a 64-bit integer first and as a plain int after that, so either width
    // is accepted.
    static bool readOffset(ResultSet& row, long long& offset) {
        if (row.getBigInt(1, offset)) return true;
        int narrow = 0;
        const bool isNarrow = row.getInt(1, narrow);
        offset = narrow;
        return isNarrow;
    }

    // The map also keeps failures, as an empty optional, so a missing archive is looked up and
    // logged once however many rows name it. The caller gets a copy and can set a row's offset
    // without changing the cached entry.
    std::optional<ArchiveInformation> findArchive(const ArchiveID& id) {
        const auto [cached, isNew] = _archives.try_emplace(id);
        if (isNew && !_manager.getArchive(id, cached->second.emplace())) {
            cached->second.reset();
            Logger::log(
                "Query: Failed to retrieve information for archive associated with search result "
                "(Archive ID = " +
                id.toString() + ").");
        }
        return cached->second;
    }

    Query& _query;
    ArchiveManager& _manager;
    std::map<ArchiveID, std::optional<ArchiveInformation>> _archives;
    Buffer _packed{kPackedBlockLength};
    unsigned int _count = 0;
};

// `count` covers the rows fetched, including those the packer leaves out, so both limits apply to
// what the database returned and not to what is sent.
Outcome answerRows(ServerRequest& request, Query& query, ResultSet& rows, ArchiveManager& manager) {
    RowPacker packer(query, manager);
    unsigned int count = 0;
    for (bool has = rows.fetchFirst(); has && count < query.rowsToFetch(); has = rows.fetchNext()) {
        if (++count > query.rowLimit()) return failure(kTooManyResults);
        if (Outcome added = packer.add(rows); !added) return added;
    }
    // A fetch that fails looks like the end of the rows.
    if (count < std::min(rows.getNumberOfRows(), query.rowsToFetch())) {
        // With 10 rows reported and a maximum of 50, a loop that ended after 7 fails here, as 7 <
        // 10; one that ended after 10 passes.
        return failure("Query: Error reading results.");
    }
    return packer.writeTo(request);
}

}  // namespace

Outcome handleCustomQuery(const Context& context) {
    DataSource* dataSource = context.core.dataSource;
    if (!dataSource) return failure("Query: Data source is NULL.");
    ArchiveManager* manager = context.core.archiveManager;
    if (!manager) return failure("Query: Archive manager is NULL.");
    Query query;
    if (!query.read(context.request)) return failure("Query: Deserialization error.");

    // Must be declared before `rows`: locals are destroyed in reverse order, and releasing the
    // result still uses this connection.
    QueryConnection connection(*dataSource, [&] { return context.connection.isClosed(); });
    if (!connection.open()) return failure("Query: Unable to connect to data source.");

    const QueryScope scope{dataSource->getDBMSType(), getKnownTables(context.core, *manager),
                           std::bind_front(&QueryConnection::hasColumn, &connection),
                           std::bind_front(&QueryConnection::holdsTimes, &connection)};
    const std::optional<BoundQuery> bound = bindQuery(query.text, scope);
    // Guards the reading by position in the packer. The parser takes at least one column, so past
    // this check the division in `rowLimit` has no zero divisor.
    if (bound && bound->columnCount != query.columnCount()) {
        return failure("Query: Incorrect number of columns in result.");
    }
    std::shared_ptr<ResultSet> rows;
    // Without an order, pages that follow each other could leave rows out.
    if (bound && query.maximumRows != 0) {
        rows = connection.select(bound->ordered(), query.rowsToFetch());
    }
    // PostgreSQL has types that cannot be ordered.
    if (bound && !rows) rows = connection.select(*bound, query.rowsToFetch());
    // Reached both when the text was not accepted by the parser and when the database failed to
    // run the statement.
    if (!rows) return failure("Query: Statement failed - " + query.text);
    return answerRows(context.request, query, *rows, *manager);
}

}  // namespace quarnel::strell::commands
