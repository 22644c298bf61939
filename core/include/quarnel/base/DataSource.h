#pragma once

#include <cstddef>
#include <string>
#include <variant>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ResultSet.h"
#include "quarnel/base/Timestamp.h"

namespace quarnel {

/// A database that hands out numbered connections. Threads may share it; each connection serves
/// one caller at a time.
class QUARNEL_API DataSource {
public:
    enum DBMSTypeEnum {
        DB2 = 0,
        SQL_SERVER = 1,
        MYSQL = 2,
        ORACLE = 3,
        POSTGRESQL = 4,
        SQLITE = 5,
        UNKNOWN_DBMS = 6
    };

    enum ErrorEnum {
        SUCCESS = 0,
        NOT_INITIALIZED = 1,
        CONNECTION_BUSY = 2,     ///< Another caller is using the connection.
        CONNECTION_FAILURE = 3,  ///< It could not be made, or was lost.
        STATEMENT_ERROR = 4,     ///< The statement or its data was refused.
        OUT_OF_MEMORY = 5,
        UNKNOWN_ERROR = 6,
        ROW_ERROR = 7,              ///< Some rows of a batch failed.
        SERIALIZATION_FAILURE = 8,  ///< Refused to keep transactions serialisable.
        STORAGE_FULL = 9,
        // Other names of the same.
        NONE = SUCCESS,
        CONNECTION_ERROR = CONNECTION_FAILURE,
        ROW_ERRORS = ROW_ERROR
    };

    /// A value for a `?` of a statement; `nullptr` is SQL NULL.
    using Value = std::variant<std::nullptr_t, bool, long long, double, std::string,
                               std::vector<unsigned char>, Timestamp>;

    virtual ~DataSource();

    virtual bool isInitialized() const = 0;
    /// Names the database and the credentials for its connections. The password is never logged.
    virtual bool initialize(const std::string& dataSourceName, const std::string& userName,
                            const std::string& password) = 0;
    virtual bool connect(unsigned int& connectionNumber) = 0;
    virtual bool disconnect(unsigned int connectionNumber) = 0;

    /// Null on failure. The caller returns the result through `deallocate`.
    virtual ResultSet* execute(ErrorEnum& error, unsigned int connectionNumber,
                               const std::string& sql) = 0;
    virtual ResultSet* execute(unsigned int connectionNumber, const std::string& sql) = 0;
    /// Binds `values` to the `?` marks in order. They never become SQL text, so this is the form
    /// for anything that came from outside. A source that does not override it refuses them with
    /// `STATEMENT_ERROR`.
    virtual ResultSet* execute(ErrorEnum& error, unsigned int connectionNumber,
                               const std::string& sql, const std::vector<Value>& values);

    /// Makes the `execute` with values that another thread is in fail soon, where the database can
    /// do that. One that has only just begun may go on.
    virtual void interrupt(unsigned int /*connectionNumber*/) {}

    virtual DBMSTypeEnum getDBMSType() = 0;
    virtual std::string getDBMSVersion() = 0;

    /// An SQL literal, to the second.
    virtual std::string format(const Timestamp& timestamp) const;
    /// Deletes the result set and nulls the pointer; false when that was null.
    virtual bool deallocate(ResultSet*& resultSet);
};

}  // namespace quarnel
