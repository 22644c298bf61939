#pragma once

#include <functional>

#include "quarnel/Export.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/Serial.h"
#include "quarnel/strell/protocol/Reply.h"

namespace quarnel::strell {

/// A request, between a client and a server or between the threads of either. The reply and the
/// payload are borrowed, and shared by copies.
class QUARNEL_API Command : public Serial {
public:
    enum ClassificationEnum : unsigned int {
        INTERNAL = 0,  ///< Of the client and server themselves.
        EXTERNAL = 1   ///< Defined by a service.
    };

    /// The origins and destinations of internal commands.
    enum InternalLocationEnum : unsigned int {
        CLIENT = 0,
        CLIENT_CONDUIT = 1,
        SERVER_CONDUIT = 2,
        CLIENT_SEND_THREAD = 3,
        CLIENT_MEDIA_ACQUISITION_THREAD = 4,
        DAEMON_THREAD = 6,
        SERVER = 7,
        MEDIA_DELIVERY_THREAD = 8,
        SERVER_MEDIA_ACQUISITION_THREAD = 9,
        CHANNEL = 10
    };

    /// The destinations of external commands.
    enum ExternalLocationEnum : unsigned int {
        CLIENT_MEDIA_HANDLER = 2,     ///< Of the origin conduit; never leaves the client.
        SERVER_MEDIA_HANDLER = 3,     ///< Of the destination conduit.
        SERVICE_COMMAND_HANDLER = 4,  ///< Of the service whose ID follows the command.
        MEDIA_PROCESSOR = 5           ///< Of the delivery to the origin conduit.
    };

    enum InternalIDEnum : unsigned int {
        STOP = 1,
        DISCONNECT = 2,
        ACQUIRE_ARCHIVE = 3,
        RELEASE_ARCHIVE = 4,
        SET_MEDIA_SOURCE = 5,
        SET_MEDIA_ACQUISITION_DIRECTION = 6,
        START_MEDIA_ACQUISITION = 7,
        STOP_MEDIA_ACQUISITION = 8,
        QUERY_SERVER_UDP_MEDIA_SOURCES = 9,
        QUERY_ARCHIVES = 10,
        CUSTOM_QUERY = 11,
        GET_OFFSET = 12,
        SET_PLAYBACK_SPEED = 13,
        ANNOTATION = 14,
        GET_DISK_INFORMATION = 15,
        GET_SUPPORTED_SERVICES = 16,
        GET_LOADED_SCHEMAS = 17,
        GET_CONNECTED_CLIENTS = 18,
        GET_SERVER_CONDUIT_MANAGERS = 19,
        LOAD_SCHEMA = 20,
        ATTACH_SERVER_CONDUIT = 21,
        DETACH_SERVER_CONDUIT = 22,
        GET_SERVER_CONDUIT_INFORMATION = 23,
        IMPORT = 24,
        SET_SHARED_MEDIA_SOURCE = 25,
        QUERY_ARCHIVE_INFORMATION = 26,
        QUERY_ANNOTATION_ACTIONS = 27,
        QUERY_ARCHIVES_BY_DESCRIPTION = 28,
        UPDATE_ARCHIVE_DESCRIPTION = 29,
        GET_ANNOTATION_SUPPORTED = 30,
        REMOVE_ARCHIVE = 31,
        GET_CHANNEL_INFORMATION = 32,
        SET_CHANNEL_MEDIA_DESTINATION = 33,
        START_CHANNEL_MEDIA_DELIVERY = 34,
        STOP_CHANNEL_MEDIA_DELIVERY = 35,
        ATTACH_CHANNEL = 36,
        DETACH_CHANNEL = 37,
        GET_CHANNEL_MANAGERS = 38,
        QUERY_CONDUIT_ARCHIVE_INFORMATION = 39,
        QUERY_ARCHIVE_CONDUIT = 40,
        GET_SERVER_PROPERTY = 42,
        SET_CHANNEL_LOOPING = 43,
        SET_SHARED_UDP_MEDIA_SOURCE = 44,
        DETECT_SCHEMA = 45,
        REMOTE_IMPORT = 46,
        KEEP_ALIVE = 47
    };

    /// An external command.
    Command(unsigned int id, unsigned int destination, Reply* reply, Buffer* payload,
            unsigned int destinationConduitNumber = 0);

    unsigned int getID() const { return _header.id; }
    Reply* getReply() const { return _reply; }
    ClassificationEnum getClassification() const {
        return ClassificationEnum{_header.classification};
    }
    unsigned int getOrigin() const { return _header.origin; }
    unsigned int getDestination() const { return _header.destination; }
    unsigned int getOriginConduitNumber() const { return _header.originConduit; }
    unsigned int getDestinationConduitNumber() const { return _header.destinationConduit; }
    /// What the reply message names the command by.
    unsigned int getNumber() const { return _header.number; }
    Buffer* getPayload() const { return _payload; }
    /// Whether the client has left, and awaits no reply. Long commands ask that now and then, and
    /// fail: until they end, neither can the client's session nor the server.
    bool isAbandoned() const { return _isAbandoned && _isAbandoned(); }

    /// The reply is no part of the serial form.
    bool serialize(Serializer& serializer) const override;
    /// A payload for which no buffer is attached is skipped, and fails the read.
    bool deserialize(Deserializer& deserializer) override;

private:
    friend struct Routing;

    struct Header {
        unsigned int id = 0;
        unsigned int classification = EXTERNAL;
        unsigned int origin = 0;
        unsigned int destination = 0;
        unsigned int originConduit = 0;
        unsigned int destinationConduit = 0;
        unsigned int number = 0;
    };

    Header _header;
    Reply* _reply;
    Buffer* _payload;
    std::function<bool()> _isAbandoned;
};

}  // namespace quarnel::strell
