#include "core/src/strell/server/commands/Commands.h"
#include "core/src/strell/server/commands/QueryParser.h"
#include "quarnel/base/ResultSet.h"
#include "quarnel/strell/database/AnnotationManager.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/query/QueryResult.h"

namespace quarnel::strell::commands {

namespace {

/// A larger result fails rather than being cut short; tables can be multiplied with each other.
constexpr unsigned int kMaximumRows = 250'000;
constexpr unsigned int kMaximumColumns = 1024;
/// The archive's ID and the offset.
constexpr int kArchiveColumns = 2;

struct Query {
    std::string text;
    std::list<QueryResult::ColumnDescriptorStruct> columns;
    unsigned int maximumRows = 0;
    bool withArchive = false;

    bool read(Request& request) {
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

    /// One more than may be answered, where the client's own limit does not come first.
    unsigned int rowsToFetch() const {
        return maximumRows == 0 || maximumRows > kMaximumRows ? kMaximumRows + 1 : maximumRows;
    }
};

/// A connection of the query's own, made when it is first needed.
class Connection {
public:
    explicit Connection(DataSource& dataSource) : _dataSource(dataSource) {}
    ~Connection() {
        if (_connected) _dataSource.disconnect(_number);
    }

    bool open() { return _connected = _connected || _dataSource.connect(_number); }

    /// Null on failure. The result must go before the connection does.
    std::shared_ptr<ResultSet> select(BoundQuery query, unsigned int maximumRows) {
        if (!open()) return nullptr;
        const auto dbms = _dataSource.getDBMSType();
        if (dbms == DataSource::SQLITE || dbms == DataSource::POSTGRESQL ||
            dbms == DataSource::MYSQL) {
            query.sql += " LIMIT " + std::to_string(maximumRows);
        }
        DataSource::ErrorEnum error = DataSource::SUCCESS;
        return {_dataSource.execute(error, _number, query.sql, query.values),
                [this](ResultSet* rows) { _dataSource.deallocate(rows); }};
    }

    bool hasColumn(const std::string& table, const std::string& column) {
        return select({"SELECT " + table + '.' + column + " FROM " + table + " WHERE 1=0", {}},
                      1) != nullptr;
    }

    /// Only SQLite needs to be asked: the others convert a text to the type of its column.
    bool holdsTimes(const std::string& column) {
        if (_dataSource.getDBMSType() != DataSource::SQLITE) return false;
        const std::string table = column.substr(0, column.rfind('.'));
        const auto first = select({"SELECT " + column + " FROM " + table, {}}, 1);
        Timestamp time;
        bool isNull = false;
        return first && first->getTimestamp(time, isNull, 0);
    }

private:
    DataSource& _dataSource;
    unsigned int _number = 0;
    bool _connected = false;
};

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
            if (!archive) return true;
            archive->setOffset(offset);
            result.setArchiveInformation(*archive);
        }
        if (!result.readResultSet(_query.columns, &row, _query.withArchive ? kArchiveColumns : 0)) {
            return failure("Query: Error reading results.");
        }
        ++_count;
        return require(BufferSerializer(&_packed).serialize(result), kWriteFailure);
    }

    Outcome writeTo(Request& request) {
        Buffer& reply = *request.command().getReply()->getPayload();
        return require(request.write(_count) && _packed.copy(reply), kWriteFailure);
    }

private:
    static constexpr const char* kWriteFailure = "Query: Serialization error.";

    bool readID(const ResultSet& row, ArchiveID& id) const {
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

    static bool readOffset(const ResultSet& row, long long& offset) {
        if (row.getBigInt(1, offset)) return true;
        int narrow = 0;
        const bool isNarrow = row.getInt(1, narrow);
        offset = narrow;
        return isNarrow;
    }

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
    Buffer _packed;
    unsigned int _count = 0;
};

Outcome answerRows(Request& request, Query& query, ResultSet& rows, ArchiveManager& manager) {
    const std::size_t columns = query.columns.size() + (query.withArchive ? kArchiveColumns : 0);
    if (rows.getNumberOfColumns() != columns) {
        return failure("Query: Incorrect number of columns in result.");
    }
    RowPacker packer(query, manager);
    unsigned int count = 0;
    for (bool has = rows.fetchFirst(); has && count < query.rowsToFetch(); has = rows.fetchNext()) {
        if (++count > kMaximumRows) return failure("Query: Too many results.");
        if (Outcome added = packer.add(rows); !added) return added;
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

    Connection connection(*dataSource);
    const QueryScope scope{getKnownTables(context.core, *manager),
                           std::bind_front(&Connection::hasColumn, &connection),
                           std::bind_front(&Connection::holdsTimes, &connection)};
    const std::optional<BoundQuery> bound = bindQuery(query.text, scope);
    if (bound && !connection.open()) return failure("Query: Unable to connect to data source.");
    const auto rows = bound ? connection.select(*bound, query.rowsToFetch()) : nullptr;
    if (!rows) return failure("Query: Statement failed - " + query.text);
    return answerRows(context.request, query, *rows, *manager);
}

}  // namespace quarnel::strell::commands
