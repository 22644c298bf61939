#pragma once

#include <atomic>
#include <mutex>

#include "core/src/vision/mosaic/still/job/MosaicSettings.h"
#include "quarnel/base/Assert.h"

namespace quarnel::vision::sim {

/// Writes the reports of failed checks to `std::cerr`, one at a time, and to the log, and returns.
class AssertHandler : public IAssertHandler {
public:
    /// Makes the two handlers those of the process, for good.
    static void install();
    /// Warnings are logged at the warning level, and failures at the error level.
    static void setLevels(const LogLevels& levels);

    void handle(const char* message, const char* file, std::int32_t line) override;

private:
    explicit AssertHandler(bool isWarning) : _isWarning(isWarning) {}
    static AssertHandler& getInstance(bool isWarning);

    std::mutex _mutex;
    const bool _isWarning;
    std::atomic<unsigned int> _level = 0;
};

}  // namespace quarnel::vision::sim
