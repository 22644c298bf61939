#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "core/src/strell/odbc/Column.h"

namespace quarnel::odbc {

/// The position in the results of an executed statement. It keeps the connection to itself.
class Cursor {
public:
    Cursor(Lease lease, std::shared_ptr<Statement> statement, DataSource::DBMSTypeEnum dbms)
        : _lease(std::move(lease)), _statement(std::move(statement)), _dbms(dbms) {}
    ~Cursor();

    /// Binds the columns of the current result, and moves to its first row.
    bool open(Error& error);
    /// False when there is no further result, and on failure.
    bool openNextResult(Error& error);

    unsigned int columnCount() const { return _columns.size(); }
    std::optional<unsigned long> rowCount() const { return _rowCount; }
    std::optional<unsigned long> rowIndex() const;
    bool isEmpty() const { return _empty; }

    bool fetch(SQLSMALLINT orientation, SQLLEN offset, const char* method);
    /// With its value loaded; null without a current row or such a column, and on failure.
    const Column* column(unsigned int index, const char* method);

private:
    SQLRETURN scroll(SQLSMALLINT orientation, SQLLEN offset);
    SQLLEN positionAfter(SQLSMALLINT orientation, SQLLEN offset) const;
    void countRows();
    bool countRowsByWalking(Error& error);
    void unbind();

    Lease _lease;  ///< First, so that the statement is freed before the connection is.
    std::shared_ptr<Statement> _statement;
    DataSource::DBMSTypeEnum _dbms;
    std::vector<Column> _columns;
    std::optional<unsigned long> _rowCount;
    SQLLEN _position = -1;  ///< From -1 to the number of rows; holds only where that is known.
    bool _empty = true;
    bool _onRow = false;
};

}  // namespace quarnel::odbc
