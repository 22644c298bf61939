/*
 * Opens, questions and closes ODBC connections on the driver's raw handles. An environment is
 * allocated once and then connects with the credentials it holds. Each connection shares its
 * environment, whose handle therefore outlives the connection's own. A null handle marks a
 * connection as closed, and both ways of closing it end in the same release. The statement to
 * cancel has a mutex of its own, because cancelling may come from any thread.
 */
#include "core/src/strell/odbc/Connection.h"

#include <array>
#include <utility>

namespace quarnel::odbc {

Environment::~Environment() {
    if (_handle) SQLFreeHandle(SQL_HANDLE_ENV, _handle);
}

bool Environment::allocate(bool useConnectionPooling, bool useCursorLibrary) {
    _useCursorLibrary = useCursorLibrary;
    // Pooling belongs to the process, not to one environment, so it is set on the null handle and
    // before the environment is allocated. A refusal is only logged.
    if (useConnectionPooling && SQLSetEnvAttr(SQL_NULL_HENV, SQL_ATTR_CONNECTION_POOLING,
                                              asAttribute(SQL_CP_ONE_PER_HENV), 0) != SQL_SUCCESS) {
        logDiagnosticRecord(SQL_NULL_HENV, SQL_HANDLE_ENV, "initialize");
    }
    if (succeeded(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &_handle)) &&
        succeeded(SQLSetEnvAttr(_handle, SQL_ATTR_ODBC_VERSION, asAttribute(SQL_OV_ODBC3), 0))) {
        return true;
    }
    logDiagnosticRecord(_handle, SQL_HANDLE_ENV, "initialize");
    return false;
}

SQLHDBC Environment::connect(const char* method) const {
    SQLHDBC handle = SQL_NULL_HDBC;
    SQLRETURN result = SQLAllocHandle(SQL_HANDLE_DBC, _handle, &handle);
    // The cursor library has to be chosen before the handle is connected.
    if (succeeded(result) && _useCursorLibrary) {
        result = SQLSetConnectAttr(handle, SQL_ATTR_ODBC_CURSORS, asAttribute(SQL_CUR_USE_ODBC), 0);
    }
    if (succeeded(result)) {
        // PostgreSQL's driver sets the locale and then reads its name, which the next to do so
        // frees.
        static std::mutex mutex;
        const std::lock_guard lock(mutex);
        const auto& [name, user, password, connectionString] = _credentials;
        result = connectionString.empty()
                     ? SQLConnect(handle, asText(name), SQL_NTS, asText(user), SQL_NTS,
                                  asText(password), SQL_NTS)
                     : SQLDriverConnect(handle, nullptr, asText(connectionString), SQL_NTS, nullptr,
                                        0, nullptr, SQL_DRIVER_NOPROMPT);
    }
    if (succeeded(result)) return handle;

    logDiagnosticRecord(handle, SQL_HANDLE_DBC, method);
    // The handle may exist although connecting failed. Its records must be read before it is
    // freed.
    if (handle) SQLFreeHandle(SQL_HANDLE_DBC, handle);
    return SQL_NULL_HDBC;
}

std::shared_ptr<Connection> Connection::open(std::shared_ptr<const Environment> environment,
                                             const char* method) {
    const SQLHDBC handle = environment->connect(method);
    return handle ? std::make_shared<Connection>(std::move(environment), handle) : nullptr;
}

bool Connection::isDead() const {
    SQLULEN dead = SQL_CD_FALSE;
    SQLGetConnectAttr(_handle, SQL_ATTR_CONNECTION_DEAD, &dead, 0, nullptr);
    return dead == SQL_CD_TRUE;
}

std::optional<std::string> Connection::getInformation(SQLUSMALLINT type) const {
    std::array<char, 1024> text{};
    SQLSMALLINT length = 0;
    // A longer text is cut, which still counts as success. The array starts zeroed and its last
    // byte is withheld, so the text always ends.
    if (!succeeded(SQLGetInfo(_handle, type, text.data(), text.size() - 1, &length))) return {};
    return text.data();
}

bool Connection::disconnect() {
    if (!succeeded(SQLDisconnect(_handle))) {
        logDiagnosticRecord(_handle, SQL_HANDLE_DBC, "disconnect");
        return false;
    }
    free();
    return true;
}

void Connection::close() {
    if (!isOpen()) return;
    SQLDisconnect(_handle);
    free();
}

void Connection::setInterruptible(SQLHSTMT statement) {
    const std::lock_guard lock(_interruptMutex);
    // Taking the mutex waits for a cancel in progress, so a statement withdrawn here can be freed
    // afterwards.
    _interruptible = statement;
}

void Connection::interrupt() {
    const std::lock_guard lock(_interruptMutex);
    if (_interruptible) SQLCancel(_interruptible);
}

void Connection::free() {
    // The environment is let go last, since its handle may be freed only after those of its
    // connections.
    SQLFreeHandle(SQL_HANDLE_DBC, std::exchange(_handle, nullptr));
    _environment.reset();
}

}  // namespace quarnel::odbc
