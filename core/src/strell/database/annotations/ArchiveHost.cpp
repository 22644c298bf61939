#include "quarnel/strell/database/ArchiveHost.h"

#include "quarnel/strell/database/AnnotationManager.h"

namespace quarnel::strell {

std::weak_ptr<AnnotationManager> ArchiveHost::adopt(AnnotationManager& manager) {
    manager.setServer(this);
    return manager._handle;
}

void ArchiveHost::rest(AnnotationManager& manager) {
    if (manager._server == this) manager.rest();
}

}  // namespace quarnel::strell
