#include "quarnel/strell/database/ArchiveHost.h"

#include "quarnel/strell/database/AnnotationManager.h"

namespace quarnel::strell {

void ArchiveHost::adopt(AnnotationManager& manager) {
    manager.setServer(this);
}

void ArchiveHost::rest(AnnotationManager& manager) {
    manager.rest();
}

}  // namespace quarnel::strell
