#pragma once

#include <map>
#include <optional>
#include <vector>

#include "quarnel/base/Serial.h"
#include "quarnel/protocols/jpip/Message.h"

namespace quarnel::protocols::jpip {

/// One data-bin, put together from messages in any order. It takes memory only for the bytes that
/// arrived, whatever their offsets.
class QUARNEL_API Bin : public Serial {
public:
    enum TypeEnum { PRECINCT = 0, TILE_HEADER = 1, TILE = 2, MAIN_HEADER = 3, METADATA = 4 };

    /// The kind of bin that a class of messages feeds, if any.
    static std::optional<TypeEnum> getTypeOfClass(unsigned int classID);

    Bin(unsigned long long id, TypeEnum type) : _id(id), _type(type) {}

    /// Also clears.
    void set(unsigned long long id, TypeEnum type) { *this = Bin(id, type); }
    void clear() { set(_id, _type); }
    /// Refuses a message for another bin, one that ends beyond 4 GiB - 1, and one that would make a
    /// complete bin longer.
    bool update(const Message& message);
    bool copy(Bin& target) const;

    /// Appends a valid bin's bytes up to the first gap. False when there are none.
    bool getData(Buffer& data) const;
    unsigned long long getID() const { return _id; }
    TypeEnum getType() const { return _type; }
    /// The highest end that a message had.
    unsigned int getLength() const;
    /// A precinct is valid from its first message on, any other bin once it is complete.
    bool isValid() const { return _type == PRECINCT ? !_ranges.empty() : isComplete(); }
    bool isComplete() const { return _lastByte && _ranges.size() == 1 && _ranges.contains(0); }

    /// The form spells out the gaps. Ranges behind gaps that dwarf the data are therefore left out,
    /// and a server sends them again.
    bool serialize(Serializer& serializer) const override;
    /// Reads the identifier and type too. A failure clears the bin.
    bool deserialize(Deserializer& deserializer) override;

private:
    void add(unsigned int offset, std::vector<unsigned char> bytes);
    bool deserializeRanges(Deserializer& deserializer, const std::vector<unsigned char>& data);

    unsigned long long _id;
    TypeEnum _type;
    bool _lastByte = false;
    /// By offset. No two touch.
    std::map<unsigned int, std::vector<unsigned char>> _ranges;
};

}  // namespace quarnel::protocols::jpip
