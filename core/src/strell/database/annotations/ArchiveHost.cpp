#include "quarnel/strell/database/ArchiveHost.h"

#include "quarnel/strell/database/AnnotationManager.h"

namespace quarnel::strell {

void ArchiveHost::adopt(AnnotationManager& manager) {
    manager.setServer(this);
    _annotations = manager._handle;
}

void ArchiveHost::setResting(bool isResting) {
    const auto manager = _annotations.lock();
    if (!manager || manager->_server != this) return;
    if (isResting) {
        manager->rest();
    } else {
        manager->setServer(this);
    }
}

}  // namespace quarnel::strell
