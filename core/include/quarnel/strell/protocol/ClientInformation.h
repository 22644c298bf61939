/*
 * Carries a client's address, port, connection time and archives as a value without setters: the
 * constructor or `deserialize` fills it, and the getters return copies.
 */
#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

/// A connected client, as its server sees it.
class QUARNEL_API ClientInformation : public Serial {
public:
    // Without arguments this makes a blank record for `deserialize` to fill.
    explicit ClientInformation(const std::string& ipAddress = "", const std::string& hostname = "",
                               unsigned short port = 0, double secondsConnected = 0,
                               const std::list<ArchiveInformation>& deliveredArchives = {});

    std::string getIPAddress() const { return _ipAddress; }
    std::string getHostname() const { return _hostname; }
    unsigned short getPort() const { return _port; }
    double getSecondsConnected() const { return _secondsConnected; }
    // Each call returns a separate list, so keep one copy to iterate; `begin()` and `end()` from
    // two calls don't match.
    std::list<ArchiveInformation> getDeliveredArchives() const { return _deliveredArchives; }

    bool serialize(Serializer& serializer) const override;
    /// A failure changes nothing.
    bool deserialize(Deserializer& deserializer) override;

private:
    std::string _ipAddress;
    std::string _hostname;
    // This and `_secondsConnected` have no default here, so every constructor must set them.
    unsigned short _port;
    double _secondsConnected;
    std::list<ArchiveInformation> _deliveredArchives;
};

}  // namespace quarnel::strell
