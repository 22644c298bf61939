#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "core/src/strell/odbc/Diagnostics.h"
#include "quarnel/strell/odbc/ODBCStatement.h"

namespace quarnel::odbc {

using Bytes = std::span<const std::byte>;

template <class T>
Bytes bytesOf(const T& value) {
    return std::as_bytes(std::span(&value, 1));
}

/// The year must be below 32768.
SQL_TIMESTAMP_STRUCT toTimestampStruct(const Timestamp& timestamp);

/// The values of one `?` of a statement, one for each row, laid out as the driver reads them.
class Parameter {
public:
    Parameter(const ODBCStatement::ColumnMetadata& metadata, unsigned int rows);
    /// One row that holds `value`.
    explicit Parameter(const DataSource::Value& value);

    SQLSMALLINT sqlType() const { return _metadata.type; }
    std::size_t elementLength() const { return _elementLength; }

    /// The first call decides; false for another C type later.
    bool fixType(SQLSMALLINT cType, std::size_t elementLength);
    /// `value` must fit an element.
    void set(unsigned int row, Bytes value);
    /// For the only row: a value that is sent while the statement runs.
    void setLong(Bytes value, std::size_t characters);
    void setNull(unsigned int row);
    /// Makes every value NULL.
    void clear(unsigned int rows);

    bool bind(SQLHSTMT statement, SQLUSMALLINT number);
    /// The long value, when `token` is what the driver gives back to ask for it.
    std::vector<std::byte>* findLongValue(SQLPOINTER token);

private:
    void assign(const ODBCStatement::ColumnMetadata& metadata, SQLSMALLINT cType, Bytes value);

    ODBCStatement::ColumnMetadata _metadata;
    SQLSMALLINT _cType = SQL_C_DEFAULT;
    std::size_t _elementLength = 0;
    std::vector<std::byte> _elements;
    std::vector<SQLLEN> _lengths;
    std::vector<std::byte> _longValue;  ///< Empty when there is none.
};

}  // namespace quarnel::odbc
