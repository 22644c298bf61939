/*
 * Walks through the results of an executed statement, one row at a time. Opening a result binds
 * its columns, asks for the row count and fetches the first row; all later movement passes through
 * one scroll step, which keeps the flags, the position and the columns in line with the driver.
 * Going to the next result undoes the bindings first and then opens again.
 */
#include "core/src/strell/odbc/Cursor.h"

#include <algorithm>

namespace quarnel::odbc {

Cursor::~Cursor() {
    if (!_statement->handle()) return;
    unbind();
    if (!succeeded(SQLFreeStmt(_statement->handle(), SQL_CLOSE))) {
        _statement->fail("ODBCResultSet::destroy");
    }
}

void Cursor::unbind() {
    // The driver must let go of the column buffers before clearing the columns destroys them.
    if (!succeeded(SQLFreeStmt(_statement->handle(), SQL_UNBIND))) {
        _statement->fail("ODBCResultSet::destroy");
    }
    _columns.clear();
    _rowCount.reset();
    _position = -1;
    _empty = true;
    _onRow = false;
}

bool Cursor::open(Error& error) {
    SQLSMALLINT count = 0;
    if (!succeeded(SQLNumResultCols(_statement->handle(), &count))) {
        return _statement->fail(error, "countColumns");
    }
    _columns.resize(count);
    for (SQLSMALLINT index = 0; index < count; ++index) {
        if (!_columns[index].initialize(*_statement, index + 1, _dbms)) {
            return _statement->fail(error, "initialize");
        }
    }

    countRows();
    // A statement without columns, such as an update, has a row count but nothing to fetch. It
    // stays empty, so that `fetch` refuses.
    if (count == 0) return true;
    const SQLRETURN result = scroll(SQL_FETCH_NEXT, 0);
    if (!_onRow && result != SQL_NO_DATA) return _statement->fail(error, "fetchNext");
    _empty = !_onRow;

    // The SQLite driver counts only rows that were changed.
    return _empty || _rowCount != 0u || countRowsByWalking(error);
}

bool Cursor::countRowsByWalking(Error& error) {
    _rowCount.reset();
    // Calling the driver directly, not through `scroll`, leaves the position and the row flag
    // alone if the cursor cannot go back.
    if (!succeeded(SQLFetchScroll(_statement->handle(), SQL_FETCH_FIRST, 0))) {
        return true;  // A forward-only cursor could not come back.
    }
    // The first row is already fetched. With three rows, two more fetches succeed and the third
    // ends the loop at 3.
    unsigned long count = 1;
    while (succeeded(scroll(SQL_FETCH_NEXT, 0))) ++count;
    _rowCount = count;
    return succeeded(scroll(SQL_FETCH_FIRST, 0)) || _statement->fail(error, "fetchFirst");
}

bool Cursor::openNextResult(Error& error) {
    unbind();
    const SQLRETURN result = SQLMoreResults(_statement->handle());
    if (result == SQL_NO_DATA) return false;
    return succeeded(result) ? open(error) : _statement->fail(error, "moreResults");
}

void Cursor::countRows() {
    SQLLEN count = 0;
    if (!succeeded(SQLRowCount(_statement->handle(), &count))) {
        _statement->fail("countRows");
    } else if (count >= 0) {
        // A negative count means that the driver does not know, and leaves the count unset.
        _rowCount = count;
    }
}

std::optional<unsigned long> Cursor::rowIndex() const {
    if (!_onRow) return std::nullopt;
    if (_rowCount) return _position;  // The SQLite driver does not know it.

    SQLLEN number = 0;
    if (!succeeded(
            SQLGetStmtAttr(_statement->handle(), SQL_ATTR_ROW_NUMBER, &number, 0, nullptr))) {
        _statement->fail("getRowIndex");
    }
    if (number <= 0) return std::nullopt;
    // The driver counts rows from 1 and gives 0 when it cannot tell.
    return number - 1;
}

// Counts from 0. Of ten rows the last is 9, absolute 3 is 2, and relative -2 from 5 is 3.
SQLLEN Cursor::positionAfter(SQLSMALLINT orientation, SQLLEN offset) const {
    switch (orientation) {
        case SQL_FETCH_FIRST: return 0;
        case SQL_FETCH_LAST: return static_cast<SQLLEN>(_rowCount.value_or(0)) - 1;
        case SQL_FETCH_ABSOLUTE: return offset - 1;
        case SQL_FETCH_RELATIVE: return _position + offset;
        default: return _position + (orientation == SQL_FETCH_NEXT ? 1 : -1);
    }
}

SQLRETURN Cursor::scroll(SQLSMALLINT orientation, SQLLEN offset) {
    const SQLRETURN result = SQLFetchScroll(_statement->handle(), orientation, offset);
    _onRow = succeeded(result);
    if (_onRow || result == SQL_NO_DATA) {
        // The ends are one step outside the rows. Of three rows, moving on from 2 gives 3, and
        // moving on again stays at 3. Any failure other than running out of rows keeps the old
        // position.
        _position =
            std::clamp<SQLLEN>(positionAfter(orientation, offset), -1, _rowCount.value_or(1));
    }
    // Long values belong to the row just left.
    for (Column& column : _columns) column.forgetValue();
    return result;
}

bool Cursor::fetch(SQLSMALLINT orientation, SQLLEN offset, const char* method) {
    if (_empty) return false;
    const SQLRETURN result = scroll(orientation, offset);
    if (!_onRow && result != SQL_NO_DATA) _statement->fail(method);
    return _onRow;
}

const Column* Cursor::column(unsigned int index, const char* method) {
    const bool isLoaded = _onRow && index < _columns.size() && _columns[index].load(method);
    return isLoaded ? &_columns[index] : nullptr;
}

}  // namespace quarnel::odbc
