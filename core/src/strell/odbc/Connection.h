#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "core/src/strell/odbc/Diagnostics.h"

namespace quarnel::odbc {

/// An ODBC environment, and what its connections are opened with.
class Environment {
public:
    struct Credentials {
        std::string dataSourceName;
        std::string userName;
        std::string password;
        std::string connectionString;  ///< Stands for the others unless it is empty.
    };

    explicit Environment(Credentials credentials) : _credentials(std::move(credentials)) {}
    Environment(const Environment&) = delete;
    Environment& operator=(const Environment&) = delete;
    ~Environment();

    bool allocate(bool useConnectionPooling, bool useCursorLibrary);
    /// A connected handle for the caller to close, or null. `method` names the caller in the log.
    SQLHDBC connect(const char* method) const;
    const Credentials& credentials() const { return _credentials; }

private:
    Credentials _credentials;
    bool _useCursorLibrary = false;
    SQLHENV _handle = SQL_NULL_HENV;
};

/// An open connection. Its statements share it, so that they can tell when it has been closed.
class Connection {
public:
    /// Null on failure.
    static std::shared_ptr<Connection> open(std::shared_ptr<const Environment> environment,
                                            const char* method);

    Connection(std::shared_ptr<const Environment> environment, SQLHDBC handle)
        : _environment(std::move(environment)), _handle(handle) {}
    ~Connection() { close(); }

    SQLHDBC handle() const { return _handle; }
    bool isOpen() const { return _handle != SQL_NULL_HDBC; }
    /// What the driver knows without asking the server.
    bool isDead() const;
    std::optional<std::string> getInformation(SQLUSMALLINT type) const;

    /// Leaves the connection open when the driver refuses.
    bool disconnect();
    /// Whatever the driver says.
    void close();

    /// Names the statement that `interrupt` cancels, or with null none.
    void setInterruptible(SQLHSTMT statement);
    /// For any thread.
    void interrupt();

private:
    friend class Lease;

    void free();

    std::shared_ptr<const Environment> _environment;
    SQLHDBC _handle;
    std::atomic<bool> _busy = false;
    std::mutex _interruptMutex;
    SQLHSTMT _interruptible = SQL_NULL_HSTMT;
};

/// The sole use of a connection, which any thread may end.
class Lease {
public:
    Lease() = default;
    /// Empty when the connection is busy.
    explicit Lease(std::shared_ptr<Connection> connection) {
        if (!connection->_busy.exchange(true)) _connection = std::move(connection);
    }
    Lease(Lease&&) = default;
    ~Lease() {
        if (_connection) _connection->_busy = false;
    }

    explicit operator bool() const { return _connection != nullptr; }
    const std::shared_ptr<Connection>& connection() const { return _connection; }

private:
    std::shared_ptr<Connection> _connection;
};

}  // namespace quarnel::odbc
