/*
 * Runs the statements of one query on a database connection of its own while a second thread
 * watches them. `open` must succeed before anything is selected, as it obtains the connection
 * number and starts the watcher. The column probes go through the same `select` as the query
 * itself, so they too are interrupted on abandonment or timeout.
 */
#include "core/src/strell/server/commands/QueryConnection.h"

#include <chrono>
#include "quarnel/base/StringUtilities.h"

namespace quarnel::strell {

namespace {

/// As long as a client waits for a reply.
constexpr std::chrono::seconds kLongestQuery{45};
constexpr std::chrono::milliseconds kWatchPeriod{100};

}  // namespace

QueryConnection::QueryConnection(DataSource& dataSource, std::function<bool()> isAbandoned)
    : _dataSource(dataSource), _isAbandoned(std::move(isAbandoned)) {}

// The lock is released before waiting, because `run` needs the mutex to see the flag and finish.
// The watcher has to end before the disconnect, or it could interrupt a number already given back.
QueryConnection::~QueryConnection() {
    std::unique_lock lock(_mutex);
    _isEnding = true;
    _ended.notify_one();
    lock.unlock();
    waitUntilInactive();
    if (_isConnected) _dataSource.disconnect(_number);
}

bool QueryConnection::open() {
    _isConnected = _dataSource.connect(_number);
    return _isConnected && start();
}

void QueryConnection::run() {
    // Counted from `open`, so the probes and the query share the 45 seconds.
    const auto deadline = std::chrono::steady_clock::now() + kLongestQuery;
    std::unique_lock lock(_mutex);
    while (!_ended.wait_for(lock, kWatchPeriod, [this] { return _isEnding; })) {
        // The loop goes on after an interrupt and repeats it every 100 ms, so a statement started
        // later on this connection is stopped as well.
        if (_isAbandoned() || std::chrono::steady_clock::now() >= deadline) {
            _dataSource.interrupt(_number);
        }
    }
}

std::shared_ptr<ResultSet> QueryConnection::select(BoundQuery query, unsigned int maximumRows) {
    const auto dbms = _dataSource.getDBMSType();
    if (dbms == DataSource::SQLITE || dbms == DataSource::POSTGRESQL || dbms == DataSource::MYSQL) {
        // Other systems get no limit in the text; there the caller has to stop fetching by itself.
        query.sql += " LIMIT " + std::to_string(maximumRows);
    }
    DataSource::ErrorEnum error = DataSource::SUCCESS;
    return {_dataSource.execute(error, _number, query.sql, query.values),
            [this](ResultSet* rows) { _dataSource.deallocate(rows); }};
}

bool QueryConnection::hasColumn(const std::string& table, const std::string& column) {
    // To PostgreSQL, "table.name" can also be a call of the function of that name.
    const std::string probe = _dataSource.getDBMSType() == DataSource::POSTGRESQL
                                  ? '"' + StringUtilities::toLowercase(column) + '"'
                                  : table + '.' + column;
    // The condition keeps rows out of the result; all that counts is whether the database accepts
    // the name.
    return select({"SELECT " + probe + " FROM " + table + " WHERE 1=0", {}}, 1) != nullptr;
}

bool QueryConnection::holdsTimes(const std::string& column) {
    // Only SQLite needs to be asked: the others convert a text to the type of its column.
    if (_dataSource.getDBMSType() != DataSource::SQLITE) return false;
    // Cut at the last dot, so "notes.created" gives the table "notes".
    const std::string table = column.substr(0, column.rfind('.'));
    const auto first = select({"SELECT " + column + " FROM " + table, {}}, 1);
    Timestamp time;
    bool isNull = false;
    return first && first->getTimestamp(time, isNull, 0);
}

}  // namespace quarnel::strell
