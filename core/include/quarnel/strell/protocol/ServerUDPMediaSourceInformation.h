#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveID.h"
#include "quarnel/strell/protocol/UDPMediaSourceInformation.h"

namespace quarnel::strell {

/// A UDP stream that a server conduit receives, and that clients may receive as well.
class QUARNEL_API ServerUDPMediaSourceInformation : public UDPMediaSourceInformation {
public:
    explicit ServerUDPMediaSourceInformation(unsigned int conduitNumber = 0,
                                             const std::string& serviceID = "",
                                             const ArchiveID& archiveID = {},
                                             const std::string& address = "",
                                             unsigned short port = 0, bool group = false);

    unsigned int getConduitNumber() const { return _conduitNumber; }
    void setConduitNumber(unsigned int conduitNumber) { _conduitNumber = conduitNumber; }
    std::string getServiceID() const { return _serviceID; }
    void setServiceID(const std::string& serviceID) { _serviceID = serviceID; }
    /// Of the archive that the stream is recorded into; a default ID when there is none.
    ArchiveID getArchiveID() const { return _archiveID; }
    void setArchiveID(const ArchiveID& archiveID) { _archiveID = archiveID; }

    void copy(ServerUDPMediaSourceInformation& target) const { target = *this; }

    bool serialize(Serializer& serializer) const override;
    /// A failure may leave the fields of the base changed.
    bool deserialize(Deserializer& deserializer) override;

private:
    unsigned int _conduitNumber;
    std::string _serviceID;
    ArchiveID _archiveID;
};

}  // namespace quarnel::strell
