#pragma once

#include "core/src/vision/mosaic/video/interfaces/Data.h"

namespace Tarrow {

/// Passes an algorithm's progress on whenever it has changed.
class MixinProgress {
public:
    virtual ~MixinProgress() = default;

    virtual void setProgressCallback(IProgressCallback* callback) { m_callback = callback; }

    virtual void message(const char* text) {
        if (m_callback) m_callback->message(text);
    }

    virtual void progress(double fraction) {
        if (!m_callback || fraction == m_lastFraction) return;
        m_lastFraction = fraction;
        m_callback->progress(fraction);
    }

private:
    IProgressCallback* m_callback = nullptr;
    double m_lastFraction = 1.0;
};

}  // namespace Tarrow
