#pragma once

#include <string>

#include "quarnel/strell/database/ArchiveHost.h"
#include "quarnel/strell/protocol/AnnotationAction.h"

namespace quarnel::strell {

/// What a client's annotation command asks for.
class AnnotationRequest {
public:
    /// Reads the payload from its start. `server` supplies the archive, and possibly the offset, of
    /// a request that names a recording conduit. False for a payload that ends early.
    bool read(Buffer& payload, ArchiveHost& server);

    ArchiveID archiveID;
    AnnotationAction::EventEnum event = AnnotationAction::CREATE;
    unsigned long long offset = 0;
    Buffer content;
    Annotation annotation{0, 0, &content, "", {}, 0};
    std::string payloadText;

private:
    bool readAnnotation(Deserializer& in);
};

}  // namespace quarnel::strell
