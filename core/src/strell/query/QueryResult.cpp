#include "quarnel/strell/query/QueryResult.h"

#include "core/src/strell/protocol/Payload.h"
#include "quarnel/base/BufferSerializer.h"

namespace quarnel::strell {

namespace {

using Descriptors = std::list<QueryResult::ColumnDescriptorStruct>;

template <class T>
using Getter = bool (ResultSet::*)(unsigned int column, T& value);

template <class T>
bool packAs(Getter<T> get, ResultSet& row, unsigned int column, Buffer& data) {
    T value{};
    return (row.*get)(column, value) && BufferSerializer(&data).serialize(value);
}

bool pack(QueryResult::DataTypeEnum type, ResultSet& row, unsigned int column, Buffer& data) {
    switch (type) {
        case QueryResult::DATA_TYPE_BOOL:
            return packAs<bool>(&ResultSet::getBool, row, column, data);
        case QueryResult::DATA_TYPE_CHAR:
            return packAs<char>(&ResultSet::getChar, row, column, data);
        case QueryResult::DATA_TYPE_SHORT:
            return packAs<short>(&ResultSet::getShort, row, column, data);
        case QueryResult::DATA_TYPE_INT: return packAs<int>(&ResultSet::getInt, row, column, data);
        case QueryResult::DATA_TYPE_BIG_INT:
            return packAs<long long>(&ResultSet::getBigInt, row, column, data);
        case QueryResult::DATA_TYPE_DOUBLE:
            return packAs<double>(&ResultSet::getDouble, row, column, data);
        case QueryResult::DATA_TYPE_STRING:
            return packAs<std::string>(&ResultSet::getString, row, column, data);
        case QueryResult::DATA_TYPE_TIMESTAMP:
            return packAs<Timestamp>(&ResultSet::getTimestamp, row, column, data);
        case QueryResult::DATA_TYPE_BINARY: {
            Buffer bytes;
            return row.getBinary(column, bytes) && bytes.copy(data);
        }
    }
    return false;
}

bool writeDescriptors(Serializer& out, const Descriptors& descriptors) {
    if (!out.serialize(static_cast<unsigned int>(descriptors.size()))) return false;
    for (const auto& [name, type, size] : descriptors) {
        if (!out.serializeAll(name, static_cast<unsigned int>(type), size)) return false;
    }
    return true;
}

bool readDescriptors(Deserializer& in, Descriptors& descriptors) {
    unsigned int count = 0;
    if (!in.deserialize(count)) return false;
    for (; count > 0; --count) {
        auto& descriptor = descriptors.emplace_back();
        unsigned int type = 0;
        if (!in.deserializeAll(descriptor.name, type, descriptor.size)) return false;
        descriptor.type = QueryResult::DataTypeEnum{type};
    }
    return true;
}

}  // namespace

bool QueryResult::getArchiveInformation(ArchiveInformation& information) const {
    if (_archive) information = *_archive;
    return _archive.has_value();
}

bool QueryResult::getColumnDescriptors(Descriptors& descriptors) const {
    if (_descriptors) descriptors = *_descriptors;
    return _descriptors.has_value();
}

bool QueryResult::readResultSet(Descriptors& descriptors, ResultSet* resultSet, int firstColumn) {
    if (descriptors.empty()) {
        if (_data) _data->clear();
        return true;
    }
    if (!resultSet || !_data || firstColumn < 0) return false;
    auto column = static_cast<unsigned int>(firstColumn);
    if (resultSet->getNumberOfColumns() < column + descriptors.size()) return false;

    _data->clear();
    for (ColumnDescriptorStruct& descriptor : descriptors) {
        const unsigned int lengthBefore = _data->getLength();
        if (!pack(descriptor.type, *resultSet, column++, *_data)) return false;
        descriptor.size = _data->getLength() - lengthBefore;
    }
    _descriptors = descriptors;
    return true;
}

bool QueryResult::serialize(Serializer& serializer) const {
    return serializer.serialize(_archive.has_value()) &&
           (!_archive || serializer.serialize(*_archive)) &&
           serializer.serialize(_descriptors.has_value()) &&
           (!_descriptors || writeDescriptors(serializer, *_descriptors)) &&
           writePayload(serializer, _data);
}

bool QueryResult::deserialize(Deserializer& deserializer) {
    _archive.reset();
    _descriptors.reset();
    if (_data) _data->clear();

    bool hasArchive = false;
    bool hasDescriptors = false;
    return deserializer.deserialize(hasArchive) &&
           (!hasArchive || deserializer.deserialize(_archive.emplace())) &&
           deserializer.deserialize(hasDescriptors) &&
           (!hasDescriptors || readDescriptors(deserializer, _descriptors.emplace())) &&
           readPayload(deserializer, _data) != PayloadRead::Failed;
}

}  // namespace quarnel::strell
