/*
 * Collects parameter values for an SQL statement, row by row and column by column, and manages the
 * connection it runs on. initialize() must succeed before prepare() or a setter can; it creates
 * the statement handle and one parameter per column. Setters pass through find(), which checks the
 * cell and settles the parameter's C type, then store the value and raise the count of filled
 * rows. deallocate() drops all of this, and can keep the connection for the next initialize().
 */
#include "quarnel/strell/odbc/ODBCStatement.h"

#include <algorithm>
#include <limits>

#include "core/src/strell/odbc/Statement.h"
#include "libs/unicode/Unicode.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/WideStrings.h"

namespace quarnel {

namespace {

/// Always false.
bool refuse(const char* method, const std::string& message) {
    Logger::log("ODBCStatement", method, message);
    return false;
}

constexpr char kTimestampTooLong[] =
    "Value too long. Values longer than ODBCStatement::TIMESTAMP_STRING_BUFFER_SIZE not supported.";

// Sizes the elements for UTF-8 text, so that VAR_BUFFER_SIZE characters fit even if each one takes
// four bytes.
constexpr std::size_t kLongestUtf8Character = 4;

constexpr char kZeroInText[] = "A text with a zero character cannot be stored as it is.";

// Builds the integer fields from bytes stored highest first, so the result does not depend on the
// machine's byte order. Bytes 00 11 22 33 become Data1 = 0x00112233. The last eight bytes go into
// Data4 unchanged.
SQLGUID toGuid(const UUID& uuid) {
    const auto& bytes = uuid.toVector();
    SQLGUID guid{};
    for (const int index : {0, 1, 2, 3}) guid.Data1 = guid.Data1 << 8 | bytes[index];
    guid.Data2 = bytes[4] << 8 | bytes[5];
    guid.Data3 = bytes[6] << 8 | bytes[7];
    std::copy(bytes.begin() + 8, bytes.end(), guid.Data4);
    return guid;
}

}  // namespace

// Picks a default size from the SQL type alone. Types without a case keep the defaults of the
// class.
ODBCStatement::ColumnMetadata::ColumnMetadata(SQLDataTypeEnum sqlType) : type(sqlType) {
    switch (type) {
        case TYPE_CHAR:
        case TYPE_VARCHAR:
        case TYPE_WCHAR:
        case TYPE_WVARCHAR:
        case TYPE_BINARY:
        case TYPE_VARBINARY: columnSize = VAR_BUFFER_SIZE; break;
        case TYPE_DATE: columnSize = DATE_STRING_BUFFER_SIZE; break;
        // The assignment replaces the whole object, so the type has to be passed again.
        case TYPE_TIME: *this = {type, TIME_STRING_BUFFER_SIZE, 7}; break;
        // The column size is one less than the element length that find() uses for timestamps
        // given as text.
        case TYPE_TIMESTAMP: *this = {type, TIMESTAMP_STRING_BUFFER_SIZE - 1, 7}; break;
        case TYPE_GUID: columnSize = 32; break;
        default: break;
    }
}

ODBCStatement::ODBCStatement(ODBCDataSource& dataSource) : _dataSource(dataSource) {}

ODBCStatement::~ODBCStatement() {
    deallocate();
}

// Both initialize() overloads ask this first. The message about empty SQL is logged only when the
// left side of the `||` is false.
bool ODBCStatement::mayInitialize(const std::string& sql) const {
    if (isInitialized()) {
        return refuse(
            "intialize",
            "Already initialized. ODBCStatement must be deallocated prior to reinitialization.");
    }
    return !sql.empty() || refuse("initialize", "Invalid sql: \"\"");
}

// Connection number 0 means there is none yet, so one is opened and marked as owned. A number kept
// from earlier is used again. If the other overload then fails, the new connection stays and a
// retry picks it up.
bool ODBCStatement::initialize(const std::string& sql, const std::vector<ColumnMetadata>& columns,
                               unsigned int maximumNumberOfRows) {
    // Checked before connecting, so that a call that must be refused does not open a connection.
    if (!mayInitialize(sql)) return false;
    if (_connectionNumber == 0) {
        if (!_dataSource.connect(_connectionNumber)) return false;
        _ownsConnection = true;
    }
    return initialize(sql, columns, maximumNumberOfRows, _connectionNumber);
}

// Works on a local statement until every check has passed. A failure up to that point leaves the
// members as they were, and the local handle goes away with its pointer.
bool ODBCStatement::initialize(const std::string& sql, const std::vector<ColumnMetadata>& columns,
                               unsigned int maximumNumberOfRows, unsigned int connectionNumber) {
    if (!mayInitialize(sql)) return false;
    if (connectionNumber == 0) return refuse("initialize", "Invalid connectionNumber: 0");
    // The projection counts columns by their type, and one TinyInt among them is enough to refuse.
    if (_dataSource.getDBMSType() == DataSource::POSTGRESQL &&
        std::ranges::count(columns, TYPE_TINYINT, &ColumnMetadata::type)) {
        return refuse("initialize", "TinyInt is not supported on Postgres.");
    }

    auto connection = _dataSource.findConnection(connectionNumber);
    if (!connection) return refuse("initialize", "Failed to get database connection handle.");
    auto statement = std::make_shared<odbc::Statement>(std::move(connection));
    if (!statement->handle()) return refuse("initialize", "Failed to allocate statementHandle.");
    DataSource::ErrorEnum error{};
    if (!statement->setCursorType(error, SQL_CURSOR_KEYSET_DRIVEN,
                                  {"ODBCStatement", "initialize", "ODBCStatement::initialize"})) {
        return false;
    }

    // An owned connection is closed when the caller brings a different one, and this must happen
    // before its number is overwritten. A call from the other overload passes the same number, so
    // the connection is kept.
    if (_ownsConnection && connectionNumber != _connectionNumber) {
        _dataSource.disconnect(_connectionNumber);
        _ownsConnection = false;
    }
    _statement = std::move(statement);
    _connectionNumber = connectionNumber;
    _sql = sql;
    _maximumNumberOfRows = maximumNumberOfRows;
    // The order of `columns` fixes the column numbers the setters use: the first entry is column
    // 0.
    for (const ColumnMetadata& column : columns) {
        _parameters.emplace_back(column, maximumNumberOfRows);
    }
    return true;
}

bool ODBCStatement::prepare() {
    DataSource::ErrorEnum error{};
    return prepare(error);
}

// A failure also deallocates, so initialize() has to be called again before another attempt. The
// `&&` keeps an uninitialized object from reaching the statement pointer.
bool ODBCStatement::prepare(DataSource::ErrorEnum& error) {
    error = isInitialized() ? DataSource::SUCCESS : DataSource::NOT_INITIALIZED;
    _prepared = isInitialized() && _statement->prepare(error, _sql);
    if (!_prepared) deallocate();
    return _prepared;
}

// Lets go of the statement before closing the connection it uses. Without `disconnect` the
// connection number survives, and the next initialize() without a number uses it again. If
// disconnecting fails, the number and the ownership mark stay, so the call can be repeated.
bool ODBCStatement::deallocate(bool disconnect) {
    _statement.reset();
    _parameters.clear();
    _sql.clear();
    _prepared = false;
    _numberOfRows = 0;
    if (!disconnect || _connectionNumber == 0) return true;
    if (!_dataSource.disconnect(_connectionNumber)) return false;
    _connectionNumber = 0;
    _ownsConnection = false;
    return true;
}

unsigned int ODBCStatement::getNumberOfColumns() const {
    return _parameters.size();
}

// Empties the parameters but keeps them in place, so column numbers remain valid. The count of
// filled rows starts again from 0.
void ODBCStatement::clearParameterValues() {
    for (odbc::Parameter& parameter : _parameters) parameter.clear(_maximumNumberOfRows);
    _numberOfRows = 0;
}

// A real change discards all values set so far, while asking for the current maximum keeps them
// and succeeds at once.
bool ODBCStatement::changeMaximumNumberOfRows(unsigned int maximumNumberOfRows) {
    if (maximumNumberOfRows == _maximumNumberOfRows) return true;
    if (!isInitialized()) return false;
    // ODBC keeps the addresses of bound parameter buffers, so the bindings are dropped before
    // clear() is given the new row count. If this fails, the old maximum and the values stay.
    if (!odbc::succeeded(SQLFreeStmt(_statement->handle(), SQL_RESET_PARAMS))) {
        return _statement->fail("resetParameters");
    }
    _maximumNumberOfRows = maximumNumberOfRows;
    clearParameterValues();
    return true;
}

// Rows and columns are counted from 0, so with a maximum of 10 the last valid row is 9. Refusals
// are logged under the setter's name. The pointer refers into the vector and must not be kept past
// deallocate().
odbc::Parameter* ODBCStatement::find(const Cell& cell) {
    if (!isInitialized()) {
        refuse(cell.setter, "ODBCStatement not initialized.");
    } else if (cell.row >= _maximumNumberOfRows) {
        refuse(cell.setter, "rowNumber out of range: " + std::to_string(cell.row));
    } else if (cell.column >= _parameters.size()) {
        refuse(cell.setter, "columnNumber out of range: " + std::to_string(cell.column));
    } else {
        return &_parameters[cell.column];
    }
    return nullptr;
}

// Also settles the C type and the element length in bytes. fixType() may turn down a type, and the
// setter then fails before anything is stored.
odbc::Parameter* ODBCStatement::find(const Cell& cell, short cType, std::size_t elementLength) {
    odbc::Parameter* parameter = find(cell);
    if (!parameter) return nullptr;
    // Text for a timestamp column gets the fixed timestamp length in place of the length the
    // setter asked for.
    if (cType == SQL_C_CHAR && parameter->sqlType() == TYPE_TIMESTAMP) {
        elementLength = TIMESTAMP_STRING_BUFFER_SIZE;
    }
    if (parameter->fixType(cType, elementLength)) return parameter;
    refuse("setCSqlDataType", "Altering parameter's C SQL Data type is not allowed.");
    return nullptr;
}

// Keeps the highest row used, so rows may be filled in any order: row 4 and then row 1 leave the
// count at 5. Callers have passed find(), so `row` is below the maximum and adding 1 cannot
// overflow. The result is true so that setters can end with this call.
bool ODBCStatement::noteRow(unsigned int row) {
    _numberOfRows = std::max(_numberOfRows, row + 1);
    return true;
}

// The size of T becomes the element length, so `cType` must name an ODBC type of the same width as
// T.
template <class T>
bool ODBCStatement::setFixed(const Cell& cell, short cType, const T& value) {
    odbc::Parameter* parameter = find(cell, cType, sizeof value);
    if (!parameter) return false;
    parameter->set(cell.row, odbc::bytesOf(value));
    return noteRow(cell.row);
}

// Stores a value that fits its element in the normal way. A longer one is possible only when the
// statement holds a single row and the column is not a timestamp.
bool ODBCStatement::setVariable(const Cell& cell, short cType, odbc::Bytes value,
                                std::size_t characters, std::size_t characterSize) {
    odbc::Parameter* parameter = find(cell, cType, VAR_BUFFER_SIZE * characterSize);
    if (!parameter) return false;

    // There are two limits: characters against VAR_BUFFER_SIZE, and bytes against the element. On
    // Postgres, VAR_BUFFER_SIZE + 1 ASCII letters from setWString would fit the four-byte elements
    // but still count as too long.
    if (characters <= VAR_BUFFER_SIZE && value.size() <= parameter->elementLength()) {
        parameter->set(cell.row, value);
    } else if (parameter->sqlType() == TYPE_TIMESTAMP) {
        return refuse(cell.setter, kTimestampTooLong);
    } else if (_maximumNumberOfRows > 1) {
        return refuse(cell.setter,
                      "Value too long. Values longer than ODBCStatement::VAR_BUFFER_SIZE not "
                      "supported when maximumNumberOfRows is set to be greater than one.");
    } else {
        // find() has checked the row against a maximum of one, so the long value can only belong
        // to row 0.
        parameter->setLong(value, characters);
    }
    return noteRow(cell.row);
}

bool ODBCStatement::setBool(unsigned int row, unsigned short column, bool value) {
    return setFixed({"setBool", row, column}, SQL_C_BIT, value);
}

bool ODBCStatement::setChar(unsigned int row, unsigned short column, char value) {
    return setFixed({"setChar", row, column}, SQL_C_TINYINT, value);
}

bool ODBCStatement::setShort(unsigned int row, unsigned short column, short value) {
    return setFixed({"setShort", row, column}, SQL_C_SHORT, value);
}

bool ODBCStatement::setInt(unsigned int row, unsigned short column, int value) {
    return setFixed({"setInt", row, column}, SQL_C_LONG, value);
}

bool ODBCStatement::setBigInt(unsigned int row, unsigned short column, long long value) {
    return setFixed({"setBigInt", row, column}, SQL_C_SBIGINT, value);
}

bool ODBCStatement::setDouble(unsigned int row, unsigned short column, double value) {
    return setFixed({"setDouble", row, column}, SQL_C_DOUBLE, value);
}

// A zero character anywhere in the text is refused. Data that may contain zeros can go through
// setBinary, which has no such check.
bool ODBCStatement::setString(unsigned int row, unsigned short column, const std::string& value) {
    if (value.find('\0') != std::string::npos) return refuse("setString", kZeroInText);
    return setVariable({"setString", row, column}, SQL_C_CHAR, std::as_bytes(std::span(value)));
}

bool ODBCStatement::setWString(unsigned int row, unsigned short column, const std::wstring& value) {
    const Cell cell{"setWString", row, column};
    if (value.find(L'\0') != std::wstring::npos) return refuse(cell.setter, kZeroInText);
    if (_dataSource.getDBMSType() == DataSource::POSTGRESQL) {
        // Its ANSI driver takes no wide parameters.
        const std::string text = wideToUtf8(value);
        // The length is given in wide characters, not in UTF-8 bytes. Ten euro signs take 30 bytes
        // but count as 10.
        return setVariable(cell, SQL_C_CHAR, std::as_bytes(std::span(text)), value.size(),
                           kLongestUtf8Character);
    }
    // The UTF-16 units are passed to the driver as raw bytes, which works only if SQLWCHAR has the
    // same size.
    static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
    // A character outside the Basic Multilingual Plane becomes two units and counts as two towards
    // the limit.
    const std::u16string units = unicode::toUtf16(value);
    return setVariable(cell, SQL_C_WCHAR, std::as_bytes(std::span(units)), units.size(),
                       sizeof(SQLWCHAR));
}

bool ODBCStatement::setBinary(unsigned int row, unsigned short column,
                              const std::vector<unsigned char>& value) {
    return setVariable({"setBinary", row, column}, SQL_C_BINARY, std::as_bytes(std::span(value)));
}

bool ODBCStatement::setTimestamp(unsigned int row, unsigned short column, const Timestamp& value) {
    // The year field of the ODBC struct is an SQLSMALLINT, so a year such as 40000 has to be
    // refused before the conversion.
    if (value.getYear() > std::numeric_limits<SQLSMALLINT>::max()) {
        return refuse("setTimestamp",
                      "Year is out of range: " + std::to_string(value.getYear()) + '.');
    }
    return setFixed({"setTimestamp", row, column}, SQL_C_TYPE_TIMESTAMP,
                    odbc::toTimestampStruct(value));
}

bool ODBCStatement::setTimestamp(unsigned int row, unsigned short column,
                                 const std::string& value) {
    // The length is checked here for every column type, because setVariable gives this refusal
    // only for timestamp columns.
    if (value.size() > TIMESTAMP_STRING_BUFFER_SIZE) {
        return refuse("setTimestamp", kTimestampTooLong);
    }
    std::string text = value;
    // Changes the ISO separator to the space used in ODBC timestamps: "2024-01-31T10:20:30"
    // becomes "2024-01-31 10:20:30". Text without a 'T' passes unchanged.
    if (const auto separator = text.find('T'); separator != std::string::npos) {
        text[separator] = ' ';
    }
    return setVariable({"setTimestamp", row, column}, SQL_C_CHAR, std::as_bytes(std::span(text)));
}

bool ODBCStatement::setUUID(unsigned int row, unsigned short column, const UUID& value) {
    const Cell cell{"setUUID", row, column};
    const std::string text = value.toString();
    // SQLite has no such type.
    const bool isSet = _dataSource.getDBMSType() == DataSource::SQLITE
                           ? setVariable(cell, SQL_C_CHAR, std::as_bytes(std::span(text)))
                           : setFixed(cell, SQL_C_GUID, toGuid(value));
    // A nil UUID ends up as null. It is stored as a value first, which settles the parameter's C
    // type as for other UUIDs, and only then is the row marked null.
    return isSet && (!value.isNil() || setNull(row, column));
}

// Uses the find() that leaves the C type alone, so a null does not decide which setter may fill
// the column later. A null row still counts as filled.
bool ODBCStatement::setNull(unsigned int row, unsigned short column) {
    odbc::Parameter* parameter = find({"setNull", row, column});
    if (!parameter) return false;
    parameter->setNull(row);
    return noteRow(row);
}

}  // namespace quarnel
