#pragma once

#include <optional>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/strell/protocol/ArchiveID.h"

namespace quarnel::strell {

/// Describes a recorded archive. Its length and creation time come from the archive store.
class QUARNEL_API ArchiveInformation : public Serial {
public:
    ArchiveInformation() = default;
    ArchiveInformation(const ArchiveID& id, const std::string& filename,
                       const std::string& serviceID, const std::string& description,
                       unsigned long long offset);

    ArchiveID getID() const { return _id; }
    void setID(const ArchiveID& id) { _id = id; }
    /// The name of a `SlicedFile` on the server.
    std::string getFilename() const { return _filename; }
    void setFilename(const std::string& filename) { _filename = filename; }
    std::string getServiceID() const { return _serviceID; }
    void setServiceID(const std::string& serviceID) { _serviceID = serviceID; }
    std::string getDescription() const { return _description; }
    void setDescription(const std::string& description) { _description = description; }
    /// The byte at which a delivery of the archive begins.
    unsigned long long getOffset() const { return _offset; }
    void setOffset(unsigned long long offset) { _offset = offset; }

    /// In bytes; false and 0 when unknown.
    bool getLength(unsigned long long& length) const;
    /// The time of creation; false when unknown.
    bool getTimestamp(Timestamp& timestamp) const;

    void copy(ArchiveInformation& target) const { target = *this; }

    bool serialize(Serializer& serializer) const override;
    /// A failure leaves the record partly changed.
    bool deserialize(Deserializer& deserializer) override;

private:
    friend class Archive;
    friend class ArchiveManager;

    void setLength(unsigned long long length) { _length = length; }
    void unsetLength() { _length.reset(); }
    void setTimestamp(const Timestamp& timestamp) { _timestamp = timestamp; }
    void unsetTimestamp() { _timestamp.reset(); }

    ArchiveID _id;
    std::string _filename;
    std::string _serviceID;
    std::string _description;
    unsigned long long _offset = 0;
    std::optional<unsigned long long> _length;
    std::optional<Timestamp> _timestamp;
};

}  // namespace quarnel::strell
