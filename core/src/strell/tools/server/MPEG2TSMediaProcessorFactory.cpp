/*
 * Builds transport stream processors together with the annotation deliverers that they use, and
 * takes both apart again. `_several` picks between the hooks for a list of deliverers and those
 * for a single one. It is asked anew on release, so it must not change while a processor is out,
 * or its deliverers go to the other hook. A single deliverer may be null, and the processor then
 * gets an empty list.
 */
#include "quarnel/strell/tools/MPEG2TSMediaProcessorFactory.h"

#include <new>

#include "quarnel/strell/database/AnnotationDeliverer.h"
#include "quarnel/strell/tools/MPEG2TSMediaProcessor.h"

namespace quarnel::strell::tools {

MediaProcessor* MPEG2TSMediaProcessorFactory::allocate() {
    std::vector<AnnotationDeliverer*> deliverers;
    if (_several) {
        deliverers = allocateAnnotationDeliverers();
    } else if (AnnotationDeliverer* deliverer = allocateAnnotationDeliverer()) {
        deliverers = {deliverer};
    }
    try {
        return new MPEG2TSMediaProcessor(deliverers, _pids);
    } catch (const std::bad_alloc&) {
        release(std::move(deliverers));
        return nullptr;
    }
}

void MPEG2TSMediaProcessorFactory::deallocate(MediaProcessor* processor) {
    if (!processor) return;
    std::vector<AnnotationDeliverer*> deliverers;
    // The factory keeps no list of its own, so the deliverers are collected before the processor
    // is deleted.
    for (unsigned int index = 0; index < processor->getNumberOfAnnotationDeliverers(); ++index) {
        deliverers.push_back(processor->getAnnotationDeliverer(index));
    }
    release(std::move(deliverers));
    delete processor;
}

void MPEG2TSMediaProcessorFactory::release(std::vector<AnnotationDeliverer*> deliverers) {
    if (_several) {
        deallocateAnnotationDeliverers(deliverers);
    } else if (!deliverers.empty()) {
        deallocateAnnotationDeliverer(deliverers.front());
    }
}

void MPEG2TSMediaProcessorFactory::deallocateAnnotationDeliverer(AnnotationDeliverer* deliverer) {
    delete deliverer;
}

void MPEG2TSMediaProcessorFactory::deallocateAnnotationDeliverers(
    std::vector<AnnotationDeliverer*>& deliverers) {
    for (AnnotationDeliverer* deliverer : deliverers) delete deliverer;
    deliverers.clear();
}

}  // namespace quarnel::strell::tools
