/*
 * Turns the payload of an annotation command into the fields that
 * AnnotationManager::handleCommand() passes on. The values arrive in a fixed order, but some are
 * present only in certain kinds of request, so earlier values decide which reads follow. A failed
 * read ends the work with false and may leave the fields partly filled.
 */
#include "core/src/strell/database/annotations/AnnotationRequest.h"

#include "quarnel/base/BufferDeserializer.h"

namespace quarnel::strell {

bool AnnotationRequest::read(Buffer& payload, ArchiveHost& server) {
    payload.reset();
    BufferDeserializer in(&payload);

    std::string serviceID;
    bool byConduit = false;
    unsigned int conduit = 0;
    if (!in.deserializeAll(serviceID, byConduit)) return false;
    const bool hasArchive =
        byConduit ? in.deserialize(conduit) && server.mapConduitToArchive(archiveID, conduit)
                  : in.deserialize(archiveID);
    if (!hasArchive || !readAnnotation(in)) return false;

    bool isOffsetGiven = true;
    if (byConduit && !in.deserialize(isOffsetGiven)) return false;
    // Only a request by conduit may leave the offset out; the server then supplies it.
    if (!(isOffsetGiven ? in.deserialize(offset) : server.getConduitOffset(offset, conduit))) {
        return false;
    }

    const bool hasText = event == AnnotationAction::CREATE && payload.getLength() > 0;
    return !hasText || in.deserialize(payloadText);
}

bool AnnotationRequest::readAnnotation(Deserializer& in) {
    unsigned char code = 0;
    // Checked before the cast, so that `event` is one of the known kinds.
    if (!in.deserialize(code) || code > AnnotationAction::CLEAR) return false;
    event = AnnotationAction::EventEnum{code};
    if (event == AnnotationAction::CREATE || event == AnnotationAction::MODIFY) {
        return in.deserialize(annotation);
    }

    unsigned int id = 0;
    int x = 0;
    int y = 0;
    if (!in.deserialize(id) || (event == AnnotationAction::MOVE && !in.deserializeAll(x, y))) {
        return false;
    }
    annotation = Annotation(id, 0, nullptr, "", {x, y}, 0);
    return true;
}

}  // namespace quarnel::strell
