#pragma once

#include <string>

#include "quarnel/strell/odbc/ODBCDataSource.h"
#include "quarnel/strell/protocol/ArchiveID.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {

/// PostgreSQL has two drivers; the one for wide text must be asked for.
enum class Dbms { SQLite, PostgreSQL, PostgreSQLUnicode };

/// A new database with the tables of the shipped script: Archive, AnnotationAction,
/// AnnotationBinary, AnnotationText and AnnotationSymbol. Everything throws on failure.
///
/// PostgreSQL runs as one private server for the whole process, which takes seconds to start:
/// declare such tests with ONE_PROCESS.
class TestDatabase {
public:
    explicit TestDatabase(Dbms dbms = Dbms::SQLite,
                          strell::ArchiveID::TypeEnum idType = strell::ArchiveID::NUMERIC_ID);

    /// Initialized.
    ODBCDataSource& dataSource() { return _dataSource; }
    const std::string& connectionString() const { return _connectionString; }

    /// Runs SQL in the database's own shell. Gives a line for each row, with "|" between columns
    /// and no line end after the last.
    std::string shell(const std::string& sql) const;
    /// Has the PostgreSQL server end every connection to this database.
    void dropConnections() const;

private:
    Dbms _dbms;
    TemporaryDirectory _folder;
    std::string _location;  ///< As the shell takes it.
    std::string _connectionString;
    ODBCDataSource _dataSource;
};

}  // namespace quarnel::test
