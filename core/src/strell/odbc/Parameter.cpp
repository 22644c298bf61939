#include "core/src/strell/odbc/Parameter.h"

#include <algorithm>

namespace quarnel::odbc {

SQL_TIMESTAMP_STRUCT toTimestampStruct(const Timestamp& timestamp) {
    const auto field = [](unsigned int value) { return static_cast<SQLUSMALLINT>(value); };
    return {static_cast<SQLSMALLINT>(timestamp.getYear()),
            field(timestamp.getMonth()),
            field(timestamp.getDay()),
            field(timestamp.getHour()),
            field(timestamp.getMinute()),
            field(timestamp.getSecond()),
            timestamp.getNanosecond()};
}

Parameter::Parameter(const ODBCStatement::ColumnMetadata& metadata, unsigned int rows)
    : _metadata(metadata) {
    clear(rows);
}

Parameter::Parameter(const DataSource::Value& value) : Parameter(ODBCStatement::TYPE_VARCHAR, 1) {
    const auto assignSized = [this](auto usualType, auto longType, SQLSMALLINT cType, auto& data) {
        const bool isLong = data.size() > ODBCStatement::VAR_BUFFER_SIZE;
        assign(isLong ? ODBCStatement::ColumnMetadata(longType, data.size(), 0) : usualType, cType,
               std::as_bytes(std::span(data)));
    };

    if (const auto* flag = std::get_if<bool>(&value)) {
        assign(ODBCStatement::TYPE_BIT, SQL_C_BIT, bytesOf(*flag));
    } else if (const auto* integer = std::get_if<long long>(&value)) {
        assign(ODBCStatement::TYPE_BIGINT, SQL_C_SBIGINT, bytesOf(*integer));
    } else if (const auto* real = std::get_if<double>(&value)) {
        assign(ODBCStatement::TYPE_DOUBLE, SQL_C_DOUBLE, bytesOf(*real));
    } else if (const auto* time = std::get_if<Timestamp>(&value)) {
        assign(ODBCStatement::TYPE_TIMESTAMP, SQL_C_TYPE_TIMESTAMP,
               bytesOf(toTimestampStruct(*time)));
    } else if (const auto* text = std::get_if<std::string>(&value)) {
        assignSized(ODBCStatement::TYPE_VARCHAR, ODBCStatement::TYPE_LONGVARCHAR, SQL_C_CHAR,
                    *text);
    } else if (const auto* data = std::get_if<std::vector<unsigned char>>(&value)) {
        assignSized(ODBCStatement::TYPE_VARBINARY, ODBCStatement::TYPE_LONGVARBINARY, SQL_C_BINARY,
                    *data);
    }
}

void Parameter::assign(const ODBCStatement::ColumnMetadata& metadata, SQLSMALLINT cType,
                       Bytes value) {
    _metadata = metadata;
    fixType(cType, value.size());
    set(0, value);
}

bool Parameter::fixType(SQLSMALLINT cType, std::size_t elementLength) {
    if (_cType != SQL_C_DEFAULT) return _cType == cType;
    _cType = cType;
    _elementLength = elementLength;
    clear(_lengths.size());
    return true;
}

void Parameter::set(unsigned int row, Bytes value) {
    std::ranges::copy(value, _elements.begin() + row * _elementLength);
    _lengths[row] = static_cast<SQLLEN>(value.size());
    _longValue.clear();
}

void Parameter::setLong(Bytes value, std::size_t characters) {
    _longValue.assign(value.begin(), value.end());
    _lengths[0] = SQL_LEN_DATA_AT_EXEC(static_cast<SQLLEN>(value.size()));
    _metadata.columnSize = characters;
    _metadata.type = _cType == SQL_C_BINARY ? ODBCStatement::TYPE_LONGVARBINARY
                                            : ODBCStatement::TYPE_LONGVARCHAR;
}

void Parameter::setNull(unsigned int row) {
    _lengths[row] = SQL_NULL_DATA;
    _longValue.clear();
}

void Parameter::clear(unsigned int rows) {
    // A driver reads the first row even of no rows, and may look for a terminator.
    const std::size_t capacity = std::max(rows, 1u);
    _elements.resize(capacity * _elementLength + sizeof(SQLWCHAR));
    _lengths.assign(capacity, SQL_NULL_DATA);
    _longValue.clear();
}

bool Parameter::bind(SQLHSTMT statement, SQLUSMALLINT number) {
    const SQLSMALLINT cType = _cType == SQL_C_DEFAULT ? SQL_C_CHAR : _cType;
    return succeeded(SQLBindParameter(statement, number, SQL_PARAM_INPUT, cType, _metadata.type,
                                      _metadata.columnSize, _metadata.decimalDigits,
                                      _elements.data(), _elementLength, _lengths.data()));
}

std::vector<std::byte>* Parameter::findLongValue(SQLPOINTER token) {
    return token == _elements.data() && !_longValue.empty() ? &_longValue : nullptr;
}

}  // namespace quarnel::odbc
