#pragma once

#include <atomic>
#include <locale>
#include <ostream>

#include "core/src/vision/mosaic/video/interfaces/Algorithms.h"
#include "core/src/vision/mosaic/video/support/LogStdStreamAdaptor.h"
#include "core/src/vision/mosaic/video/support/MixinProgress.h"

namespace Tarrow {

/// The `IAlgoBase` part of an algorithm: its log, its progress and its abort flag.
template <class Interface>
class VAlgorithm : public Interface, public MixinProgress {
public:
    void setLogCallback(ILogCallback* callback) final { m_logCallback = callback; }
    void setProgressCallback(IProgressCallback* callback) final {
        MixinProgress::setProgressCallback(callback);
    }
    void release() final { delete this; }
    void abort() final { m_abort = true; }

    int run() final {
        const LogStdStreamAdaptor adaptor(m_log, m_logCallback, m_logPrefix);
        return execute();
    }

protected:
    explicit VAlgorithm(const char* logPrefix) : m_logPrefix(logPrefix) {
        m_log.imbue(std::locale::classic());
    }

    virtual EResult execute() = 0;

    /// Whether an abort was asked for. Each request is told once.
    bool takeAbort() { return m_abort.exchange(false); }
    /// Reaches the callback during `execute`.
    std::ostream& log() { return m_log; }

    EResult fail(const char* line) {
        m_log << line << '\n';
        return EFailure;
    }

private:
    const char* m_logPrefix;
    ILogCallback* m_logCallback = nullptr;
    std::ostream m_log{nullptr};
    std::atomic<bool> m_abort = false;
};

}  // namespace Tarrow
