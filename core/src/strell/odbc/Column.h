#pragma once

#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "core/src/strell/odbc/Statement.h"

namespace quarnel::odbc {

/// One column of a result, and its value in the current row. The driver writes into this object,
/// which must therefore stay in place.
class Column {
public:
    enum class Kind {
        Text,
        WideText,
        Binary,
        TinyInt,
        Short,
        Int,
        BigInt,
        Float,
        Double,
        Date,
        Timestamp,
        Guid
    };

    /// Learns the column's type, and binds it unless its values may be long.
    bool initialize(const Statement& statement, SQLUSMALLINT number, DataSource::DBMSTypeEnum dbms);
    /// Is due after each fetch.
    void forgetValue() { _longValue.reset(); }

    Kind kind() const { return _kind; }
    bool isText() const { return _kind == Kind::Text || _kind == Kind::WideText; }
    bool isBound() const { return !_buffer.empty(); }

    /// Fetches what the bound buffer does not hold. The members below count after success.
    bool load(const char* method);
    bool isNull() const { return _indicator == SQL_NULL_DATA; }
    /// Of a text or binary column.
    std::span<const unsigned char> bytes() const;
    /// Of a text column, in UTF-8.
    std::string text() const;
    /// Of a column of a fixed size; zero for NULL. `Int` and `BigInt` are both `long long`.
    template <class T>
    T as() const {
        T value{};
        if (!isNull()) std::memcpy(&value, _buffer.data(), sizeof value);
        return value;
    }

private:
    bool hasFixedSize() const { return !isText() && _kind != Kind::Binary; }
    std::size_t terminatorLength() const;
    bool readInPieces(std::vector<unsigned char>& value, const char* method);

    const Statement* _statement = nullptr;
    SQLUSMALLINT _number = 0;
    Kind _kind = Kind::Binary;
    SQLSMALLINT _cType = SQL_C_BINARY;
    std::vector<unsigned char> _buffer;
    SQLLEN _indicator = 0;
    std::optional<std::vector<unsigned char>> _longValue;
};

}  // namespace quarnel::odbc
