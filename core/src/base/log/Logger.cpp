/*
 * Sends log messages to one process-wide destination: the installed writer if there is one,
 * otherwise the stream, otherwise nowhere. A message passes when its level does not exceed the
 * verbosity level, and the overloads without a level use the default one. The settings are
 * atomics, so they can be changed while other threads log.
 */
#include "quarnel/base/Logger.h"

#include <atomic>
#include <ctime>
#include <mutex>
#include <ostream>

namespace quarnel {

namespace {

// Both levels start at 0, so messages of the default level pass from the beginning.
std::atomic<unsigned int> verbosityLevel = 0;
std::atomic<unsigned int> defaultVerbosityLevel = 0;
// Neither pointer is owned here; whoever installs an object has to keep it alive while it is in
// use.
std::atomic<std::ostream*> currentStream = nullptr;
std::atomic<LogWriter*> currentWriter = nullptr;

/// Keeps lines whole, and a stream from being replaced in the middle of one by another thread. Its
/// own buffer may log or call `setStream`, say when its disk is full.
std::recursive_mutex streamMutex;

std::string timePrefix() {
    constexpr std::size_t kLengthWithoutNewline = 24;
    const std::time_t now = std::time(nullptr);
    char text[32];
    // `ctime_r` yields 24 characters and a newline, which would split the line.
    return ctime_r(&now, text) ? std::string(text, kLengthWithoutNewline) + ": " : "";
}

void writeLine(const std::string& message) {
    const std::lock_guard lock(streamMutex);
    // Read again under the lock, because the stream may have been removed since `log` looked.
    std::ostream* const stream = currentStream;
    if (!stream) return;
    stream->clear();  // Its disk may have been full for a while.
    *stream << timePrefix() + message << std::endl;
}

}  // namespace

LogWriter::~LogWriter() = default;

unsigned int Logger::getVerbosityLevel() {
    return verbosityLevel;
}

void Logger::setVerbosityLevel(unsigned int level) {
    verbosityLevel = level;
}

unsigned int Logger::getDefaultVerbosityLevel() {
    return defaultVerbosityLevel;
}

void Logger::setDefaultVerbosityLevel(unsigned int level) {
    defaultVerbosityLevel = level;
}

std::ostream* Logger::getStream() {
    return currentStream;
}

void Logger::setStream(std::ostream* stream) {
    // Waits for a line that another thread is writing. Once this returns, that thread no longer
    // uses the old stream.
    const std::lock_guard lock(streamMutex);
    currentStream = stream;
}

LogWriter* Logger::getWriter() {
    return currentWriter;
}

void Logger::setWriter(LogWriter* writer) {
    // Takes no lock, so another thread may still be inside the old writer, which has to outlive
    // that call.
    currentWriter = writer;
}

void Logger::log(const std::string& message) {
    log(message, defaultVerbosityLevel);
}

void Logger::log(const std::string& message, unsigned int level) {
    if (level > verbosityLevel) return;
    if (LogWriter* writer = currentWriter) {
        writer->write(message, level);
    } else if (currentStream) {
        writeLine(message);
    }
}

void Logger::log(const std::string& className, const std::string& methodName,
                 const std::string& message) {
    log(className, methodName, message, defaultVerbosityLevel);
}

void Logger::log(const std::string& className, const std::string& methodName,
                 const std::string& message, unsigned int level) {
    // Tested before the line is put together, which keeps suppressed messages cheap.
    if (level > verbosityLevel) return;
    if (LogWriter* writer = currentWriter) {
        writer->write(className, methodName, message, level);
    } else if (currentStream) {
        writeLine(className + "::" + methodName + "() - " + message);
    }
}

}  // namespace quarnel
