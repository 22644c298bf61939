#include "quarnel/strell/protocol/AnnotationHandler.h"

#include <algorithm>
#include <utility>

#include "core/src/strell/protocol/Log.h"
#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/SemaphoreLock.h"

namespace quarnel::strell {

namespace {

constexpr OperationLog kLog{"AnnotationHandler", "updateList"};

void destroy(Annotation* annotation) {
    if (annotation) delete annotation->getPayload();
    delete annotation;
}

/// Appends the actions of a block. False when it ends early; those before that are good.
bool readActions(Buffer& media, std::vector<AnnotationAction::Owner>& actions) {
    BufferDeserializer in(&media);
    unsigned int count = 0;
    if (!in.deserialize(count)) return kLog.fail("Length deserialization failed.");

    for (; count > 0; --count) {
        unsigned char event = 0;
        if (!in.deserialize(event)) return kLog.fail("Event ID deserialization failed.");

        AnnotationAction::Owner received(
            new AnnotationAction(AnnotationAction::EventEnum{event}, 0, new Annotation));
        received->getAnnotation()->setPayload(new Buffer);
        if (!in.deserialize(*received->getAnnotation())) {
            return kLog.fail("Annotation deserialization failed.");
        }
        actions.push_back(std::move(received));
    }
    return true;
}

/// `received` is left with the old payload.
void takeContent(Annotation& listed, Annotation& received) {
    Buffer* const oldPayload = listed.getPayload();
    listed = received;
    received.setPayload(oldPayload);
}

}  // namespace

AnnotationHandler::AnnotationHandler(const AnnotationHandler& other)
    : _listSemaphore(other._listSemaphore),
      _annotations(other._annotations),
      _clearedIDs(other.getCleared()) {}

AnnotationHandler& AnnotationHandler::operator=(const AnnotationHandler& other) {
    auto clearedIDs = other.getCleared();
    const std::lock_guard lock(_clearedMutex);
    _listSemaphore = other._listSemaphore;
    _annotations = other._annotations;
    _clearedIDs = std::move(clearedIDs);
    return *this;
}

AnnotationHandler::~AnnotationHandler() = default;

void AnnotationHandler::updateList(Buffer& media) {
    if (!_listSemaphore || !_annotations) return;
    const SemaphoreLock lock(*_listSemaphore);
    while (readBlock(media)) continue;
}

/// Whether another one follows.
bool AnnotationHandler::readBlock(Buffer& media) {
    Received actions;
    const bool isWhole = readActions(media, actions);
    Positions positions = locate(actions);
    for (auto& action : actions) {
        List::iterator& position = positions.at(action->getAnnotation()->getID());
        apply(std::move(action), position);
    }
    return isWhole && media.getLength() > 0;
}

/// Looks through the list, which the application may have changed since, once for a whole block.
AnnotationHandler::Positions AnnotationHandler::locate(const Received& actions) const {
    Positions positions;
    for (const auto& action : actions) {
        positions.emplace(action->getAnnotation()->getID(), _annotations->end());
    }
    std::size_t missing = positions.size();
    for (auto listed = _annotations->begin(); missing > 0 && listed != _annotations->end();
         ++listed) {
        if (!*listed) continue;
        const auto wanted = positions.find((*listed)->getID());
        if (wanted == positions.end() || wanted->second != _annotations->end()) continue;
        wanted->second = listed;
        --missing;
    }
    return positions;
}

void AnnotationHandler::apply(AnnotationAction::Owner received, List::iterator& position) {
    Annotation& annotation = *received->getAnnotation();
    Annotation* const listed = position == _annotations->end() ? nullptr : *position;

    switch (received->getEventID()) {
        case AnnotationAction::CREATE:
        case AnnotationAction::STATUS:
            if (listed) {
                takeContent(*listed, annotation);
            } else if (!isCleared(annotation.getID())) {
                position = _annotations->insert(_annotations->end(), &annotation);
                received->setAnnotation(nullptr);
            }
            break;
        case AnnotationAction::MODIFY:
            if (!listed) break;
            annotation.setSource(listed->getSource());
            takeContent(*listed, annotation);
            break;
        case AnnotationAction::MOVE:
            if (listed) listed->setPosition(annotation.getPosition());
            break;
        case AnnotationAction::CLEAR:
            if (!listed) break;
            _annotations->erase(position);
            position = _annotations->end();
            destroy(listed);
            break;
        default: Logger::log("AnnotationHandler", "update", "Received unknown annotation event.");
    }
}

void AnnotationHandler::reset() {
    if (!_listSemaphore || !_annotations) return;
    const SemaphoreLock lock(*_listSemaphore);
    clearAnnotationList();
    resetCleared();
}

void AnnotationHandler::setCleared(unsigned int annotationID) {
    const std::lock_guard lock(_clearedMutex);
    if (_clearedIDs.empty() || _clearedIDs.back() != annotationID) {
        _clearedIDs.push_back(annotationID);
    }
}

void AnnotationHandler::resetCleared() {
    const std::lock_guard lock(_clearedMutex);
    _clearedIDs.clear();
}

bool AnnotationHandler::isCleared(unsigned int annotationID) const {
    const std::lock_guard lock(_clearedMutex);
    return std::ranges::find(_clearedIDs, annotationID) != _clearedIDs.end();
}

std::list<unsigned int> AnnotationHandler::getCleared() const {
    const std::lock_guard lock(_clearedMutex);
    return _clearedIDs;
}

void AnnotationHandler::clearAnnotationList() {
    std::ranges::for_each(*_annotations, destroy);
    _annotations->clear();
}

AnnotationHandler::List::iterator AnnotationHandler::findAnnotation(unsigned int annotationID) {
    return std::ranges::find_if(*_annotations, [annotationID](const Annotation* annotation) {
        return annotation && annotation->getID() == annotationID;
    });
}

}  // namespace quarnel::strell
