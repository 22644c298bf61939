/*
 * Creates and deletes program stream processors; allocate returns null when there is no memory for
 * the object, so callers must check.
 */
#include "quarnel/strell/tools/MPEG2PSMediaProcessorFactory.h"

#include <new>

#include "quarnel/strell/tools/MPEG2PSMediaProcessor.h"

namespace quarnel::strell::tools {

MediaProcessor* MPEG2PSMediaProcessorFactory::allocate() {
    return new (std::nothrow) MPEG2PSMediaProcessor;
}

void MPEG2PSMediaProcessorFactory::deallocate(MediaProcessor* processor) {
    delete processor;
}

}  // namespace quarnel::strell::tools
