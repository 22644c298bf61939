#pragma once

#include "quarnel/codecs/cot/Event.h"

namespace quarnel::codecs::cot {

/// Writes events as Cursor-on-Target XML documents in UTF-8.
class QUARNEL_API Encoder {
public:
    /// Appends one document. False, with `xml` as it was, when the type, the uid or `how` is
    /// unset, a text cannot stand in XML, or a detail is malformed.
    bool encode(const Event& event, Buffer& xml) const;
};

}  // namespace quarnel::codecs::cot
