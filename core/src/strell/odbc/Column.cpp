/*
 * Reads one column of an ODBC result set. initialize() picks a C type for the column and, where
 * the size allows, binds a buffer that the driver fills on each fetch. load() then makes sure that
 * the whole value is at hand, fetching it in pieces if it was not bound or did not fit. bytes()
 * and text() rely on load() having succeeded for the current row.
 */
#include "core/src/strell/odbc/Column.h"

#include <algorithm>
#include <limits>
#include <new>

#include "quarnel/base/Logger.h"
#include "quarnel/base/WideStrings.h"

namespace quarnel::odbc {

namespace {

using Kind = Column::Kind;

constexpr SQLLEN kLongestBoundValue = 8091;
constexpr std::size_t kLongestValue = std::numeric_limits<int>::max();

// Tells how a column of one SQL type is read.
struct Binding {
    SQLSMALLINT sqlType;
    Kind kind;
    SQLSMALLINT cType;
    std::size_t size;  ///< 0 when the column says.
};

// SQLite keeps 64 bits in a column that it calls INTEGER, so none is read with fewer.
constexpr Binding kBindings[] = {
    {SQL_CHAR, Kind::Text, SQL_C_CHAR, 0},
    {SQL_VARCHAR, Kind::Text, SQL_C_CHAR, 0},
    {SQL_LONGVARCHAR, Kind::Text, SQL_C_CHAR, 0},
    {SQL_WCHAR, Kind::WideText, SQL_C_WCHAR, 0},
    {SQL_WVARCHAR, Kind::WideText, SQL_C_WCHAR, 0},
    {SQL_WLONGVARCHAR, Kind::WideText, SQL_C_WCHAR, 0},
    {SQL_BIT, Kind::TinyInt, SQL_C_TINYINT, sizeof(char)},
    {SQL_TINYINT, Kind::TinyInt, SQL_C_TINYINT, sizeof(char)},
    {SQL_SMALLINT, Kind::Short, SQL_C_SSHORT, sizeof(short)},
    {SQL_INTEGER, Kind::Int, SQL_C_SBIGINT, sizeof(long long)},
    {SQL_BIGINT, Kind::BigInt, SQL_C_SBIGINT, sizeof(long long)},
    {SQL_REAL, Kind::Float, SQL_C_FLOAT, sizeof(float)},
    {SQL_FLOAT, Kind::Double, SQL_C_DOUBLE, sizeof(double)},
    {SQL_DOUBLE, Kind::Double, SQL_C_DOUBLE, sizeof(double)},
    {SQL_TYPE_DATE, Kind::Date, SQL_C_TYPE_DATE, sizeof(SQL_DATE_STRUCT)},
    {SQL_TYPE_TIMESTAMP, Kind::Timestamp, SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)},
    {SQL_GUID, Kind::Guid, SQL_C_GUID, sizeof(SQLGUID)},
};

// Types that are not listed, such as SQL_VARBINARY, are read as raw bytes.
Binding bindingFor(SQLSMALLINT sqlType) {
    const auto* found = std::ranges::find(kBindings, sqlType, &Binding::sqlType);
    return found != std::end(kBindings) ? *found : Binding{sqlType, Kind::Binary, SQL_C_BINARY, 0};
}

}  // namespace

bool Column::initialize(const Statement& statement, SQLUSMALLINT number,
                        DataSource::DBMSTypeEnum dbms) {
    _statement = &statement;
    _number = number;

    // The SQLite driver's concise-type attribute is wrong where its description is right.
    const SQLHSTMT handle = statement.handle();
    SQLSMALLINT sqlType = 0;
    SQLULEN columnSize = 0;
    SQLLEN octets = 0;
    if (!succeeded(SQLDescribeCol(handle, number, nullptr, 0, nullptr, &sqlType, &columnSize,
                                  nullptr, nullptr)) ||
        !succeeded(
            SQLColAttribute(handle, number, SQL_DESC_OCTET_LENGTH, nullptr, 0, nullptr, &octets))) {
        return false;
    }
    // Some columns report no octet length, and then the described column size stands in for it.
    if (octets == 0) octets = static_cast<SQLLEN>(columnSize);

    const Binding binding = bindingFor(sqlType);
    _kind = binding.kind;
    _cType = binding.cType;
    if (hasFixedSize()) {
        _buffer.resize(binding.size);
    } else if (octets > 0 && octets <= kLongestBoundValue &&
               (isText() || dbms != DataSource::POSTGRESQL)) {
        // The driver ends text with a terminator, which needs room of its own: a text column of 10
        // bytes gets a buffer of 11. Columns of unknown or greater length stay unbound and are
        // left to load().
        _buffer.resize(octets + terminatorLength());
    }
    // The driver keeps the addresses of the buffer and the indicator, so neither may move or be
    // resized while the column is bound.
    return !isBound() || succeeded(SQLBindCol(handle, number, _cType, _buffer.data(),
                                              _buffer.size(), &_indicator));
}

std::size_t Column::terminatorLength() const {
    return _kind == Kind::Text ? 1 : _kind == Kind::WideText ? sizeof(SQLWCHAR) : 0;
}

bool Column::load(const char* method) {
    if (hasFixedSize() || _longValue) return true;
    // A value may be longer than its column says: SQLite enforces no length.
    const bool fits = _indicator >= 0 && _indicator + terminatorLength() <= _buffer.size();
    // In a buffer of 11 bytes, a text of 10 fits with its terminator, while one of 12 was cut
    // short and is read again. A negative length other than null also leads to reading in pieces.
    if (isBound() && (isNull() || fits)) return true;

    try {
        std::vector<unsigned char> value;
        if (!readInPieces(value, method)) return false;
        // Stored only once complete, so a failed read leaves no partial value behind.
        _longValue = std::move(value);
        return true;
    } catch (const std::bad_alloc& failure) {
        Logger::log("ODBCResultSet", method,
                    std::string("Memory allocation failed: ") + failure.what());
        return false;
    }
}

// Each call to SQLGetData continues where the last one stopped and reports how much was left
// before it. For a text of 3000 bytes, the first call brings 1024 of 3000, the next piece is set
// to 1976, and the second call completes it.
bool Column::readInPieces(std::vector<unsigned char>& value, const char* method) {
    std::size_t piece = 1024;
    while (value.size() + piece <= kLongestValue) {
        const std::size_t start = value.size();
        // Each piece has room for a terminator, which the next piece overwrites.
        value.resize(start + piece + terminatorLength());
        SQLLEN remaining = 0;
        const SQLRETURN result = SQLGetData(_statement->handle(), _number, _cType,
                                            value.data() + start, value.size() - start, &remaining);
        // SQL_NO_DATA means that the previous piece was the last. The remaining length is then
        // still 0, and the value ends at its present size.
        if (!succeeded(result) && result != SQL_NO_DATA) return _statement->fail(method);

        if (remaining != SQL_NO_TOTAL && remaining <= static_cast<SQLLEN>(piece)) {
            value.resize(start + std::max<SQLLEN>(remaining, 0));
            // The length now lives in the vector, so the indicator merely tells null from not
            // null.
            _indicator = remaining == SQL_NULL_DATA ? SQL_NULL_DATA : 0;
            return true;
        }
        value.resize(start + piece);
        // If the driver cannot tell the remaining length, the pieces double: 1024, 2048, 4096 and
        // so on.
        piece = remaining == SQL_NO_TOTAL ? 2 * piece : remaining - piece;
    }
    return false;
}

// The span points into the column's own storage and holds only as long as that value does. Null
// gives an empty span.
std::span<const unsigned char> Column::bytes() const {
    if (_longValue) return *_longValue;
    return std::span(_buffer).first(isNull() ? 0 : _indicator);
}

std::string Column::text() const {
    const auto value = bytes();
    if (_kind == Kind::Text) return {value.begin(), value.end()};

    std::wstring units;
    // An incomplete unit at the end is left out.
    for (std::size_t at = 0; at + sizeof(SQLWCHAR) <= value.size(); at += sizeof(SQLWCHAR)) {
        SQLWCHAR unit = 0;
        // Copied because the bytes need not be aligned for SQLWCHAR.
        std::memcpy(&unit, &value[at], sizeof unit);
        units += static_cast<wchar_t>(unit);
    }
    return wideToUtf8(units);
}

}  // namespace quarnel::odbc
