#pragma once

#include <memory>
#include <span>
#include <string>

#include "core/src/strell/odbc/Connection.h"
#include "core/src/strell/odbc/Parameter.h"

namespace quarnel::odbc {

/// A statement handle. Every operation logs the diagnostics of its failure.
class Statement {
public:
    /// Who is named in the log.
    struct Caller {
        const char* className;
        const char* method;
        const char* diagnosticsMethod;
    };

    explicit Statement(std::shared_ptr<Connection> connection);
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;
    ~Statement();

    /// Null when the allocation failed, and once the connection, which frees it, has closed.
    SQLHSTMT handle() const { return _connection->isOpen() ? _handle : SQL_NULL_HSTMT; }

    bool setAttribute(SQLINTEGER attribute, SQLPOINTER value) const;
    /// Falls back to a dynamic cursor.
    bool setCursorType(Error& error, SQLULEN type, const Caller& caller) const;
    bool prepare(Error& error, const std::string& sql);
    /// Runs what was prepared, or else `sql`, with `rows` rows of `parameters`. Gives `SQL_ERROR`,
    /// or one of the three results that ODBC has for success.
    SQLRETURN execute(Error& error, const std::string& sql, std::span<Parameter> parameters = {},
                      unsigned int rows = 1) const;

    /// Logs and classifies the last failure; always false.
    bool fail(Error& error, const char* method, const std::string& sql = "") const;
    bool fail(const char* method) const;

private:
    bool bind(std::span<Parameter> parameters, unsigned int rows) const;
    /// Sends the value that the driver asks for by `token`.
    bool putData(Error& error, const std::string& sql, std::span<Parameter> parameters,
                 SQLPOINTER token) const;

    std::shared_ptr<Connection> _connection;
    SQLHSTMT _handle = SQL_NULL_HSTMT;
    bool _prepared = false;
};

}  // namespace quarnel::odbc
