#include <utility>

#include "core/src/strell/protocol/Payload.h"
#include "quarnel/strell/protocol/Command.h"
#include "quarnel/strell/protocol/Event.h"
#include "quarnel/strell/protocol/Reply.h"

namespace quarnel::strell {

Command::Command(unsigned int id, unsigned int destination, Reply* reply, Buffer* payload,
                 unsigned int destinationConduitNumber)
    : _header{.id = id, .destination = destination, .destinationConduit = destinationConduitNumber},
      _reply(reply),
      _payload(payload) {}

bool Command::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_header.id, _header.classification, _header.origin,
                                   _header.destination, _header.originConduit,
                                   _header.destinationConduit, _header.number) &&
           writePayload(serializer, _payload);
}

bool Command::deserialize(Deserializer& deserializer) {
    Header header;
    if (!deserializer.deserializeAll(header.id, header.classification, header.origin,
                                     header.destination, header.originConduit,
                                     header.destinationConduit, header.number) ||
        readPayload(deserializer, _payload) != PayloadRead::Done) {
        return false;
    }
    _header = header;
    return true;
}

bool Reply::serialize(Serializer& serializer) const {
    return serializer.serializeAll(static_cast<unsigned int>(_status), _statusString) &&
           writePayload(serializer, _payload);
}

bool Reply::deserialize(Deserializer& deserializer) {
    unsigned int status = 0;
    std::string text;
    if (!deserializer.deserializeAll(status, text) ||
        readPayload(deserializer, _payload) == PayloadRead::Failed) {
        return false;
    }
    _status = ReturnStatusEnum{status};
    _statusString = std::move(text);
    return true;
}

bool Event::copy(Event& target) const {
    if (_payload && !target._payload) return false;
    target._header = _header;
    return copyPayload(_payload, target._payload);
}

bool Event::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_header.number, _header.id, _header.classification, _header.type,
                                   _header.origin, _header.originConduit, _header.serviceID) &&
           writePayload(serializer, _payload);
}

bool Event::deserialize(Deserializer& deserializer) {
    Header header;
    if (!deserializer.deserializeAll(header.number, header.id, header.classification, header.type,
                                     header.origin, header.originConduit, header.serviceID) ||
        readPayload(deserializer, _payload) != PayloadRead::Done) {
        return false;
    }
    _header = std::move(header);
    return true;
}

}  // namespace quarnel::strell
