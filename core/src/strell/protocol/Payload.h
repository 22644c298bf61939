#pragma once

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Deserializer.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::strell {

// A record ends with a flag and, when that is set, a buffer.

inline bool writePayload(Serializer& out, const Buffer* payload) {
    return out.serialize(payload != nullptr) && (!payload || out.serialize(*payload));
}

enum class PayloadRead {
    Done,     ///< The buffer, if there is one, holds what was sent, which may be nothing.
    Skipped,  ///< There was no buffer for it; the stream stands at the next record.
    Failed
};

inline PayloadRead readPayload(Deserializer& in, Buffer* payload) {
    bool isPresent = false;
    if (!in.deserialize(isPresent)) return PayloadRead::Failed;
    if (!isPresent) {
        if (payload) payload->clear();
        return PayloadRead::Done;
    }
    if (payload) return in.deserialize(*payload) ? PayloadRead::Done : PayloadRead::Failed;
    Buffer scratch;
    return in.deserialize(scratch) ? PayloadRead::Skipped : PayloadRead::Failed;
}

/// Makes `target` hold the bytes of `source`, or none. A source needs a target.
inline bool copyPayload(const Buffer* source, Buffer* target) {
    if (source == target) return true;
    target->clear();
    return !source || source->copy(*target);
}

}  // namespace quarnel::strell
