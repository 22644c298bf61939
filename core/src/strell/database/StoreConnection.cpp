#include "core/src/strell/database/StoreConnection.h"

#include <utility>

#include "quarnel/base/Logger.h"

namespace quarnel::strell {

StoreConnection::~StoreConnection() {
    if (_number != 0 && !_dataSource.disconnect(_number)) {
        Logger::log(_owner, std::string("~") + _owner, "Failed to disconnect from dataSource.");
    }
}

bool StoreConnection::connect() {
    if (_number == 0 && !_dataSource.connect(_number)) _number = 0;
    return _number != 0;
}

Rows StoreConnection::execute(const std::string& sql, const Values& values) {
    _lastError = DataSource::CONNECTION_FAILURE;
    if (!connect()) return nullptr;
    Rows rows(_dataSource.execute(_lastError, _number, sql, values), {&_dataSource});
    if (rows || _lastError != DataSource::CONNECTION_FAILURE || _inTransaction) return rows;

    _dataSource.disconnect(std::exchange(_number, 0));
    if (!connect()) return nullptr;
    rows = run(_dataSource, _number, sql, values);
    if (rows) Logger::log(_owner, "execute", "Recovered from database connection error.");
    return rows;
}

bool StoreConnection::transact(const std::function<bool()>& changes) {
    // SQLite would otherwise refuse to write if another connection has done so since the first
    // read.
    const bool isSQLite = _dataSource.getDBMSType() == DataSource::SQLITE;
    if (!execute(isSQLite ? "BEGIN IMMEDIATE" : "BEGIN")) return false;
    _inTransaction = true;
    const bool succeeded = changes() && execute("COMMIT");
    if (!succeeded) execute("ROLLBACK");
    _inTransaction = false;
    return succeeded;
}

}  // namespace quarnel::strell
