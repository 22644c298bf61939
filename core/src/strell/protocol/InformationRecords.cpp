#include "core/src/strell/protocol/Lists.h"
#include "quarnel/strell/protocol/ClientInformation.h"
#include "quarnel/strell/protocol/ServerUDPMediaSourceInformation.h"

namespace quarnel::strell {

ClientInformation::ClientInformation(const std::string& ipAddress, const std::string& hostname,
                                     unsigned short port, double secondsConnected,
                                     const std::list<ArchiveInformation>& deliveredArchives)
    : _ipAddress(ipAddress),
      _hostname(hostname),
      _port(port),
      _secondsConnected(secondsConnected),
      _deliveredArchives(deliveredArchives) {}

bool ClientInformation::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_ipAddress, _hostname, _port, _secondsConnected) &&
           writeList(serializer, _deliveredArchives);
}

bool ClientInformation::deserialize(Deserializer& deserializer) {
    ClientInformation read;
    if (!deserializer.deserializeAll(read._ipAddress, read._hostname, read._port,
                                     read._secondsConnected) ||
        !readList(deserializer, read._deliveredArchives)) {
        return false;
    }
    *this = std::move(read);
    return true;
}

bool UDPMediaSourceInformation::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_address, _port, _hasGroup);
}

bool UDPMediaSourceInformation::deserialize(Deserializer& deserializer) {
    UDPMediaSourceInformation read;
    if (!deserializer.deserializeAll(read._address, read._port, read._hasGroup)) return false;
    read.copy(*this);
    return true;
}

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
