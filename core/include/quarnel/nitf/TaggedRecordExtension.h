#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"

namespace quarnel::nitf {

/// A tagged record extension (TRE). On its own it keeps the tag and bytes of any extension, which
/// is how headers store them; the typed extensions derive from it and keep fields instead.
///
/// Copying and assigning go through the bytes: a typed extension becomes a plain one, and a plain
/// one is parsed by the typed one to which it is assigned. Use `set` to learn whether that worked.
class QUARNEL_API TaggedRecordExtension {
public:
    static constexpr unsigned int MAXIMUM_DATA_LENGTH = 99988;

    /// The tag is padded or cut to six characters. There are no data yet.
    explicit TaggedRecordExtension(const std::string& identifier);
    /// The copy of an extension without data has an empty tag.
    TaggedRecordExtension(const TaggedRecordExtension& other);
    TaggedRecordExtension& operator=(const TaggedRecordExtension& other);
    virtual ~TaggedRecordExtension();

    std::string getIdentifier() const { return _identifier; }
    /// In a file: the data, and 11 bytes of tag and length.
    unsigned int getLength() const { return getDataLength() + 11; }

    /// Each takes 1 to `MAXIMUM_DATA_LENGTH` bytes under the present tag.
    bool set(unsigned char* data, unsigned int length);
    bool set(Buffer& data, unsigned int length);
    bool set(Buffer& data) { return update(_identifier, data, data.getLength()); }
    /// Takes the tag too; a typed extension refuses any but its own.
    bool set(const TaggedRecordExtension& other);

    /// Whether there are data that can be written.
    virtual bool isValid() const;
    /// Appends the data.
    virtual bool getData(Buffer& out) const;
    virtual unsigned int getDataLength() const;

protected:
    /// Takes `length` bytes from `data`, for an extension with that tag.
    virtual bool update(const std::string& identifier, Buffer& data, unsigned int length);

private:
    std::string _identifier;
    std::string _data;
};

}  // namespace quarnel::nitf
