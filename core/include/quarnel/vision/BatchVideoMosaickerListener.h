#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/vision/BatchVideoMosaicker.h"

namespace quarnel::vision {

/// Follows a mosaicking run. It is borrowed, and called on the thread that drives the run.
class QUARNEL_API BatchVideoMosaickerListener {
public:
    /// The argument is not used.
    explicit BatchVideoMosaickerListener(unsigned int = 0) {}
    BatchVideoMosaickerListener(const BatchVideoMosaickerListener&) = default;
    BatchVideoMosaickerListener& operator=(const BatchVideoMosaickerListener&) = default;
    virtual ~BatchVideoMosaickerListener();

    /// Once, before the first stage.
    virtual void started() {}
    /// From 0 to 1 within each stage.
    virtual void progress(double fraction) = 0;
    /// One line: a stage's title, a notice or a log line.
    virtual void message(const std::string& text) = 0;
    /// Not for a stage that failed or was aborted.
    virtual void finishedStage() {}
    /// Once, however the run has ended.
    virtual void finished(BatchVideoMosaicker::ResultEnum /*result*/) {}
};

}  // namespace quarnel::vision
