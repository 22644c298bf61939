#pragma once

#include <cstddef>
#include <functional>
#include <stdexcept>
#include <string>

#include "quarnel/vision/StillImageMosaicker.h"

namespace quarnel::vision::sim {

using Result = StillImageMosaicker::ResultEnum;

/// Thrown, after a log line, by what cannot return the result that ends the stage.
struct StageFailure : std::runtime_error {
    explicit StageFailure(Result reason) : std::runtime_error("the stage failed"), result(reason) {}
    Result result;
};

/// What the body of a stage needs of the engine that runs it. The engine begins and ends the
/// stage. A body that finds it aborted returns early, and its result then means nothing.
class StageContext {
public:
    enum class Severity { Error, Warning, Info };

    virtual ~StageContext() = default;

    // Any thread may call these two.
    virtual bool isAborted() const = 0;
    virtual void log(Severity severity, const std::string& className, const std::string& method,
                     const std::string& message) const = 0;

    /// From 0 to 1.
    virtual void setProgress(double progress) = 0;

    virtual int getNumberOfThreads() const = 0;
    /// Calls `body` for every index below `count` on that many threads, waits, and rethrows what
    /// one of the calls threw. It reports no progress, and may drop calls once aborted.
    virtual void forEach(std::size_t count, const std::function<void(std::size_t)>& body) = 0;
    /// The same, with the stage's progress going from `start` to `end`.
    virtual void runJobs(std::size_t count, const std::function<void(std::size_t)>& body,
                         double start, double end) {
        setProgress(start);
        forEach(count, body);
        setProgress(end);
    }
};

/// The log lines of one function.
struct StageLog {
    const StageContext& context;
    const char* method;
    const char* className = "MosaicEngine";

    void error(const std::string& message) const { log(StageContext::Severity::Error, message); }
    void warning(const std::string& message) const {
        log(StageContext::Severity::Warning, message);
    }
    void info(const std::string& message) const { log(StageContext::Severity::Info, message); }

private:
    void log(StageContext::Severity severity, const std::string& message) const {
        context.log(severity, className, method, message);
    }
};

}  // namespace quarnel::vision::sim
