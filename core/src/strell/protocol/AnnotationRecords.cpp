#include <utility>

#include "core/src/strell/protocol/Payload.h"
#include "quarnel/strell/protocol/Annotation.h"
#include "quarnel/strell/protocol/AnnotationAction.h"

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

void AnnotationAction::Deleter::operator()(AnnotationAction* action) const {
    if (action && action->_annotation) {
        delete action->_annotation->getPayload();
        delete action->_annotation;
    }
    delete action;
}

AnnotationAction::Owner AnnotationAction::make(EventEnum event, unsigned long long offset,
                                               const Annotation& annotation) {
    Owner action(new AnnotationAction(event, offset, nullptr));
    action->_annotation = new Annotation;
    if (annotation.getPayload()) action->_annotation->setPayload(new Buffer);
    if (!annotation.copy(*action->_annotation)) return nullptr;
    return action;
}

void AnnotationAction::deallocate(std::list<AnnotationAction*>& actions) {
    for (AnnotationAction* action : actions) Deleter()(action);
    actions.clear();
}

bool AnnotationAction::copy(AnnotationAction& target) const {
    if (!_annotation != !target._annotation) return false;
    if (_annotation && !_annotation->copy(*target._annotation)) return false;
    target._event = _event;
    target._offset = _offset;
    target._number = _number;
    return true;
}

AnnotationAction::Owner AnnotationAction::clone() const {
    Owner action = _annotation ? make(_event, _offset, *_annotation) : nullptr;
    if (action) action->_number = _number;
    return action;
}

}  // namespace quarnel::strell
