#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Serial.h"

namespace quarnel::strell {

/// Where a UDP stream can be received.
class QUARNEL_API UDPMediaSourceInformation : public Serial {
public:
    explicit UDPMediaSourceInformation(const std::string& address = "", unsigned short port = 0,
                                       bool hasGroup = false)
        : _address(address), _port(port), _hasGroup(hasGroup) {}

    std::string getAddress() const { return _address; }
    void setAddress(const std::string& address) { _address = address; }
    unsigned short getPort() const { return _port; }
    void setPort(unsigned short port) { _port = port; }
    /// Whether the address is a multicast group to join.
    bool hasGroup() const { return _hasGroup; }
    void setHasGroup(bool hasGroup) { _hasGroup = hasGroup; }

    void copy(UDPMediaSourceInformation& target) const { target = *this; }

    bool serialize(Serializer& serializer) const override;
    /// A failure changes nothing.
    bool deserialize(Deserializer& deserializer) override;

private:
    std::string _address;
    unsigned short _port;
    bool _hasGroup;
};

}  // namespace quarnel::strell
