#include "quarnel/strell/protocol/Event.h"

#include <utility>

#include "core/src/strell/protocol/Payload.h"

namespace quarnel::strell {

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
