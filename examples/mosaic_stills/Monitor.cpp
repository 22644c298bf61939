/*
 * Turns the callbacks and log messages of a mosaicker into a progress line, a count of ended
 * stages and a list of mosaic sizes. The object is the logger's writer for as long as it lives.
 */
#include "Monitor.h"

#include <unistd.h>

#include <cstdio>

#include "quarnel/base/Logger.h"

using quarnel::Logger;

namespace {

// Levels below this are printed. Messages of this level are let through only to be searched for
// cluster sizes.
constexpr unsigned int kInfoLevel = 2;
// Returns to the start of the line and erases it, so a shorter text leaves no remains.
constexpr const char* kClearLine = "\r\033[K";
/// By stage.
constexpr const char* kActivities[] = {"",
                                       "Reading images",
                                       "Detecting features",
                                       "Choosing pairs",
                                       "Matching pairs",
                                       "Aligning images",
                                       "Balancing gains",
                                       "Finding the cameras",
                                       "Georegistering",
                                       "Rendering",
                                       "Writing metadata"};

}  // namespace

Monitor::Monitor() : _onTerminal(isatty(STDERR_FILENO)) {
    Logger::setWriter(this);
    Logger::setVerbosityLevel(kInfoLevel);
}

Monitor::~Monitor() {
    Logger::setWriter(nullptr);
}

void Monitor::startedStage(Mosaicker::StageEnum stage) {
    _activity = kActivities[stage];
    progress(0);
}

void Monitor::finishedStage(Mosaicker::StageEnum /*stage*/) {
    if (_onTerminal) std::fputc('\n', stderr);
    // Ends are counted, so one that comes before `waitForStage` is called is not lost.
    _stagesEnded.release();
}

void Monitor::progress(double fraction) {
    if (_onTerminal) std::fprintf(stderr, "%s%-20s %3.0f%%", kClearLine, _activity, 100 * fraction);
}

void Monitor::write(const std::string& /*className*/, const std::string& method,
                    const std::string& message, unsigned int level) {
    const std::lock_guard lock(_mutex);
    if (level < kInfoLevel) {
        std::fprintf(stderr, "%s%s\n", _onTerminal ? kClearLine : "", message.c_str());
    }
    // The log is the only place where the mosaicker tells the size of a cluster.
    int size = 0;
    // `%*d` is skipped and not counted, so "Cluster 0 (57 images)" yields 1 and a size of 57. The
    // position in the list later serves as the mosaic's number.
    if (method == "renderMosaicsThread" &&
        std::sscanf(message.c_str(), "Cluster %*d (%d images)", &size) == 1) {
        _mosaicSizes.push_back(size);
    }
}
