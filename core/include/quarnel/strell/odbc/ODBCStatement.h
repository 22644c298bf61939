#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/base/UUID.h"
#include "quarnel/strell/odbc/ODBCDataSource.h"

namespace quarnel {

namespace odbc {
class Parameter;
}

/// An SQL statement with `?` parameters, and one or more rows of values for them, which
/// `ODBCDataSource::execute` runs any number of times. For one thread at a time.
class QUARNEL_API ODBCStatement {
public:
    /// The longest text or binary value, in characters, of a statement with several rows.
    static constexpr unsigned long long VAR_BUFFER_SIZE = 4000;
    static constexpr unsigned long long DATE_STRING_BUFFER_SIZE = 10;
    static constexpr unsigned long long TIME_STRING_BUFFER_SIZE = 16;
    static constexpr unsigned long long TIMESTAMP_STRING_BUFFER_SIZE = 27;

    /// The values are those of ODBC.
    enum SQLDataTypeEnum : short {
        TYPE_GUID = -11,
        TYPE_WLONGVARCHAR = -10,
        TYPE_WVARCHAR = -9,
        TYPE_WCHAR = -8,
        TYPE_BIT = -7,
        TYPE_TINYINT = -6,
        TYPE_BIGINT = -5,
        TYPE_LONGVARBINARY = -4,
        TYPE_VARBINARY = -3,
        TYPE_BINARY = -2,
        TYPE_LONGVARCHAR = -1,
        TYPE_UNKNOWN = 0,
        TYPE_CHAR = 1,
        TYPE_NUMERIC = 2,
        TYPE_DECIMAL = 3,
        TYPE_INTEGER = 4,
        TYPE_SMALLINT = 5,
        TYPE_FLOAT = 6,
        TYPE_REAL = 7,
        TYPE_DOUBLE = 8,
        TYPE_VARCHAR = 12,
        TYPE_DATE = 91,
        TYPE_TIME = 92,
        TYPE_TIMESTAMP = 93
    };

    /// Describes a parameter to the driver.
    struct QUARNEL_API ColumnMetadata {
        ColumnMetadata() = default;
        /// With the size and digits that are usual for the type.
        ColumnMetadata(SQLDataTypeEnum sqlType);
        ColumnMetadata(SQLDataTypeEnum sqlType, unsigned int size, short digits)
            : type(sqlType), columnSize(size), decimalDigits(digits) {}

        SQLDataTypeEnum type = TYPE_UNKNOWN;
        unsigned int columnSize = 0;
        short decimalDigits = 0;
    };

    /// `dataSource` must outlive the statement.
    explicit ODBCStatement(ODBCDataSource& dataSource);
    ODBCStatement(const ODBCStatement&) = delete;
    ODBCStatement& operator=(const ODBCStatement&) = delete;
    ~ODBCStatement();

    /// Opens a connection of its own when the statement has none. All values start as NULL.
    bool initialize(const std::string& sql, const std::vector<ColumnMetadata>& columns,
                    unsigned int maximumNumberOfRows);
    bool initialize(const std::string& sql, const std::vector<ColumnMetadata>& columns,
                    unsigned int maximumNumberOfRows, unsigned int connectionNumber);
    /// Optional. A failure deallocates the statement.
    bool prepare();
    bool prepare(DataSource::ErrorEnum& error);
    /// Closes the connection when it is the statement's own, or when `disconnect` says so.
    bool deallocate() { return deallocate(_ownsConnection); }
    bool deallocate(bool disconnect);

    /// Rows and columns count from 0. A column keeps to the type of its first setter.
    bool setBool(unsigned int row, unsigned short column, bool value);
    bool setChar(unsigned int row, unsigned short column, char value);
    bool setShort(unsigned int row, unsigned short column, short value);
    bool setInt(unsigned int row, unsigned short column, int value);
    bool setBigInt(unsigned int row, unsigned short column, long long value);
    bool setDouble(unsigned int row, unsigned short column, double value);
    /// These two refuse a zero character, at which drivers would cut the text.
    bool setString(unsigned int row, unsigned short column, const std::string& value);
    bool setWString(unsigned int row, unsigned short column, const std::wstring& value);
    bool setBinary(unsigned int row, unsigned short column,
                   const std::vector<unsigned char>& value);
    bool setTimestamp(unsigned int row, unsigned short column, const Timestamp& value);
    /// Takes an ODBC or an extended ISO 8601 text.
    bool setTimestamp(unsigned int row, unsigned short column, const std::string& value);
    /// The nil UUID is stored as NULL.
    bool setUUID(unsigned int row, unsigned short column, const UUID& value);
    bool setNull(unsigned int row, unsigned short column);

    void clearParameterValues();
    /// A real change also clears the values.
    bool changeMaximumNumberOfRows(unsigned int maximumNumberOfRows);

    bool isInitialized() const { return _statement != nullptr; }
    bool isPrepared() const { return _prepared; }
    bool ownsConnection() const { return _ownsConnection; }
    unsigned int getConnectionNumber() const { return _connectionNumber; }
    const std::string& getSQL() const { return _sql; }
    unsigned int getNumberOfColumns() const;
    /// Up to the highest row that has been set.
    unsigned int getNumberOfRows() const { return _numberOfRows; }
    unsigned int getMaximumNumberOfRows() const { return _maximumNumberOfRows; }

private:
    friend class ODBCDataSource;

    struct Cell {
        const char* setter;
        unsigned int row;
        unsigned short column;
    };

    bool mayInitialize(const std::string& sql) const;
    /// Null, with the reason logged, when there is no such cell.
    odbc::Parameter* find(const Cell& cell);
    /// Also fixes the column's C type, or is null when it has another.
    odbc::Parameter* find(const Cell& cell, short cType, std::size_t elementLength);
    template <class T>
    bool setFixed(const Cell& cell, short cType, const T& value);
    /// `value` holds `characters` of up to `characterSize` bytes each; without those two, bytes.
    bool setVariable(const Cell& cell, short cType, std::span<const std::byte> value,
                     std::size_t characters, std::size_t characterSize);
    bool setVariable(const Cell& cell, short cType, std::span<const std::byte> value) {
        return setVariable(cell, cType, value, value.size(), 1);
    }
    bool noteRow(unsigned int row);

    ODBCDataSource& _dataSource;
    std::shared_ptr<odbc::Statement> _statement;  ///< Shared with a result set that is out.
    unsigned int _connectionNumber = 0;
    bool _ownsConnection = false;
    bool _prepared = false;
    std::string _sql;
    std::vector<odbc::Parameter> _parameters;
    unsigned int _maximumNumberOfRows = 0;
    unsigned int _numberOfRows = 0;
};

}  // namespace quarnel
