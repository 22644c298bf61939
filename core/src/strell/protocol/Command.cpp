#include "quarnel/strell/protocol/Command.h"

#include "core/src/strell/protocol/Payload.h"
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

}  // namespace quarnel::strell
