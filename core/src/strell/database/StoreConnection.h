#pragma once

#include <functional>
#include <string>

#include "core/src/strell/database/Sql.h"

namespace quarnel::strell {

/// A table's own connection, which is made anew when it has been lost. Its owner locks.
class StoreConnection {
public:
    /// `owner` is the class that the log names.
    StoreConnection(DataSource& dataSource, const char* owner)
        : _dataSource(dataSource), _owner(owner) {}
    StoreConnection(const StoreConnection&) = delete;
    StoreConnection& operator=(const StoreConnection&) = delete;
    ~StoreConnection();

    DataSource& dataSource() const { return _dataSource; }
    /// 0 while there is no connection.
    unsigned int number() const { return _number; }

    /// True when already connected.
    bool connect();
    /// After a connection failure the statement runs once more, on a new connection.
    Rows execute(const std::string& sql, const Values& values = {});
    /// Of the last statement, which had no result.
    DataSource::ErrorEnum lastError() const { return _lastError; }
    /// Runs `changes`, which use this connection, as one transaction. When they are false, or stop
    /// short because the connection is lost, none of them takes effect.
    bool transact(const std::function<bool()>& changes);

private:
    DataSource& _dataSource;
    const char* _owner;
    unsigned int _number = 0;
    bool _inTransaction = false;
    DataSource::ErrorEnum _lastError{};
};

}  // namespace quarnel::strell
