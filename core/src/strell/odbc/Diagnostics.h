#pragma once

#include <sql.h>
#include <sqlext.h>
#include <string>

#include "quarnel/base/DataSource.h"

namespace quarnel::odbc {

using Error = DataSource::ErrorEnum;

inline bool succeeded(SQLRETURN result) {
    return SQL_SUCCEEDED(result);
}

/// ODBC takes numeric attributes in the place of pointers.
inline SQLPOINTER asAttribute(SQLULEN value) {
    return reinterpret_cast<SQLPOINTER>(value);
}

/// ODBC does not declare its input texts constant.
inline SQLCHAR* asText(const std::string& text) {
    return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str()));
}

/// Logs the records that the driver holds for a handle after `method` has failed.
void logDiagnosticRecord(SQLHANDLE handle, SQLSMALLINT handleType, const char* method);
/// Also names the row and the statement, and sets `error` by the first record that tells a cause.
void logDiagnosticRecord(Error& error, SQLHANDLE handle, SQLSMALLINT handleType, const char* method,
                         const std::string& sql = "");

}  // namespace quarnel::odbc
