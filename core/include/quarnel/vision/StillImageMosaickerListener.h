#pragma once

#include "quarnel/Export.h"
#include "quarnel/vision/StillImageMosaicker.h"

namespace quarnel::vision {

/// Follows the work of a `StillImageMosaicker`. Every call comes on the mosaicker's own thread, and
/// may query the mosaicker or abort it.
class QUARNEL_API StillImageMosaickerListener {
public:
    virtual ~StillImageMosaickerListener() = default;

    /// These two enclose the work of `runAll`; a single stage sends neither.
    virtual void started() {}
    /// `result` is that of the last stage, or `WORK_ABORTED`.
    virtual void finished(StillImageMosaicker::ResultEnum /*result*/) {}

    virtual void startedStage(StillImageMosaicker::StageEnum /*stage*/) {}
    virtual void finishedStage(StillImageMosaicker::StageEnum /*stage*/) {}

    /// Of the current stage, from 0 to 1.
    virtual void progress(double fraction) = 0;
};

}  // namespace quarnel::vision
