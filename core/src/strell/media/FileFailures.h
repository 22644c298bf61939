#pragma once

#include <string>

#include "core/src/base/files/File.h"
#include "quarnel/base/Logger.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

inline bool failToOpen(const char* className, const std::string& filename) {
    Logger::log(className, "open",
                filename.empty() ? "Empty filename." : "Could not open " + filename + ".");
    return false;
}

inline bool failToPosition(const char* className, const std::string& filename,
                           MediaSource& source) {
    Logger::log(className, "open",
                "Failed to open " + filename + " at offset " +
                    std::to_string(source.getBaseOffset()) + ".");
    source.close();
    return false;
}

inline MediaSource::StatusEnum failToRead(const char* className, const std::string& filename) {
    Logger::log(className, "acquire", "Failed to read " + filename + ".");
    return MediaSource::FAILURE;
}

}  // namespace quarnel::strell
