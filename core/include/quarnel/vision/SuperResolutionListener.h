#pragma once

#include "quarnel/Export.h"
#include "quarnel/vision/SuperResolution.h"

namespace quarnel::vision {

/// Follows a request of `SuperResolution`. `started` and the first `progress` come from the
/// caller's thread, and the rest from the thread that does the work.
class QUARNEL_API SuperResolutionListener {
public:
    virtual ~SuperResolutionListener();

    /// The request has passed validation.
    virtual void started() = 0;
    /// From 0 to 1.
    virtual void progress(double fraction) = 0;
    /// After a threaded run this may call `getResult` or `enhance`; after an inline run the object
    /// is still busy.
    virtual void finished(SuperResolution::ResultEnum result) = 0;
};

}  // namespace quarnel::vision
