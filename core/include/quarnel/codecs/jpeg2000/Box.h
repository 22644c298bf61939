#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::codecs::jpeg2000 {

/// One box of a JP2 or JPX file (ISO/IEC 15444-1 I.4). This class takes any type; a subclass takes
/// only its own, and parses it. A failed `read` or `set` leaves the box reset, and what it consumed
/// stays consumed. Getters append to a `Buffer`, and answer zeros for an index out of range.
class QUARNEL_API Box {
public:
    /// The code of a type: `makeType("ihdr")` is 0x69686472.
    static constexpr unsigned int makeType(const char (&text)[5]) {
        return text[0] << 24 | text[1] << 16 | text[2] << 8 | text[3];
    }
    /// The four characters, up to a zero byte.
    static std::string getType(unsigned int type);
    static std::string getName(unsigned int type);
    /// The type of the next box, which stays unread.
    static bool getType(unsigned int& type, Buffer& source);
    static bool isSuperBox(unsigned int type);
    /// Moves a box header out of `source`. A box without a length ends at `maximumLength`.
    static bool readHeader(Buffer& header, unsigned int& type, unsigned long long& dataLength,
                           Buffer& source, unsigned int maximumLength);

    Box() = default;
    Box(const Box&) = default;
    /// Parses the other's bytes as this box's type.
    Box& operator=(const Box& other);
    virtual ~Box();

    /// Leaves a subclass's fields as they are.
    void reset();
    bool read(Buffer& source, unsigned int maximumLength);
    /// True also for an `other` that is not valid, which leaves this one so.
    bool read(const Box& other);
    /// Consumes the unread bytes of `data`.
    bool set(unsigned int type, Buffer& data);
    bool write(Buffer& destination) const;

    bool isValid() const { return _valid; }
    unsigned int getType() const { return _type; }
    bool getHeader(Buffer& header) const;
    bool getData(Buffer& data) const;
    unsigned long long getDataLength() const { return _data.size(); }

protected:
    /// Empties the parsed fields.
    virtual void clear() {}
    /// Parses the data. False when it is not a well-formed box of the class's type.
    virtual bool update() { return true; }

    /// How each `update` starts: false for another type, else it calls `clear`.
    bool beginUpdate(const char (&type)[5]);
    std::span<const unsigned char> contents() const { return _data; }

    template <class T>
    static T entry(const std::vector<T>& list, std::size_t index) {
        return index < list.size() ? list[index] : T();
    }

    /// Hands out a member of a superbox.
    template <class Member>
    bool give(Member& out, const Member& member) const {
        if (!_valid || !member.isValid()) return false;
        out = member;
        return true;
    }

private:
    bool validate();

    bool _valid = false;
    unsigned int _type = 0;
    std::vector<unsigned char> _header;
    std::vector<unsigned char> _data;
};

}  // namespace quarnel::codecs::jpeg2000
