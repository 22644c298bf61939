#include "quarnel/strell/protocol/AnnotationAction.h"

#include "core/src/strell/protocol/Payload.h"
#include "quarnel/strell/protocol/Annotation.h"

namespace quarnel::strell {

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
