#include "quarnel/strell/protocol/Annotation.h"

#include <utility>

#include "core/src/strell/protocol/Payload.h"

namespace quarnel::strell {

Annotation::Annotation(unsigned int id, unsigned int type, Buffer* payload,
                       const std::string& author, const Point<int>& position, unsigned int source)
    : _id(id),
      _type(type),
      _payload(payload),
      _author(author),
      _position(position),
      _source(source) {}

bool Annotation::copy(Annotation& target) const {
    Buffer* const targetPayload = target._payload;
    if (_payload && !targetPayload) return false;
    target = *this;
    target._payload = targetPayload;
    return copyPayload(_payload, targetPayload);
}

bool Annotation::serialize(Serializer& serializer) const {
    return serializer.serializeAll(_id, _type, _author, _position.getX(), _position.getY(),
                                   _source) &&
           writePayload(serializer, _payload);
}

bool Annotation::deserialize(Deserializer& deserializer) {
    Annotation read = *this;
    int x = 0;
    int y = 0;
    if (!deserializer.deserializeAll(read._id, read._type, read._author, x, y, read._source) ||
        readPayload(deserializer, _payload) != PayloadRead::Done) {
        return false;
    }
    read._position.set(x, y);
    *this = std::move(read);
    return true;
}

}  // namespace quarnel::strell
