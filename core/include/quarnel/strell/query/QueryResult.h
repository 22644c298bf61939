#pragma once

#include <list>
#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/ResultSet.h"
#include "quarnel/base/Serial.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

/// One row of a custom query. Its values lie one after the other in the data buffer, each in the
/// form of a `Serializer` (binary data bare), and the descriptors give their types and sizes.
class QUARNEL_API QueryResult : public Serial {
public:
    enum DataTypeEnum : unsigned int {
        DATA_TYPE_BOOL = 0,
        DATA_TYPE_CHAR = 1,
        DATA_TYPE_SHORT = 2,
        DATA_TYPE_INT = 3,
        DATA_TYPE_BIG_INT = 4,
        DATA_TYPE_DOUBLE = 5,
        DATA_TYPE_STRING = 6,
        DATA_TYPE_TIMESTAMP = 7,
        DATA_TYPE_BINARY = 8
    };

    struct ColumnDescriptorStruct {
        std::string name;
        DataTypeEnum type = DATA_TYPE_BOOL;
        unsigned int size = 0;  ///< Of the value in the data buffer, in bytes.
    };

    /// `data` is borrowed, shared by copies, and may be null.
    explicit QueryResult(Buffer* data) : _data(data) {}

    /// The archive that the row points into, with the row's offset; false when there is none.
    bool getArchiveInformation(ArchiveInformation& information) const;
    bool getColumnDescriptors(std::list<ColumnDescriptorStruct>& descriptors) const;
    Buffer* getData() const { return _data; }

    /// These three are for the server that answers the query.
    void setArchiveInformation(const ArchiveInformation& information) { _archive = information; }
    void setColumnDescriptors(const std::list<ColumnDescriptorStruct>& descriptors) {
        _descriptors = descriptors;
    }
    /// Packs the current row, one column for each descriptor, and sets the descriptors' sizes.
    /// False for SQL NULL and for a column of another type.
    bool readResultSet(std::list<ColumnDescriptorStruct>& descriptors, ResultSet* resultSet,
                       int firstColumn);

    bool serialize(Serializer& serializer) const override;
    /// Data for which no buffer is attached is skipped.
    bool deserialize(Deserializer& deserializer) override;

private:
    std::optional<ArchiveInformation> _archive;
    std::optional<std::list<ColumnDescriptorStruct>> _descriptors;
    Buffer* _data;
};

}  // namespace quarnel::strell
