#pragma once

#include "quarnel/Export.h"
#include "quarnel/strell/server/MediaProcessorFactory.h"

namespace quarnel::strell::tools {

/// Makes an `MPEG2PSMediaProcessor` for each delivery.
class QUARNEL_API MPEG2PSMediaProcessorFactory : public MediaProcessorFactory {
public:
    MediaProcessor* allocate() override;
    void deallocate(MediaProcessor* processor) override;
};

}  // namespace quarnel::strell::tools
