/*
 * Logs why a media source could not open, position or read its file, and returns the value that
 * its caller can pass on directly.
 */
#pragma once

#include <string>

#include "core/src/base/files/File.h"
#include "core/src/strell/protocol/Log.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

inline bool failToOpen(const char* className, const std::string& filename) {
    return ClassLog{className}.fail(
        "open", filename.empty() ? "Empty filename." : "Could not open " + filename + ".");
}

inline bool failToPosition(const char* className, const std::string& filename,
                           MediaSource& source) {
    Logger::log(className, "open",
                "Failed to open " + filename + " at offset " +
                    std::to_string(source.getBaseOffset()) + ".");
    // Comes after the message, which still asks the source for its offset. A source that missed it
    // must not stay open.
    source.close();
    return false;
}

inline MediaSource::StatusEnum failToRead(const char* className, const std::string& filename) {
    Logger::log(className, "acquire", "Failed to read " + filename + ".");
    return MediaSource::FAILURE;
}

}  // namespace quarnel::strell
