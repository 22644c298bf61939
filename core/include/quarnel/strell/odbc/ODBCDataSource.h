#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/DataSource.h"
#include "quarnel/strell/odbc/ODBCResultSet.h"

namespace quarnel {

class ODBCStatement;

namespace odbc {
class Connection;
class Environment;
class Lease;
class Statement;
}  // namespace odbc

/// A database behind an ODBC 3 driver. Failures are logged with the driver's diagnostics.
///
/// A result set keeps its connection busy until it is given back through `deallocate`, which must
/// be before `reset` and destruction.
class QUARNEL_API ODBCDataSource : public DataSource {
public:
    enum InformationTypeEnum : unsigned int {
        DATABASE_NAME = 0,
        DBMS_NAME = 1,
        DBMS_VERSION = 2,
        DRIVER_NAME = 3,
        DRIVER_VERSION = 4
    };

    /// The values of these three enumerations are those of ODBC.
    enum CursorTypeEnum { FORWARD_ONLY = 0, KEYSET_DRIVEN = 1, DYNAMIC = 2, STATIC = 3 };
    enum ConcurrencyEnum {
        DEFAULT_CONCURRENCY = 0,
        READ_ONLY = 1,
        LOCK = 2,
        ROW_VERSIONS = 3,
        VALUES = 4
    };
    enum RowStatusEnum : unsigned short {
        ROW_SUCCEEDED = 0,
        ROW_DIAGNOSTICS_UNAVAILABLE = 1,
        ROW_FAILED = 5,
        ROW_SUCCEEDED_WITH_INFORMATION = 6,
        ROW_UNUSED = 7
    };

    ODBCDataSource();
    ~ODBCDataSource() override;

    bool isInitialized() const override;
    /// Each tries one connection, and is false when already initialized. The first one pools.
    bool initialize(const std::string& dataSourceName, const std::string& userName,
                    const std::string& password) override;
    bool initialize(const std::string& dataSourceName, const std::string& userName,
                    const std::string& password, bool useConnectionPooling);
    bool initialize(const std::string& connectionString, bool useConnectionPooling);
    /// Closes all connections and forgets the credentials.
    void reset();

    /// Whether connections use the driver manager's cursor library; false once initialized.
    /// With unixODBC's, text and binary columns of more than 8091 bytes cannot be read.
    bool setUseCursorsLibrary(bool use);
    bool getUseCursorsLibrary() const;

    /// Numbers start at 1 and are never used again.
    bool connect(unsigned int& connectionNumber) override;
    /// False while the connection is busy; true for 0.
    bool disconnect(unsigned int connectionNumber) override;

    ResultSet* execute(ErrorEnum& error, unsigned int connectionNumber,
                       const std::string& sql) override;
    ResultSet* execute(unsigned int connectionNumber, const std::string& sql) override;
    /// Refuses a text that holds a zero byte, at which drivers would cut it.
    ResultSet* execute(ErrorEnum& error, unsigned int connectionNumber, const std::string& sql,
                       const std::vector<Value>& values) override;
    ODBCResultSet* execute(ErrorEnum& error, unsigned int connectionNumber, const std::string& sql,
                           CursorTypeEnum cursorType, ConcurrencyEnum concurrency);
    ODBCResultSet* execute(ErrorEnum& error, ODBCStatement& statement);
    /// For several rows of parameters. With `ROW_ERROR` there is a result, but some rows failed.
    /// Even without a result, the rows before the one that failed may have been stored.
    ODBCResultSet* execute(ErrorEnum& error, std::vector<RowStatusEnum>& rowStatuses,
                           ODBCStatement& statement);
    /// Moves the set to its statement's next result; without one, deallocates it and gives null.
    ODBCResultSet* moreResults(ErrorEnum& error, ODBCResultSet*& resultSet);

    void interrupt(unsigned int connectionNumber) override;

    using DataSource::deallocate;
    virtual bool deallocate(ODBCResultSet*& resultSet);

    DBMSTypeEnum getDBMSType() override;
    std::string getDBMSVersion() override;
    bool getInformation(ErrorEnum& error, std::string& value, unsigned int connectionNumber,
                        InformationTypeEnum type);
    bool getInformation(unsigned int connectionNumber, InformationTypeEnum type,
                        std::string& value);

    /// The ODBC escape, {ts '2013-03-05 07:08:09'}.
    std::string format(const Timestamp& timestamp) const override;

    /// What an SQLSTATE and its message say about a failure.
    static ErrorEnum identifyErrorType(const std::string& state, const std::string& message);

private:
    friend class ODBCStatement;

    bool initialize(std::unique_ptr<odbc::Environment> environment, bool useConnectionPooling);
    void identifyDBMS(const odbc::Connection& connection);
    std::shared_ptr<odbc::Connection> findConnection(unsigned int connectionNumber) const;
    /// Empty, with the reason in `error`, when the connection cannot be had.
    odbc::Lease lockConnection(ErrorEnum& error, unsigned int connectionNumber);
    ODBCResultSet* makeResultSet(ErrorEnum& error, unsigned int connectionNumber, odbc::Lease lease,
                                 std::shared_ptr<odbc::Statement> statement);

    mutable std::mutex _mutex;  ///< Is not held while a statement runs or a connection opens.
    std::shared_ptr<const odbc::Environment> _environment;  ///< Null until initialized.
    bool _useCursorLibrary = false;
    DBMSTypeEnum _dbmsType = UNKNOWN_DBMS;
    std::string _dbmsVersion;
    std::map<unsigned int, std::shared_ptr<odbc::Connection>> _connections;
    unsigned int _nextConnectionNumber = 1;
};

}  // namespace quarnel
