#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Serial.h"

namespace quarnel::strell {

/// A notification that nobody asked for, identified by its number and type. The payload is
/// borrowed, and shared by copies.
class QUARNEL_API Event : public Serial {
public:
    enum ClassificationEnum : unsigned int {
        INTERNAL = 0,  ///< Of the client and server themselves.
        EXTERNAL = 1   ///< Defined by a service.
    };

    /// The side that raised and numbered the event.
    enum TypeEnum : unsigned int { CLIENT = 0, SERVER = 1 };

    enum OriginEnum : unsigned int {
        UNKNOWN_ORIGIN = 0,
        SERVER_ORIGIN = 1,
        CLIENT_CONNECTION = 2,
        MEDIA_DELIVERY_THREAD = 4,
        SERVER_MEDIA_ACQUISITION_THREAD = 5,
        CLIENT_MEDIA_ACQUISITION_THREAD = 6,
        MEDIA_PROCESSOR = 7,
        SERVER_MEDIA_HANDLER = 8,
        CLIENT_MEDIA_HANDLER = 9
    };

    enum InternalIDEnum : unsigned int {
        SERVER_SHUTDOWN = 1,
        END_OF_MEDIA = 2,  ///< Carries the bytes sent to the client's conduit so far, in 64 bits.
        SERVER_CONNECTION_LOST = 3,
        SERVER_UDP_MEDIA_SOURCE_ADDED = 4,    ///< Carries the conduit number and the service ID.
        SERVER_UDP_MEDIA_SOURCE_REMOVED = 5,  ///< Carries the conduit number.
        MEDIA_DELIVERY_ERROR = 6,
        LOW_DISK_SPACE = 7,  ///< Carries the free KiB in 64 bits.
        MEDIA_ACQUISITION_ERROR = 8,
        MEDIA_HANDLING_ERROR = 9
    };

    /// An external event of the client.
    Event(unsigned int id, Buffer* payload) : _header{.id = id}, _payload(payload) {}

    unsigned int getID() const { return _header.id; }
    unsigned int getNumber() const { return _header.number; }
    Buffer* getPayload() const { return _payload; }
    std::string getServiceID() const { return _header.serviceID; }
    TypeEnum getType() const { return TypeEnum{_header.type}; }
    ClassificationEnum getClassification() const {
        return ClassificationEnum{_header.classification};
    }
    unsigned int getOrigin() const { return _header.origin; }
    unsigned int getOriginConduitNumber() const { return _header.originConduit; }

    /// Copies the payload's bytes too. False, with nothing changed, when `target` has no buffer
    /// for them.
    bool copy(Event& target) const;

    bool serialize(Serializer& serializer) const override;
    /// A payload for which no buffer is attached is skipped, and fails the read.
    bool deserialize(Deserializer& deserializer) override;

private:
    friend struct Routing;

    struct Header {
        unsigned int number = 0;
        unsigned int id = 0;
        unsigned int classification = EXTERNAL;
        unsigned int type = CLIENT;
        unsigned int origin = UNKNOWN_ORIGIN;
        unsigned int originConduit = 0;
        std::string serviceID;
    };

    Header _header;
    Buffer* _payload;
};

}  // namespace quarnel::strell
