#pragma once

#include <list>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Semaphore.h"
#include "quarnel/strell/protocol/AnnotationAction.h"

namespace quarnel::strell {

/// Applies the annotation media of a delivery to an application's list, so that the list shows
/// the annotations that are live at the delivered position.
class QUARNEL_API AnnotationHandler {
public:
    using List = std::list<Annotation*>;

    /// Both are borrowed; the semaphore guards the list. The handler allocates the annotations
    /// that it adds, with their payloads, and frees those that it removes.
    AnnotationHandler(Semaphore* listSemaphore, List* annotations)
        : _listSemaphore(listSemaphore), _annotations(annotations) {}
    AnnotationHandler(const AnnotationHandler& other);
    AnnotationHandler& operator=(const AnnotationHandler& other);
    /// Leaves the list as it is.
    virtual ~AnnotationHandler();

    virtual bool initialize() { return true; }
    /// Reads annotation media, of one block or several. Damage is logged; what came before it stays
    /// applied.
    virtual void updateList(Buffer& media);
    /// Frees all annotations of the list, and forgets the cleared IDs.
    virtual void reset();

    /// Keeps media that is already on its way from bringing back what the user has just cleared.
    void setCleared(unsigned int annotationID);
    void resetCleared();

protected:
    /// The caller of these two holds the list's semaphore.
    void clearAnnotationList();
    List::iterator findAnnotation(unsigned int annotationID);
    bool isCleared(unsigned int annotationID) const;

private:
    using Received = std::vector<AnnotationAction::Owner>;
    /// Where the annotations of a block are in the list; its end stands for those that are not.
    using Positions = std::unordered_map<unsigned int, List::iterator>;

    bool readBlock(Buffer& media);
    Positions locate(const Received& actions) const;
    /// Keeps `received` with its payload, or frees them.
    void apply(AnnotationAction::Owner received, List::iterator& position);
    std::list<unsigned int> getCleared() const;

    Semaphore* _listSemaphore;
    List* _annotations;
    mutable std::mutex _clearedMutex;
    std::list<unsigned int> _clearedIDs;
};

}  // namespace quarnel::strell
