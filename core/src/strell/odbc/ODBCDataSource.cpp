/*
 * Manages numbered ODBC connections and runs SQL on them. Initializing makes one trial connection,
 * which also identifies the database, and only then keeps the environment. An execution first
 * leases its connection, then makes or borrows a statement, runs it, and hands lease and statement
 * to a cursor inside the result set. The connection thus stays busy until that result set is
 * deallocated. One mutex guards the environment, the connections and the settings, but is not held
 * while SQL runs.
 */
#include "quarnel/strell/odbc/ODBCDataSource.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "core/src/strell/odbc/Cursor.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/odbc/ODBCStatement.h"

namespace quarnel {

namespace {

// Looks for a marker anywhere in the name, with attention to case, so "DB2/LINUXX8664" is found by
// "DB2". The first marker that matches decides.
DataSource::DBMSTypeEnum dbmsNamed(const std::string& name) {
    constexpr std::pair<std::string_view, DataSource::DBMSTypeEnum> kMarkers[] = {
        {"Microsoft SQL Server", DataSource::SQL_SERVER},
        {"PostgreSQL", DataSource::POSTGRESQL},
        {"MySQL", DataSource::MYSQL},
        {"Oracle", DataSource::ORACLE},
        {"DB2", DataSource::DB2},
        {"SQLite", DataSource::SQLITE}};
    for (const auto& [marker, type] : kMarkers) {
        if (name.find(marker) != std::string::npos) return type;
    }
    return DataSource::UNKNOWN_DBMS;
}

/// A statement for one execution; null on failure.
std::shared_ptr<odbc::Statement> makeStatement(odbc::Error& error, const odbc::Lease& lease,
                                               SQLULEN cursorType, SQLULEN concurrency) {
    auto statement = std::make_shared<odbc::Statement>(lease.connection());
    if (!statement->handle()) {
        // Without a statement handle, the records of the failure are with the connection.
        odbc::logDiagnosticRecord(error, lease.connection()->handle(), SQL_HANDLE_DBC, "execute");
        // If the records tell no cause, the connection is taken to be at fault.
        if (error == DataSource::UNKNOWN_ERROR) error = DataSource::CONNECTION_FAILURE;
        return nullptr;
    }
    if (!statement->setCursorType(error, cursorType, {"ODBCDataSource", "execute", "execute"})) {
        return nullptr;
    }
    // The default is not requested, so a driver that rejects this attribute can still serve it.
    if (concurrency != ODBCDataSource::DEFAULT_CONCURRENCY &&
        !statement->setAttribute(SQL_ATTR_CONCURRENCY, odbc::asAttribute(concurrency))) {
        statement->fail(error, "execute");
        return nullptr;
    }
    return statement;
}

// Refuses what would be changed on its way to the driver: a text with a null character inside, and
// a year outside the 16 bits that ODBC has for it. The year 32767 passes, 32768 does not. Values
// of other types pass.
bool canBeBound(const DataSource::Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) {
        return text->find('\0') == std::string::npos;
    }
    const auto* time = std::get_if<Timestamp>(&value);
    return !time || std::in_range<SQLSMALLINT>(time->getYear());
}

/// While it lives, other threads can interrupt the statement.
class Interruptible {
public:
    Interruptible(const odbc::Lease& lease, const odbc::Statement& statement,
                  DataSource::DBMSTypeEnum dbms)
        : _connection(*lease.connection()) {
        // The SQLite driver interrupts the whole connection, and also closes the statement that is
        // named, with no lock. So it is given one that nobody uses.
        if (dbms == DataSource::SQLITE) _idle.emplace(lease.connection());
        _connection.setInterruptible(_idle ? _idle->handle() : statement.handle());
    }
    // Runs before `_idle` is destroyed, and waits for a cancel in progress. No cancel can then
    // reach a statement that has been freed.
    ~Interruptible() { _connection.setInterruptible(SQL_NULL_HSTMT); }

private:
    // Only a reference, so the lease must outlive this object.
    odbc::Connection& _connection;
    std::optional<odbc::Statement> _idle;
};

/// While it lives, the driver reports on each row of a statement's parameters.
class RowReport {
public:
    // Without rows there is nothing to attach, and that counts as attached. Otherwise the driver
    // writes straight into the elements of `statuses`, which must not be resized while this object
    // lives.
    RowReport(const odbc::Statement& statement,
              std::vector<ODBCDataSource::RowStatusEnum>& statuses)
        : _statement(statement),
          _isAttached(statuses.empty() || attach(statuses.data(), &_processed)) {}
    // The driver keeps the addresses beyond the execution. Null takes them back, or a later
    // execution would write to memory that is gone.
    ~RowReport() { attach(nullptr, nullptr); }

    bool isAttached() const { return _isAttached; }

private:
    bool attach(SQLPOINTER statuses, SQLPOINTER processed) const {
        return _statement.setAttribute(SQL_ATTR_PARAM_STATUS_PTR, statuses) &&
               _statement.setAttribute(SQL_ATTR_PARAMS_PROCESSED_PTR, processed);
    }

    // Must stay above `_isAttached`, whose initializer calls `attach` and so needs this member.
    const odbc::Statement& _statement;
    SQLULEN _processed = 0;
    bool _isAttached;
};

}  // namespace

ODBCDataSource::ODBCDataSource() = default;

// Closes the connections even if result sets still share them.
ODBCDataSource::~ODBCDataSource() {
    reset();
}

bool ODBCDataSource::isInitialized() const {
    const std::lock_guard lock(_mutex);
    // The environment is stored only after a trial connection, so having one means that connecting
    // has worked.
    return _environment != nullptr;
}

bool ODBCDataSource::initialize(const std::string& dataSourceName, const std::string& userName,
                                const std::string& password) {
    // Pooling is on unless the caller says otherwise.
    return initialize(dataSourceName, userName, password, true);
}

bool ODBCDataSource::initialize(const std::string& dataSourceName, const std::string& userName,
                                const std::string& password, bool useConnectionPooling) {
    return initialize(std::make_unique<odbc::Environment>(
                          odbc::Environment::Credentials{dataSourceName, userName, password}),
                      useConnectionPooling);
}

bool ODBCDataSource::initialize(const std::string& connectionString, bool useConnectionPooling) {
    return initialize(std::make_unique<odbc::Environment>(
                          odbc::Environment::Credentials{.connectionString = connectionString}),
                      useConnectionPooling);
}

// The lock is held to the end, trial connection included, so two threads cannot both initialize
// and other users of the mutex wait meanwhile.
bool ODBCDataSource::initialize(std::unique_ptr<odbc::Environment> environment,
                                bool useConnectionPooling) {
    const std::lock_guard lock(_mutex);
    // A second call is refused until `reset` has removed the environment.
    if (_environment || !environment->allocate(useConnectionPooling, _useCursorLibrary)) {
        return false;
    }
    const std::shared_ptr<const odbc::Environment> shared = std::move(environment);
    // Serves only to test the credentials and to identify the database; it closes when this method
    // returns.
    const auto trial = odbc::Connection::open(shared, "testConnection");
    if (!trial) {
        // A connection string may contain the password, so these details are logged only when none
        // was given.
        if (const auto& given = shared->credentials(); given.connectionString.empty()) {
            Logger::log("ODBC", "testConnection",
                        "Unable to connect (DSN: " + given.dataSourceName +
                            ", Username: " + given.userName + ')');
        }
        return false;
    }
    // Not knowing the database is no failure; the type then keeps its earlier value.
    identifyDBMS(*trial);
    _environment = shared;
    return true;
}

// Writes members that the mutex guards, so the caller must hold it.
void ODBCDataSource::identifyDBMS(const odbc::Connection& connection) {
    const auto name = connection.getInformation(SQL_DBMS_NAME);
    if (!name) {
        return odbc::logDiagnosticRecord(connection.handle(), SQL_HANDLE_DBC, "identifyDBMS");
    }
    _dbmsType = dbmsNamed(*name);
    _dbmsVersion = connection.getInformation(SQL_DBMS_VER).value_or("");
}

void ODBCDataSource::reset() {
    const std::lock_guard lock(_mutex);
    // Takes no lease, so connections in use are closed as well. Whoever still shares one can tell
    // by its `isOpen`.
    for (const auto& [number, connection] : _connections) connection->close();
    _connections.clear();
    _environment.reset();
    _dbmsType = UNKNOWN_DBMS;
}

bool ODBCDataSource::setUseCursorsLibrary(bool use) {
    const std::lock_guard lock(_mutex);
    // The setting is read only when an environment is allocated, so a change after that would have
    // no effect and is refused.
    if (!_environment) _useCursorLibrary = use;
    return !_environment;
}

bool ODBCDataSource::getUseCursorsLibrary() const {
    const std::lock_guard lock(_mutex);
    return _useCursorLibrary;
}

// Gives the number 0 on failure.
bool ODBCDataSource::connect(unsigned int& connectionNumber) {
    connectionNumber = 0;
    std::unique_lock lock(_mutex);
    const auto environment = _environment;
    // Connecting can take long, and other threads should not have to wait for it.
    lock.unlock();

    auto connection = environment ? odbc::Connection::open(environment, "connect") : nullptr;
    lock.lock();
    // The data source may have been reset, or even initialized again, in the meantime. The new
    // connection then belongs to an environment no longer in use, and is closed as its pointer
    // goes.
    if (!connection || environment != _environment) return false;
    connectionNumber = _nextConnectionNumber++;
    _connections.emplace(connectionNumber, std::move(connection));
    return true;
}

bool ODBCDataSource::disconnect(unsigned int connectionNumber) {
    // No connection has been asked for, so the answer is only whether there could be one.
    if (connectionNumber == 0) return isInitialized();
    ErrorEnum error{};
    // The lease keeps a connection with an open result set from being disconnected; the call fails
    // instead.
    const odbc::Lease lease = lockConnection(error, connectionNumber);
    // If the driver refuses, the connection stays open and keeps its number.
    if (!lease || !lease.connection()->disconnect()) return false;
    const std::lock_guard lock(_mutex);
    _connections.erase(connectionNumber);
    return true;
}

// Returns a share in the connection, which keeps the object alive even if another thread removes
// it from the map.
std::shared_ptr<odbc::Connection> ODBCDataSource::findConnection(
    unsigned int connectionNumber) const {
    const std::lock_guard lock(_mutex);
    const auto found = _connections.find(connectionNumber);
    return found == _connections.end() ? nullptr : found->second;
}

// Whether it worked is told by the lease, not by `error`, which is UNKNOWN_ERROR even after
// success. That is a starting value for the steps that follow; `getInformation`, for example,
// replaces it with SUCCESS at its end.
odbc::Lease ODBCDataSource::lockConnection(ErrorEnum& error, unsigned int connectionNumber) {
    auto connection = findConnection(connectionNumber);
    if (!connection) {
        error = isInitialized() ? UNKNOWN_ERROR : NOT_INITIALIZED;
        return {};
    }
    odbc::Lease lease(std::move(connection));
    error = lease ? UNKNOWN_ERROR : CONNECTION_BUSY;
    return lease;
}

// Takes over the lease and the statement. If the cursor cannot be opened, it is destroyed here and
// the connection becomes free again; otherwise both last as long as the result set, which the
// caller owns.
ODBCResultSet* ODBCDataSource::makeResultSet(ErrorEnum& error, unsigned int connectionNumber,
                                             odbc::Lease lease,
                                             std::shared_ptr<odbc::Statement> statement) {
    auto cursor =
        std::make_unique<odbc::Cursor>(std::move(lease), std::move(statement), getDBMSType());
    return cursor->open(error) ? new ODBCResultSet(connectionNumber, std::move(cursor)) : nullptr;
}

ResultSet* ODBCDataSource::execute(unsigned int connectionNumber, const std::string& sql) {
    ErrorEnum error{};
    return execute(error, connectionNumber, sql);
}

ResultSet* ODBCDataSource::execute(ErrorEnum& error, unsigned int connectionNumber,
                                   const std::string& sql) {
    return execute(error, connectionNumber, sql, KEYSET_DRIVEN, DEFAULT_CONCURRENCY);
}

ODBCResultSet* ODBCDataSource::execute(ErrorEnum& error, unsigned int connectionNumber,
                                       const std::string& sql, CursorTypeEnum cursorType,
                                       ConcurrencyEnum concurrency) {
    odbc::Lease lease = lockConnection(error, connectionNumber);
    auto statement = lease ? makeStatement(error, lease, cursorType, concurrency) : nullptr;
    // Only SQL_ERROR ends the call here. SQL_NO_DATA, as from an update that matched no row, still
    // leads to a result set.
    if (!statement || statement->execute(error, sql) == SQL_ERROR) return nullptr;
    return makeResultSet(error, connectionNumber, std::move(lease), std::move(statement));
}

ResultSet* ODBCDataSource::execute(ErrorEnum& error, unsigned int connectionNumber,
                                   const std::string& sql, const std::vector<Value>& values) {
    // Checked before the connection is leased, so one unfit value refuses the whole call and
    // nothing is run.
    if (!std::ranges::all_of(values, canBeBound)) {
        Logger::log("ODBCDataSource", "execute", "A value cannot be stored as it is.");
        error = STATEMENT_ERROR;
        return nullptr;
    }
    std::vector<odbc::Parameter> parameters(values.begin(), values.end());
    odbc::Lease lease = lockConnection(error, connectionNumber);
    auto statement = lease ? makeStatement(error, lease, STATIC, DEFAULT_CONCURRENCY) : nullptr;
    if (!statement) return nullptr;
    // Ends with this `if`, before the rows are fetched. `interrupt` therefore reaches the
    // execution, but not the reading of its result.
    if (const Interruptible running(lease, *statement, getDBMSType());
        statement->execute(error, sql, parameters) == SQL_ERROR) {
        return nullptr;
    }
    return makeResultSet(error, connectionNumber, std::move(lease), std::move(statement));
}

// Needs no lease, as the connection is busy just when there is something to interrupt. Without a
// running statement that can be interrupted, nothing happens.
void ODBCDataSource::interrupt(unsigned int connectionNumber) {
    if (const auto connection = findConnection(connectionNumber)) connection->interrupt();
}

ODBCResultSet* ODBCDataSource::execute(ErrorEnum& error, ODBCStatement& statement) {
    std::vector<RowStatusEnum> rowStatuses;
    return execute(error, rowStatuses, statement);
}

// Runs a prepared statement for all rows of its parameters and reports on each row. A result set
// may come back together with ROW_ERROR, when only some of the rows were stored.
ODBCResultSet* ODBCDataSource::execute(ErrorEnum& error, std::vector<RowStatusEnum>& rowStatuses,
                                       ODBCStatement& statement) {
    if (!statement.isInitialized()) {
        error = NOT_INITIALIZED;
        return nullptr;
    }
    odbc::Lease lease = lockConnection(error, statement.getConnectionNumber());
    if (!lease) return nullptr;

    const odbc::Statement& handle = *statement._statement;
    // One status for each row; those that the driver does not report on remain ROW_UNUSED.
    rowStatuses.assign(statement.getNumberOfRows(), ROW_UNUSED);
    SQLRETURN result = SQL_ERROR;
    // The report ends with this `if`, so the driver has let go of the statuses before they are
    // cleared below.
    if (const RowReport report(handle, rowStatuses); report.isAttached()) {
        result =
            handle.execute(error, statement.getSQL(), statement._parameters, rowStatuses.size());
    } else {
        handle.fail(error, "execute", statement.getSQL());
    }

    if (result == SQL_ERROR) {
        // The SQLite driver does not say which rows it stored before the one that failed.
        if (!std::ranges::count(rowStatuses, ROW_FAILED)) {
            std::ranges::fill(rowStatuses, ROW_DIAGNOSTICS_UNAVAILABLE);
        }
        return nullptr;
    }
    // Without statuses, the check for row errors below finds nothing.
    if (result == SQL_NO_DATA) rowStatuses.clear();
    // Full success overrides what the driver wrote or left out. After success with information its
    // own statuses stand, and failed, succeeded, succeeded would give ROW_ERROR.
    if (result == SQL_SUCCESS) std::ranges::fill(rowStatuses, ROW_SUCCEEDED);
    if (std::ranges::count(rowStatuses, ROW_FAILED) ||
        std::ranges::count(rowStatuses, ROW_UNUSED)) {
        error = ROW_ERROR;
    }
    // The statement is shared, not handed over, so its owner can execute it again later.
    return makeResultSet(error, statement.getConnectionNumber(), std::move(lease),
                         statement._statement);
}

// At the end of the results and after a failure alike, the result set is deallocated and the
// caller's pointer becomes null. `error` tells the two apart: it stays SUCCESS at the end.
ODBCResultSet* ODBCDataSource::moreResults(ErrorEnum& error, ODBCResultSet*& resultSet) {
    error = resultSet ? SUCCESS : NOT_INITIALIZED;
    if (resultSet && !resultSet->_cursor->openNextResult(error)) deallocate(resultSet);
    return resultSet;
}

bool ODBCDataSource::deallocate(ODBCResultSet*& resultSet) {
    // The type of the base class selects the other overload; with the derived type this method
    // would call itself. The exchange also clears the caller's pointer.
    ResultSet* base = std::exchange(resultSet, nullptr);
    return deallocate(base);
}

DataSource::DBMSTypeEnum ODBCDataSource::getDBMSType() {
    const std::lock_guard lock(_mutex);
    return _dbmsType;
}

std::string ODBCDataSource::getDBMSVersion() {
    const std::lock_guard lock(_mutex);
    return _dbmsVersion;
}

bool ODBCDataSource::getInformation(ErrorEnum& error, std::string& value,
                                    unsigned int connectionNumber, InformationTypeEnum type) {
    // Indexed by InformationTypeEnum, so both must keep the same order.
    constexpr std::array<SQLUSMALLINT, 5> kCodes = {SQL_DATABASE_NAME, SQL_DBMS_NAME, SQL_DBMS_VER,
                                                    SQL_DRIVER_NAME, SQL_DRIVER_VER};
    const odbc::Lease lease = lockConnection(error, connectionNumber);
    // A type beyond the table fails with UNKNOWN_ERROR, which the lease has set.
    if (!lease || type >= kCodes.size()) return false;
    const auto text = lease.connection()->getInformation(kCodes[type]);
    if (!text) {
        odbc::logDiagnosticRecord(error, lease.connection()->handle(), SQL_HANDLE_DBC,
                                  "getInformation");
        return false;
    }
    // Reached only on success, so a failure leaves the caller's value untouched.
    value = *text;
    error = SUCCESS;
    return true;
}

bool ODBCDataSource::getInformation(unsigned int connectionNumber, InformationTypeEnum type,
                                    std::string& value) {
    ErrorEnum error{};
    return getInformation(error, value, connectionNumber, type);
}

// Uses the ODBC escape sequence for timestamps, which the driver translates into the form that its
// database understands.
std::string ODBCDataSource::format(const Timestamp& timestamp) const {
    return "{ts '" + timestamp.getString() + "'}";
}

}  // namespace quarnel
