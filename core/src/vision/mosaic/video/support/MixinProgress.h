/*
 * Forwards messages and progress to a callback, and drops them while none is set.
 */
#pragma once

#include "core/src/vision/mosaic/video/interfaces/Data.h"

namespace Tarrow {

/// Passes an algorithm's progress on whenever it has changed.
class MixinProgress {
public:
    virtual ~MixinProgress() = default;

    virtual void setProgressCallback(IProgressCallback* callback) { _callback = callback; }

    virtual void message(const char* text) {
        if (_callback) _callback->message(text);
    }

    virtual void progress(double fraction) {
        if (!_callback || fraction == _lastFraction) return;
        _lastFraction = fraction;
        _callback->progress(fraction);
    }

private:
    IProgressCallback* _callback = nullptr;
    // Starts at 1, so a first report of 0 gets through, while a first report of 1 would count as
    // unchanged.
    double _lastFraction = 1.0;
};

}  // namespace Tarrow
