#pragma once

#include "quarnel/Export.h"

namespace quarnel::strell {

class MediaProcessor;

/// Makes the processor of each delivery of a service's archives. Called from several threads.
class QUARNEL_API MediaProcessorFactory {
public:
    virtual ~MediaProcessorFactory() = default;

    virtual MediaProcessor* allocate() = 0;
    virtual void deallocate(MediaProcessor* processor) = 0;
};

}  // namespace quarnel::strell
