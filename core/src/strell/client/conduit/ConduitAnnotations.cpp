// Annotating the media that a conduit plays.

#include "core/src/strell/client/Request.h"
#include "core/src/strell/client/conduit/ConduitOperation.h"
#include "quarnel/strell/client/Client.h"

namespace quarnel::strell {

namespace {

/// By `AnnotationAction::EventEnum`.
constexpr const char* kActionNames[] = {"create", "move", "modify", "clear"};

// The action byte comes first and decides what follows: a move carries the ID and the new
// position, a clear the ID alone, and a create or modify the whole annotation.
void writeAction(Request& request, AnnotationAction::EventEnum action,
                 const Annotation& annotation) {
    request.write(static_cast<unsigned char>(action));
    if (action == AnnotationAction::MOVE) {
        const Point<int> position = annotation.getPosition();
        request.write(annotation.getID(), position.getX(), position.getY());
    } else if (action == AnnotationAction::CLEAR) {
        request.write(annotation.getID());
    } else {
        request.write(annotation);
    }
}

}  // namespace

bool ClientConduit::getAnnotationSupported(bool& supported) {
    const OperationLog log{"ClientConduit", "getAnnotationSupported"};
    const Client* client = _client;
    if (!client || !_attached) return log.fail("The Conduit is not attached.");
    if (!client->isConnected()) return log.fail("The Client is not connected.");
    Request request(Command::GET_ANNOTATION_SUPPORTED, _configuration->getServiceID());
    if (!sendInternalCommand(request, Command::SERVER)) return log.fail("Failed on Server.");
    // The return value says whether the question was answered. The answer itself is in
    // `supported`, which counts only after true.
    return request.read(supported) || log.fail("Deserialization error.");
}

// The forms without an offset pass nullopt, and annotate() then looks up the present position. An
// explicit offset of 0 is therefore not the same as none.
bool ClientConduit::create(Annotation* annotation, const std::string& payloadText) {
    return annotate(AnnotationAction::CREATE, annotation, std::nullopt, payloadText);
}

bool ClientConduit::create(Annotation* annotation, unsigned long long offset,
                           const std::string& payloadText) {
    return annotate(AnnotationAction::CREATE, annotation, offset, payloadText);
}

bool ClientConduit::clear(Annotation* annotation) {
    return annotate(AnnotationAction::CLEAR, annotation, std::nullopt);
}

bool ClientConduit::clear(Annotation* annotation, unsigned long long offset) {
    return annotate(AnnotationAction::CLEAR, annotation, offset);
}

bool ClientConduit::move(Annotation* annotation) {
    return annotate(AnnotationAction::MOVE, annotation, std::nullopt);
}

bool ClientConduit::move(Annotation* annotation, unsigned long long offset) {
    return annotate(AnnotationAction::MOVE, annotation, offset);
}

bool ClientConduit::modify(Annotation* annotation) {
    return annotate(AnnotationAction::MODIFY, annotation, std::nullopt);
}

bool ClientConduit::modify(Annotation* annotation, unsigned long long offset) {
    return annotate(AnnotationAction::MODIFY, annotation, offset);
}

// Each refusal logs its own reason. The direction can only be asked of a thread, so that check
// follows the one for the thread.
bool ClientConduit::allowAnnotation(const Annotation* annotation) const {
    const OperationLog log{"ClientConduit", "allowAnnotation"};
    if (!_attached) return log.fail("The conduit is not attached.");
    if (_sourceType != SERVER_ARCHIVE && _sourceType != SERVER_UDP) {
        return log.fail(
            "Annotation is only allowed for server archive and server UDP media sources.");
    }
    const AcquisitionThread thread = requireThread(log.method);
    if (!thread) return false;
    if (thread->getMediaAcquisitionDirection() != MediaSource::FORWARD) {
        return log.fail("Annotation is only allowed for FORWARD media acquisition direction.");
    }
    return annotation || log.fail("Annotation object is NULL.");
}

// Settles the offset, checks that annotating is allowed, writes the request and, for a create,
// reads the new ID back. The order of the writes is the format of the request, so a field cannot
// move without the server's side moving too.
bool ClientConduit::annotate(AnnotationAction::EventEnum action, Annotation* annotation,
                             std::optional<unsigned long long> offset,
                             const std::string& payloadText) {
    // The conduit's own threads need no lock for this: a change of the source waits for them.
    const Operation operation(*this, kActionNames[action]);
    const bool isShared = _sourceType == SERVER_UDP;
    // An archive takes whatever getOffset() counts, synchronized or not, but a shared stream takes
    // only a synchronized offset. A count of 4,000 marked UNSYNCHRONIZED thus goes out as 4,000
    // for an archive, and as no offset for a shared stream.
    if (!offset) {
        unsigned long long present = 0;
        const GetOffsetStatusEnum status = getOffset(present, false);
        if (status == FAILED) return operation.fail("Failed to get offset.");
        // A count of our own says nothing about a stream that we joined late; the server then
        // takes its position.
        if (!isShared || status == SYNCHRONIZED) offset = present;
    }
    // This holds the null check, so it must pass before writeAction() dereferences the pointer.
    if (!allowAnnotation(annotation)) return false;

    Request request(Command::ANNOTATION, _configuration->getServiceID(), isShared);
    // The check above leaves just two source types: a shared stream is named by its server
    // conduit's number, an archive by its ID.
    if (isShared) {
        request.write(getServerConduitNumber());
    } else {
        request.write(_archiveID);
    }
    writeAction(request, action, *annotation);
    // Only a shared stream can still lack an offset here, so only its request carries a flag that
    // says whether one follows.
    if (isShared) request.write(offset.has_value());
    if (offset) request.write(*offset);
    if (action == AnnotationAction::CREATE) request.write(payloadText);

    if (!sendInternalCommand(request, Command::SERVER)) return operation.fail("Command failed.");
    // The server chooses the ID of a new annotation. It is stored in the caller's object, from
    // which a later move or clear takes it.
    if (action != AnnotationAction::CREATE) return true;
    unsigned int id = 0;
    if (!request.read(id)) return operation.fail("Deserialization error occurred.");
    annotation->setID(id);
    return true;
}

}  // namespace quarnel::strell
