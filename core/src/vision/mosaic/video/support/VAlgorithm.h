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
    void setLogCallback(ILogCallback* callback) final { _logCallback = callback; }
    void setProgressCallback(IProgressCallback* callback) final {
        MixinProgress::setProgressCallback(callback);
    }
    void release() final { delete this; }
    void abort() final { _abort = true; }

    int run() final {
        const LogStdStreamAdaptor adaptor(_log, _logCallback, _logPrefix);
        return execute();
    }

protected:
    explicit VAlgorithm(const char* logPrefix) : _logPrefix(logPrefix) {
        _log.imbue(std::locale::classic());
    }

    virtual EResult execute() = 0;

    /// Whether an abort was asked for. Each request is told once.
    bool takeAbort() { return _abort.exchange(false); }
    /// Reaches the callback during `execute`.
    std::ostream& log() { return _log; }

    EResult fail(const char* line) {
        _log << line << '\n';
        return EFailure;
    }

private:
    const char* _logPrefix;
    ILogCallback* _logCallback = nullptr;
    std::ostream _log{nullptr};
    std::atomic<bool> _abort = false;
};

}  // namespace Tarrow
