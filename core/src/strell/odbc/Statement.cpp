#include "core/src/strell/odbc/Statement.h"

#include <algorithm>
#include <utility>

#include "quarnel/base/Logger.h"

namespace quarnel::odbc {

Statement::Statement(std::shared_ptr<Connection> connection) : _connection(std::move(connection)) {
    if (!succeeded(SQLAllocHandle(SQL_HANDLE_STMT, _connection->handle(), &_handle))) {
        _handle = SQL_NULL_HSTMT;
    }
}

Statement::~Statement() {
    if (handle() && !succeeded(SQLFreeHandle(SQL_HANDLE_STMT, _handle))) fail("reset");
}

bool Statement::setAttribute(SQLINTEGER attribute, SQLPOINTER value) const {
    return succeeded(SQLSetStmtAttr(handle(), attribute, value, 0));
}

bool Statement::setCursorType(Error& error, SQLULEN type, const Caller& caller) const {
    if (setAttribute(SQL_ATTR_CURSOR_TYPE, asAttribute(type))) return true;
    fail(error, caller.diagnosticsMethod);
    Logger::log(caller.className, caller.method, "Using a 'dynamic' cursor as a fallback.");
    return setAttribute(SQL_ATTR_CURSOR_TYPE, asAttribute(SQL_CURSOR_DYNAMIC)) ||
           fail(error, caller.diagnosticsMethod);
}

bool Statement::prepare(Error& error, const std::string& sql) {
    _prepared = succeeded(SQLPrepare(handle(), asText(sql), SQL_NTS));
    return _prepared || fail(error, "initialize");
}

SQLRETURN Statement::execute(Error& error, const std::string& sql, std::span<Parameter> parameters,
                             unsigned int rows) const {
    error = DataSource::UNKNOWN_ERROR;
    if (!parameters.empty() && !bind(parameters, rows)) {
        fail("ODBCStatement::bindParameters");
        return SQL_ERROR;
    }

    SQLRETURN result =
        _prepared ? SQLExecute(handle()) : SQLExecDirect(handle(), asText(sql), SQL_NTS);
    while (result == SQL_NEED_DATA) {
        SQLPOINTER token = nullptr;
        result = SQLParamData(handle(), &token);
        if (result == SQL_NEED_DATA && !putData(error, sql, parameters, token)) {
            SQLCancel(handle());
            return SQL_ERROR;
        }
    }
    if (!succeeded(result) && result != SQL_NO_DATA) {
        fail(error, "execute", sql);
        return SQL_ERROR;
    }
    error = DataSource::SUCCESS;
    return result;
}

bool Statement::bind(std::span<Parameter> parameters, unsigned int rows) const {
    if (!setAttribute(SQL_ATTR_PARAM_BIND_TYPE, asAttribute(SQL_PARAM_BIND_BY_COLUMN)) ||
        !setAttribute(SQL_ATTR_PARAMSET_SIZE, asAttribute(std::max(rows, 1u)))) {
        return false;
    }
    SQLUSMALLINT number = 0;
    return std::ranges::all_of(
        parameters, [&](Parameter& parameter) { return parameter.bind(handle(), ++number); });
}

bool Statement::putData(Error& error, const std::string& sql, std::span<Parameter> parameters,
                        SQLPOINTER token) const {
    for (Parameter& parameter : parameters) {
        if (auto* value = parameter.findLongValue(token)) {
            return succeeded(SQLPutData(handle(), value->data(), value->size())) ||
                   fail(error, "execute", sql);
        }
    }
    Logger::log("ODBCDataSource", "execute", "Failed to locate data for SQLPutData.");
    return false;
}

bool Statement::fail(Error& error, const char* method, const std::string& sql) const {
    logDiagnosticRecord(error, handle(), SQL_HANDLE_STMT, method, sql);
    // Drivers have no one SQLSTATE for a connection that the server has dropped.
    if (error == DataSource::UNKNOWN_ERROR && _connection->isDead()) {
        error = DataSource::CONNECTION_FAILURE;
    }
    return false;
}

bool Statement::fail(const char* method) const {
    logDiagnosticRecord(handle(), SQL_HANDLE_STMT, method);
    return false;
}

}  // namespace quarnel::odbc
