#pragma once

#include <list>
#include <memory>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/Annotation.h"

namespace quarnel::strell {

/// One step in the history of an annotation, at a byte offset of its archive. The annotation is
/// borrowed and may be null.
class QUARNEL_API AnnotationAction {
public:
    enum EventEnum : unsigned int {
        CREATE = 0,  ///< The whole annotation begins to exist.
        MOVE = 1,    ///< Replaces its position.
        MODIFY = 2,  ///< Replaces its type, author, position and payload.
        CLEAR = 3,   ///< Ends it.
        STATUS = 4   ///< Its state at some offset: computed, and never stored.
    };

    /// Frees an action together with its annotation and that one's payload.
    struct QUARNEL_API Deleter {
        void operator()(AnnotationAction* action) const;
    };
    using Owner = std::unique_ptr<AnnotationAction, Deleter>;

    /// An action with its own copy of `annotation` and of its payload; null when memory is short.
    static Owner make(EventEnum event, unsigned long long offset, const Annotation& annotation);
    /// Frees the actions that a query returned, as `Deleter` does, and empties the list.
    static void deallocate(std::list<AnnotationAction*>& actions);

    AnnotationAction(EventEnum event, unsigned long long offset, Annotation* annotation)
        : _event(event), _offset(offset), _annotation(annotation) {}
    AnnotationAction(const AnnotationAction&) = default;
    AnnotationAction& operator=(const AnnotationAction&) = default;
    virtual ~AnnotationAction() = default;

    EventEnum getEventID() const { return _event; }
    void setEventID(EventEnum event) { _event = event; }
    unsigned long long getOffset() const { return _offset; }
    void setOffset(unsigned long long offset) { _offset = offset; }
    Annotation* getAnnotation() const { return _annotation; }
    void setAnnotation(Annotation* annotation) { _annotation = annotation; }

    /// Tells apart, and orders, the actions that an archive has at one offset. The action table
    /// assigns it, from 1; it is not sent to clients.
    unsigned int getNumber() const { return _number; }
    void setNumber(unsigned int number) { _number = number; }

    /// Copies the annotation too, so both actions must have one, or neither.
    bool copy(AnnotationAction& target) const;
    /// A deep copy; null without an annotation and when memory is short.
    Owner clone() const;

private:
    EventEnum _event;
    unsigned long long _offset;
    Annotation* _annotation;
    unsigned int _number = 0;
};

}  // namespace quarnel::strell
