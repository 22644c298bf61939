#include "quarnel/strell/protocol/ServerUDPMediaSourceInformation.h"

#include "core/src/strell/protocol/Lists.h"

namespace quarnel::strell {

ServerUDPMediaSourceInformation::ServerUDPMediaSourceInformation(unsigned int conduitNumber,
                                                                 const std::string& serviceID,
                                                                 const ArchiveID& archiveID,
                                                                 const std::string& address,
                                                                 unsigned short port, bool group)
    : UDPMediaSourceInformation(address, port, group),
      _conduitNumber(conduitNumber),
      _serviceID(serviceID),
      _archiveID(archiveID) {}

bool ServerUDPMediaSourceInformation::serialize(Serializer& serializer) const {
    return UDPMediaSourceInformation::serialize(serializer) &&
           serializer.serializeAll(_conduitNumber, _serviceID, _archiveID);
}

bool ServerUDPMediaSourceInformation::deserialize(Deserializer& deserializer) {
    if (!UDPMediaSourceInformation::deserialize(deserializer)) return false;
    ServerUDPMediaSourceInformation read(*this);
    if (!deserializer.deserializeAll(read._conduitNumber, read._serviceID, read._archiveID)) {
        return false;
    }
    read.copy(*this);
    return true;
}

}  // namespace quarnel::strell
