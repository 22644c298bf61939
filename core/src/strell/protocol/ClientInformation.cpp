#include "quarnel/strell/protocol/ClientInformation.h"

#include "core/src/strell/protocol/Lists.h"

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

}  // namespace quarnel::strell
