#pragma once

#include <mutex>
#include <semaphore>
#include <vector>

#include "quarnel/base/LogWriter.h"
#include "quarnel/vision/StillImageMosaickerListener.h"

/// Follows a mosaicker through its listener and the log. It prints errors and warnings, and shows
/// the progress if `std::cerr` is a terminal.
class Monitor : public quarnel::vision::StillImageMosaickerListener, public quarnel::LogWriter {
public:
    using Mosaicker = quarnel::vision::StillImageMosaicker;

    Monitor();
    ~Monitor() override;

    /// Waits for the next stage to end.
    void waitForStage() { _stagesEnded.acquire(); }
    /// The number of images in each mosaic, once they are rendered.
    const std::vector<int>& getMosaicSizes() const { return _mosaicSizes; }

private:
    void startedStage(Mosaicker::StageEnum stage) override;
    void finishedStage(Mosaicker::StageEnum stage) override;
    void progress(double fraction) override;

    void write(const std::string& className, const std::string& method, const std::string& message,
               unsigned int level) override;
    void write(const std::string& message, unsigned int level) override {
        write("", "", message, level);
    }

    const bool _onTerminal;
    std::counting_semaphore<> _stagesEnded{0};
    std::mutex _mutex;  ///< Any thread may log.
    const char* _activity = "";
    std::vector<int> _mosaicSizes;
};
