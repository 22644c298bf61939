/*
 * Turns the records that a driver keeps after a failure into log lines and into one error value.
 * Both logging functions read all records of the handle first; the one with an error value also
 * adds the row and the SQL text, and classifies records by state and message until one yields a
 * known cause. The records belong to the last call on the handle, so they must be read before it
 * is used again.
 */
#include "core/src/strell/odbc/Diagnostics.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

#include "quarnel/base/Logger.h"
#include "quarnel/strell/odbc/ODBCDataSource.h"

namespace quarnel {

namespace odbc {
namespace {

struct Record {
    SQLSMALLINT number;
    std::string state;
    std::string message;

    std::string text() const { return '[' + state + ']' + message; }
};

std::vector<Record> readRecords(SQLHANDLE handle, SQLSMALLINT handleType, const char* method) {
    std::vector<Record> records;
    // Records are numbered from 1, and the first call that does not succeed, normally for want of
    // more records, ends the loop. The condition ends it too if the number wraps round to a
    // negative one.
    for (SQLSMALLINT number = 1; number > 0; ++number) {
        // A state has five characters and a terminator.
        std::array<char, 6> state{};
        std::array<char, 2000> message{};
        SQLINTEGER nativeError = 0;
        SQLSMALLINT length = 0;
        const SQLRETURN result = SQLGetDiagRec(
            handleType, handle, number, reinterpret_cast<SQLCHAR*>(state.data()), &nativeError,
            reinterpret_cast<SQLCHAR*>(message.data()), message.size() - 1, &length);
        if (result == SQL_INVALID_HANDLE) Logger::log("ODBC", method, "Invalid handle.");
        if (result == SQL_ERROR) {
            Logger::log("ODBC", "logDiagnosticRecord", "SQLGetDiagRec failed.");
        }
        // A message too long for the array is cut, but still counts as success and is kept.
        if (!succeeded(result)) break;
        records.push_back({number, state.data(), message.data()});
    }
    return records;
}

std::string describeRow(SQLHANDLE handle, SQLSMALLINT handleType, const Record& record) {
    SQLULEN rows = 0;
    SQLLEN row = 0;
    // Only statements have rows of parameters.
    if (handleType != SQL_HANDLE_STMT ||
        !succeeded(SQLGetStmtAttr(handle, SQL_ATTR_PARAMSET_SIZE, &rows, 0, nullptr)) ||
        !succeeded(SQLGetDiagField(handleType, handle, record.number, SQL_DIAG_ROW_NUMBER, &row, 0,
                                   nullptr))) {
        return "";
    }
    // Some drivers write only 32 bits, and for some the driver manager makes a number up.
    const auto number = static_cast<SQLINTEGER>(row);
    // Of three rows, the number 2 gives "Row Index: 1, ", while -1, 0 and 4 give nothing.
    const bool isRow = number > 0 && static_cast<SQLULEN>(number) <= rows;
    return isRow ? "Row Index: " + std::to_string(number - 1) + ", " : "";
}

}  // namespace

void logDiagnosticRecord(SQLHANDLE handle, SQLSMALLINT handleType, const char* method) {
    for (const Record& record : readRecords(handle, handleType, method)) {
        Logger::log("ODBC", method, record.text());
    }
}

void logDiagnosticRecord(Error& error, SQLHANDLE handle, SQLSMALLINT handleType, const char* method,
                         const std::string& sql) {
    // Remains if there are no records or none tells a cause.
    error = DataSource::UNKNOWN_ERROR;
    const std::string statement = sql.empty() ? "" : "SQL: \"" + sql + "\", ";
    for (const Record& record : readRecords(handle, handleType, method)) {
        Logger::log("ODBC", method,
                    describeRow(handle, handleType, record) + statement + "Driver Message:\n" +
                        record.text());
        // The first known cause stands; later records are still logged.
        if (error == DataSource::UNKNOWN_ERROR) {
            error = ODBCDataSource::identifyErrorType(record.state, record.message);
        }
    }
}

}  // namespace odbc

// Tests run from the exact to the general, and the first match decides. The state 23505, for
// example, is in no list of whole states, but its class 23 makes it a statement error.
DataSource::ErrorEnum ODBCDataSource::identifyErrorType(const std::string& state,
                                                        const std::string& message) {
    constexpr std::string_view kConnectionStates[] = {"08S01", "40003", "HYT01", "08000", "08001",
                                                      "08003", "08004", "08006", "08007", "08P01",
                                                      "53300", "57P01", "57P02", "57P03"};
    constexpr std::string_view kStatementClasses[] = {"21", "22", "23", "24", "26", "2F",
                                                      "34", "3D", "3F", "42", "44"};

    if (std::ranges::count(kConnectionStates, state)) return CONNECTION_FAILURE;
    // Must come before the classes, because 42 is one of them and would make this state a
    // statement error whatever its message says.
    if (state == "42000") {
        return message.find("filegroup is full.") != std::string::npos ? STORAGE_FULL
                                                                       : UNKNOWN_ERROR;
    }
    if (std::ranges::count(kStatementClasses, state.substr(0, 2))) return STATEMENT_ERROR;
    if (state == "40001") return SERIALIZATION_FAILURE;
    if (state == "53100") return STORAGE_FULL;
    // SQLite has one state for all that can go wrong.
    if (message.find("database or disk is full") != std::string::npos) return STORAGE_FULL;
    return UNKNOWN_ERROR;
}

}  // namespace quarnel
