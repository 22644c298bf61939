/*
 * Turns moves and typed reads on a query result into calls on the one cursor that the result set
 * owns. The fetch methods pick an ODBC fetch orientation and hand it to the cursor. A getter then
 * asks the cursor for a column, checks the column's kind, reports null through a flag and converts
 * the value. Getters that take the column number first are thin layers over the flag-taking ones
 * and turn null into failure. Kinds are matched strictly, so a caller has to pick the getter that
 * fits the column.
 */
#include "quarnel/strell/odbc/ODBCResultSet.h"

#include <utility>

#include "core/src/strell/odbc/Cursor.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/UUID.h"
#include "quarnel/base/WideStrings.h"
#include "quarnel/gis/Geometry.h"

namespace quarnel {

namespace {

using odbc::Column;
using Kind = Column::Kind;

/// True, with `isNull` set, when there is a column and it is of one of the kinds.
template <class... Kinds>
bool accept(const Column* column, bool& isNull, Kinds... kinds) {
    // The fold is true only if the kind differs from every kind in the list. On this path `isNull`
    // keeps whatever the caller had in it, so it means nothing after a refusal.
    if (!column || ((column->kind() != kinds) && ...)) return false;
    isNull = column->isNull();
    return true;
}

bool acceptText(const Column* column, bool& isNull) {
    return accept(column, isNull, Kind::Text, Kind::WideText);
}

// An Int column is read as long long because its value can lie outside int. 2147483647 fits,
// 3000000000 does not.
bool fitsInt(const Column& column) {
    return std::in_range<int>(column.as<long long>());
}

// The first three GUID fields are integers in the machine's byte order, so they are taken apart by
// shifts, highest byte first, rather than copied from memory. Data1 = 0x00112233 gives 00 11 22 33
// on any machine, as push_back keeps the low 8 bits of each shift. Data4 is already a byte array
// and is copied as it stands.
std::vector<unsigned char> toNetworkOrder(const SQLGUID& guid) {
    std::vector<unsigned char> bytes;
    for (const int shift : {24, 16, 8, 0}) bytes.push_back(guid.Data1 >> shift);
    for (const int shift : {8, 0}) bytes.push_back(guid.Data2 >> shift);
    for (const int shift : {8, 0}) bytes.push_back(guid.Data3 >> shift);
    bytes.insert(bytes.end(), std::begin(guid.Data4), std::end(guid.Data4));
    return bytes;
}

}  // namespace

// Takes ownership of the cursor. A geometry failure is only logged, so the result set can still be
// built and used for other types.
ODBCResultSet::ODBCResultSet(unsigned int connectionNumber, std::unique_ptr<odbc::Cursor> cursor)
    : ResultSet(connectionNumber), _cursor(std::move(cursor)) {
    if (!gis::Geometry::initialize()) {
        Logger::log("ODBCResultSet", "initialize",
                    "quarnel::Geometry failed to initialize. Attempts to use the get methods "
                    "involving geometry types will fail.");
    }
}

ODBCResultSet::~ODBCResultSet() = default;

bool ODBCResultSet::getNumberOfColumns(unsigned int& count) const {
    count = _cursor->columnCount();
    return true;
}

unsigned int ODBCResultSet::getNumberOfColumns() const {
    return _cursor->columnCount();
}

// Fails only if the cursor has no row count and the result is not empty. An empty result without a
// count is reported as 0 rows, and `count` is left alone on failure.
bool ODBCResultSet::getNumberOfRows(unsigned long& count) const {
    if (!_cursor->rowCount() && !isEmpty()) return false;
    count = _cursor->rowCount().value_or(0);
    return true;
}

// Returns 0 for an unknown count as well as for no rows. The overload with a bool result tells the
// two apart.
unsigned int ODBCResultSet::getNumberOfRows() const {
    return _cursor->rowCount().value_or(0);
}

// `row` is written only when the cursor has an index.
bool ODBCResultSet::getRowIndex(unsigned long& row) const {
    const auto index = _cursor->rowIndex();
    if (index) row = *index;
    return index.has_value();
}

unsigned int ODBCResultSet::getRowIndex() const {
    return _cursor->rowIndex().value_or(0);
}

bool ODBCResultSet::isEmpty() const {
    return _cursor->isEmpty();
}

// ODBC uses the offset only for absolute, relative and bookmark fetches, so this and the next
// three moves pass 0.
bool ODBCResultSet::fetchFirst() {
    return _cursor->fetch(SQL_FETCH_FIRST, 0, "fetchFirst");
}
bool ODBCResultSet::fetchLast() {
    return _cursor->fetch(SQL_FETCH_LAST, 0, "fetchLast");
}
bool ODBCResultSet::fetchNext() {
    return _cursor->fetch(SQL_FETCH_NEXT, 0, "fetchNext");
}
bool ODBCResultSet::fetchPrevious() {
    return _cursor->fetch(SQL_FETCH_PRIOR, 0, "fetchPrevious");
}

// Rows are counted from 0 here but from 1 in ODBC, so row 0 is fetched as 1. Widening to SQLLEN
// before the addition keeps the largest unsigned int from wrapping to 0.
bool ODBCResultSet::fetchAbsolute(unsigned int row) {
    return _cursor->fetch(SQL_FETCH_ABSOLUTE, SQLLEN{row} + 1, "fetchAbsolute");
}

// A negative offset moves backwards. In ODBC an offset of 0 fetches the current row again.
bool ODBCResultSet::fetchRelative(int offset) {
    return _cursor->fetch(SQL_FETCH_RELATIVE, offset, "fetchRelative");
}

// A TinyInt is true when it is not zero. Text is judged by its first character: "0" and "false"
// give false, "1" and "true" give true, and null gives false with `isNull` set.
bool ODBCResultSet::getBool(bool& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getBool");
    if (accept(source, isNull, Kind::TinyInt)) {
        value = source->as<char>() != 0;
        return true;
    }
    if (!acceptText(source, isNull)) return false;
    const std::string text = source->text();
    // Text that is empty but not null has no first character to judge. Null text passes, and the
    // `!isNull` test below then stops before text[0] is read.
    if (text.empty() && !isNull) return false;
    value = !isNull && text[0] != '0' && text[0] != 'f';
    return true;
}

// The column must also be bound, whichever of the two kinds it has. `isNull` may already be set
// when an unbound column is refused.
bool ODBCResultSet::getChar(char& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getChar");
    if (!accept(source, isNull, Kind::TinyInt, Kind::Text) || !source->isBound()) return false;
    value = source->as<char>();
    return true;
}

bool ODBCResultSet::getShort(short& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getShort");
    if (!accept(source, isNull, Kind::Short)) return false;
    value = source->as<short>();
    return true;
}

// Fails for an Int column whose value is outside int, so that it is never cut short. getBigInt
// takes over those values.
bool ODBCResultSet::getInt(int& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getInt");
    if (!accept(source, isNull, Kind::Int) || !fitsInt(*source)) return false;
    value = static_cast<int>(source->as<long long>());
    return true;
}

// Shares Int columns with getInt by value: 5 is refused here and read there, while 3000000000 is
// read here and refused there. Unlike the other getters, this one succeeds for a null in a column
// of any kind, with `value` set to 0 unless the column counts as big.
bool ODBCResultSet::getBigInt(long long& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getBigInt");
    if (!source) return false;
    isNull = source->isNull();
    const bool isBig =
        source->kind() == Kind::BigInt || (source->kind() == Kind::Int && !fitsInt(*source));
    value = isBig ? source->as<long long>() : 0;
    return isBig || isNull;
}

bool ODBCResultSet::getDouble(double& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getDouble");
    if (!accept(source, isNull, Kind::Float, Kind::Double)) return false;
    // The value must be read at the width of its kind. A float is widened to double only after
    // that.
    value = source->kind() == Kind::Float ? source->as<float>() : source->as<double>();
    return true;
}

bool ODBCResultSet::getString(std::string& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getString");
    if (!acceptText(source, isNull)) return false;
    value = source->text();
    return true;
}

bool ODBCResultSet::getWString(std::wstring& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getWString");
    if (!acceptText(source, isNull)) return false;
    value = utf8ToWide(source->text());
    return true;
}

bool ODBCResultSet::getBinary(std::vector<unsigned char>& value, bool& isNull,
                              unsigned int column) const {
    const Column* source = _cursor->column(column, "getBinary");
    if (!accept(source, isNull, Kind::Binary)) return false;
    // The two ends come from separate calls, so bytes() has to return a view of the same storage
    // each time.
    value.assign(source->bytes().begin(), source->bytes().end());
    return true;
}

bool ODBCResultSet::getBinary(Buffer& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getBinary");
    if (!accept(source, isNull, Kind::Binary)) return false;
    if (isNull) value.clear();
    const auto bytes = source->bytes();
    // An empty value succeeds without a write. Otherwise a short write counts as failure, and
    // std::ssize keeps the comparison signed.
    return bytes.empty() || value.write(bytes.data(), bytes.size()) == std::ssize(bytes);
}

// A Date column gives midnight of that day, with the time parts all 0.
bool ODBCResultSet::getTimestamp(Timestamp& value, bool& isNull, unsigned int column) const {
    const Column* source = _cursor->column(column, "getTimestamp");
    if (!accept(source, isNull, Kind::Date, Kind::Timestamp)) return false;
    if (source->kind() == Kind::Date) {
        const auto date = source->as<SQL_DATE_STRUCT>();
        value = Timestamp(date.year, date.month, date.day, 0, 0, 0, 0);
    } else {
        const auto time = source->as<SQL_TIMESTAMP_STRUCT>();
        value = Timestamp(time.year, time.month, time.day, time.hour, time.minute, time.second,
                          time.fraction);
    }
    return true;
}

// Reads a native GUID or its text form. The text must have exactly 36 characters, which is 32 hex
// digits and 4 hyphens, before it is parsed. Null text gives the nil UUID and succeeds.
bool ODBCResultSet::getUUID(UUID& value, bool& isNull, unsigned int column) const {
    constexpr std::size_t kTextLength = 36;
    const Column* source = _cursor->column(column, "getUUID");
    if (accept(source, isNull, Kind::Guid)) return value.set(toNetworkOrder(source->as<SQLGUID>()));
    if (!acceptText(source, isNull)) return false;
    if (isNull) value.setNil();
    const std::string text = source->text();
    return isNull || (text.size() == kTextLength && value.set(text));
}

// Goes through getInt, so only values in the range of int can be read, even where long is wider.
bool ODBCResultSet::getLong(unsigned int column, long& value) {
    int narrow = 0;
    bool isNull = false;
    if (!getInt(narrow, isNull, column)) return false;
    value = narrow;
    return !isNull;
}

// False means either an unsuitable column or a null, here and in the getters below. `value` may
// have been overwritten even so; callers that must tell the cases apart need the overload with
// `isNull`.
bool ODBCResultSet::getBool(unsigned int column, bool& value) {
    bool isNull = false;
    return getBool(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getChar(unsigned int column, char& value) {
    bool isNull = false;
    return getChar(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getShort(unsigned int column, short& value) {
    bool isNull = false;
    return getShort(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getInt(unsigned int column, int& value) {
    bool isNull = false;
    return getInt(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getBigInt(unsigned int column, long long& value) {
    bool isNull = false;
    return getBigInt(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getDouble(unsigned int column, double& value) {
    bool isNull = false;
    return getDouble(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getString(unsigned int column, std::string& value) {
    bool isNull = false;
    return getString(value, isNull, column) && !isNull;
}

// A null clears the buffer although the result is false.
bool ODBCResultSet::getBinary(unsigned int column, Buffer& value) {
    bool isNull = false;
    return getBinary(value, isNull, column) && !isNull;
}

bool ODBCResultSet::getTimestamp(unsigned int column, Timestamp& value) {
    bool isNull = false;
    return getTimestamp(value, isNull, column) && !isNull;
}

}  // namespace quarnel
