/*
 * Gives access to the fields of a metadata descriptor, whose layout depends on its own values.
 * Nothing parsed is kept: a getter parses the raw body anew and picks one field. A setter goes
 * through edit, which parses, changes the values, rebuilds the body and installs it. A field can
 * only be set while the body has it, so the flag or format that calls for it must be set first.
 */
#include "quarnel/codecs/mpeg2/systems/MetadataDescriptor.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

namespace quarnel::codecs::mpeg2 {
namespace {

// This value and the 0xFF below say that a 32-bit identifier follows the format field.
constexpr std::uint16_t kIdentifiedApplicationFormat = 0xFFFF;
constexpr std::uint8_t kIdentifiedFormat = 0xFF;
constexpr std::uint8_t kDSMCCFlag = 0x10;
constexpr std::uint8_t kReservedBits = 0x0F;

/// A parsed body. The fields that it lacks, or all of a malformed one, are empty.
struct Values {
    std::optional<std::uint16_t> applicationFormat;
    std::optional<std::uint32_t> applicationFormatIdentifier;
    std::optional<std::uint8_t> format;
    std::optional<std::uint32_t> formatIdentifier;
    std::optional<std::uint8_t> serviceID;
    std::optional<std::uint8_t> configFlags;
    std::optional<bool> dsmccFlag;
    std::optional<Bytes> serviceRecord;
    std::optional<Bytes> config;
    std::optional<Bytes> configRecord;
    std::optional<std::uint8_t> configServiceID;
    std::optional<Bytes> reservedData;
    std::optional<Bytes> privateData;

    // Private data is read last and is present, though perhaps empty, after every successful
    // parse, so it stands for the whole.
    bool isValid() const { return privateData.has_value(); }
    bool hasConfigServiceID() const { return configFlags == 4; }

    /// The record that the flags call for, if any.
    std::optional<Bytes>* chosenRecord() {
        // Needs configFlags to be set. Value 4 calls for a service ID instead, and 0, 2 and 7 for
        // nothing.
        switch (*configFlags) {
            case 1: return &config;
            case 3: return &configRecord;
            case 5:
            case 6: return &reservedData;
            default: return nullptr;
        }
    }
};

Values getValues(ByteSpan body) {
    bytes::ByteReader in(body);
    const auto readBytes = [&](std::size_t count) { return toBytes(in.bytes(count)); };

    Values values;
    values.applicationFormat = in.u16();
    if (values.applicationFormat == kIdentifiedApplicationFormat) {
        values.applicationFormatIdentifier = in.u32();
    }
    values.format = in.u8();
    if (values.format == kIdentifiedFormat) values.formatIdentifier = in.u32();
    values.serviceID = in.u8();
    const std::uint8_t flags = in.u8();
    // The top three bits are the configuration flags and the next is the DSM-CC flag: 0x3F gives 1
    // and true.
    values.configFlags = flags >> 5;
    values.dsmccFlag = (flags & kDSMCCFlag) != 0;
    if (*values.dsmccFlag) values.serviceRecord = readBytes(in.u8());
    // Records carry a length byte in front. At most one of the three kinds is present, chosen by
    // the flags just read.
    if (auto* record = values.chosenRecord()) *record = readBytes(in.u8());
    if (values.hasConfigServiceID()) values.configServiceID = in.u8();
    // Whatever is left is private data, so this has to come after all other fields.
    values.privateData = readBytes(in.remaining());
    // Reading past the end anywhere discards every field, so no getter reports part of a malformed
    // body.
    return in.ok() ? values : Values{};
}

Bytes buildBody(Values& values) {
    Bytes body;
    bytes::ByteWriter out(body);
    const auto writeRecord = [&](const std::optional<Bytes>& record) {
        // A record that a changed flag has just called for does not exist yet and is written with
        // length zero.
        out.u8(record ? record->size() : 0);
        if (record) out.bytes(*record);
    };

    out.u16(*values.applicationFormat);
    // The identifier is written only beside its marker value, so it disappears when another format
    // is set.
    if (values.applicationFormat == kIdentifiedApplicationFormat) {
        out.u32(*values.applicationFormatIdentifier);
    }
    out.u8(*values.format);
    if (values.format == kIdentifiedFormat) out.u32(*values.formatIdentifier);
    out.u8(*values.serviceID);
    out.u8(*values.configFlags << 5 | (*values.dsmccFlag ? kDSMCCFlag : 0) | kReservedBits);
    // Clearing the flag drops the record, even though `values` still holds it.
    if (*values.dsmccFlag) writeRecord(values.serviceRecord);
    if (const auto* record = values.chosenRecord()) writeRecord(*record);
    if (values.hasConfigServiceID()) out.u8(values.configServiceID.value_or(0));
    out.bytes(*values.privateData);
    return body;
}

template <class T>
bool give(const std::optional<T>& field, T& out) {
    // An absent field leaves `out` as it was.
    if (field) out = *field;
    return field.has_value();
}

bool give(const std::optional<Bytes>& field, Buffer& out) {
    return field && appendBytes(out, *field);
}

/// The change that replaces a field, and refuses when it is absent.
template <class T>
auto replacing(std::optional<T> Values::*field, T value) {
    return [=](Values& values) {
        // Refusing an absent field matters because buildBody would leave it out and the change
        // would be lost without notice.
        if (!(values.*field)) return false;
        values.*field = value;
        return true;
    };
}

auto replacing(std::optional<Bytes> Values::*field, Buffer& data, unsigned char length) {
    return [=, &data](Values& values) {
        // Bytes are taken only if the field exists. If too few are there, the field becomes empty
        // and the edit fails before anything is installed.
        if (values.*field) values.*field = takeBytes(data, length);
        return (values.*field).has_value();
    };
}

}  // namespace

// The smallest valid body: application format 0 in two bytes, format 0, service ID 0, and a flags
// byte of 0x0F with no records and only the reserved bits set.
MetadataDescriptor::MetadataDescriptor() : Descriptor(TAG, {0, 0, 0, 0, kReservedBits}) {}

template <class Change>
bool MetadataDescriptor::edit(Change change) {
    Values values = getValues(body());
    // The steps stop at the first failure, and the old body then stays. Beside the five default
    // bytes, private data may have at most 250, as install refuses a body over 255.
    return values.isValid() && change(values) && install(TAG, buildBody(values));
}

bool MetadataDescriptor::validate(unsigned char tag, const Buffer& data, unsigned char) const {
    return tag == TAG && getValues(storedBytes(data)).isValid();
}

bool MetadataDescriptor::getMetadataApplicationFormat(std::uint16_t& format) const {
    return give(getValues(body()).applicationFormat, format);
}

bool MetadataDescriptor::setMetadataApplicationFormat(std::uint16_t format) {
    // The marker value would need an identifier, which this call does not have; the identifier's
    // setter writes both together.
    return format != kIdentifiedApplicationFormat &&
           edit(replacing(&Values::applicationFormat, format));
}

bool MetadataDescriptor::getMetadataApplicationFormatIdentifier(std::uint32_t& identifier) const {
    return give(getValues(body()).applicationFormatIdentifier, identifier);
}

bool MetadataDescriptor::setMetadataApplicationFormatIdentifier(std::uint32_t identifier) {
    return edit([=](Values& values) {
        // Setting the marker along with the identifier lets this work whatever the format was
        // before.
        values.applicationFormat = kIdentifiedApplicationFormat;
        values.applicationFormatIdentifier = identifier;
        return true;
    });
}

bool MetadataDescriptor::getMetadataFormat(std::uint8_t& format) const {
    return give(getValues(body()).format, format);
}

bool MetadataDescriptor::setMetadataFormat(std::uint8_t format) {
    return format != kIdentifiedFormat && edit(replacing(&Values::format, format));
}

bool MetadataDescriptor::getMetadataFormatIdentifier(std::uint32_t& identifier) const {
    return give(getValues(body()).formatIdentifier, identifier);
}

bool MetadataDescriptor::setMetadataFormatIdentifier(std::uint32_t identifier) {
    return edit([=](Values& values) {
        values.format = kIdentifiedFormat;
        values.formatIdentifier = identifier;
        return true;
    });
}

bool MetadataDescriptor::getMetadataServiceID(std::uint8_t& id) const {
    return give(getValues(body()).serviceID, id);
}

bool MetadataDescriptor::setMetadataServiceID(std::uint8_t id) {
    return edit(replacing(&Values::serviceID, id));
}

bool MetadataDescriptor::getDSMCCFlag(bool& flag) const {
    return give(getValues(body()).dsmccFlag, flag);
}

bool MetadataDescriptor::setDSMCCFlag(bool flag) {
    // Turning the flag on adds an empty service record, which can then be filled; turning it off
    // removes the record.
    return edit(replacing(&Values::dsmccFlag, flag));
}

bool MetadataDescriptor::getServiceIdentificationRecord(Buffer& out) const {
    return give(getValues(body()).serviceRecord, out);
}

bool MetadataDescriptor::setServiceIdentificationRecord(Buffer& data, unsigned char length) {
    return edit(replacing(&Values::serviceRecord, data, length));
}

bool MetadataDescriptor::getDecoderConfigFlags(std::uint8_t& flags) const {
    return give(getValues(body()).configFlags, flags);
}

bool MetadataDescriptor::setDecoderConfigFlags(std::uint8_t flags) {
    // Masking keeps the value within its three bits. The type is spelled out because `flags & 7`
    // is an int and would not match the field. Going from 1 to 3 drops the decoder configuration
    // and adds an empty identification record.
    return edit(replacing<std::uint8_t>(&Values::configFlags, flags & 7));
}

bool MetadataDescriptor::getDecoderConfig(Buffer& out) const {
    return give(getValues(body()).config, out);
}

bool MetadataDescriptor::setDecoderConfig(Buffer& data, unsigned char length) {
    // Works only while the configuration flags are 1.
    return edit(replacing(&Values::config, data, length));
}

bool MetadataDescriptor::getDecoderConfigIdentificationRecord(Buffer& out) const {
    return give(getValues(body()).configRecord, out);
}

bool MetadataDescriptor::setDecoderConfigIdentificationRecord(Buffer& data, unsigned char length) {
    // Works only while the configuration flags are 3.
    return edit(replacing(&Values::configRecord, data, length));
}

bool MetadataDescriptor::getDecoderConfigMetadataServiceID(std::uint8_t& id) const {
    return give(getValues(body()).configServiceID, id);
}

bool MetadataDescriptor::setDecoderConfigMetadataServiceID(std::uint8_t id) {
    // Works only while the configuration flags are 4.
    return edit(replacing(&Values::configServiceID, id));
}

bool MetadataDescriptor::getReservedData(Buffer& out) const {
    return give(getValues(body()).reservedData, out);
}

bool MetadataDescriptor::setReservedData(Buffer& data, unsigned char length) {
    // Works only while the configuration flags are 5 or 6, which share this field.
    return edit(replacing(&Values::reservedData, data, length));
}

bool MetadataDescriptor::getPrivateData(Buffer& out) const {
    return give(getValues(body()).privateData, out);
}

bool MetadataDescriptor::setPrivateData(Buffer& data, unsigned char length) {
    // Needs no flag, as a valid body always has private data, if only an empty run.
    return edit(replacing(&Values::privateData, data, length));
}

}  // namespace quarnel::codecs::mpeg2
