#include "quarnel/strell/protocol/Reply.h"

#include <utility>

#include "core/src/strell/protocol/Payload.h"

namespace quarnel::strell {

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

}  // namespace quarnel::strell
