/*
 * Gives a component its own log category in a sink. `enableLogging` attaches the sink, and `log`
 * then filters by the category's level and passes on a binary record with the component's name and
 * the message. Without a sink, only the two most urgent levels are written, to standard error.
 */
#include "quarnel/base/LoggingClass.h"

#include <unistd.h>

#include <atomic>
#include <ctime>
#include <iostream>
#include <stdexcept>

#include "quarnel/base/LogRecord.h"
#include "quarnel/base/WideStrings.h"

namespace Zelm {
namespace {

// Lower numbers are more urgent: a category at level 4 lets all three through.
constexpr std::uint32_t kAlways = 1;
constexpr std::uint32_t kError = 2;
constexpr std::uint32_t kDefault = 4;

std::int64_t localMicroseconds() {
    constexpr std::int64_t kJulianDayOf1970 = 2'440'588;
    std::timespec now;
    std::timespec_get(&now, TIME_UTC);
    std::tm local;
    if (!::localtime_r(&now.tv_sec, &local)) {
        throw std::runtime_error("could not convert calendar time to local time");
    }
    // Counts local seconds from Julian day 0. At the 1970 epoch, one hour east of Greenwich, this
    // is 210'866'803'200 + 3600.
    const std::int64_t seconds = kJulianDayOf1970 * 86'400 + now.tv_sec + local.tm_gmtoff;
    return seconds * 1'000'000 + now.tv_nsec / 1000;
}

LogRecordHeader makeHeader(std::uint32_t level, const LogCategory& category) {
    // Shared by the components of the process; the increment comes first, so the first record gets
    // number 2.
    static std::atomic<std::uint32_t> sequenceNumber = 1;
    return {.level = static_cast<std::uint8_t>(level),
            .constant = 8,
            .format = L": %1%: %2%",
            .category = category.name.c_str(),
            .sequenceNumber = ++sequenceNumber,
            .time = localMicroseconds(),
            .processId = static_cast<std::uint32_t>(::getpid()),
            .threadId = static_cast<std::uint32_t>(::gettid())};
}

}  // namespace

void LoggingClass::enableLogging(ILogSink* sink) {
    // Set before the sink, since `log` uses the category whenever there is a sink.
    _category =
        sink ? sink->getCategories()->getCategory(quarnel::utf8ToWide(getName()).c_str()) : nullptr;
    _sink = sink;
    if (!sink) return;
    // Has to precede the announcement, which the category's level might otherwise suppress.
    _category->level = kDefault;
    log(kDefault, "Enabled logging on this component");
}

ILogSink* LoggingClass::getLogSink() const {
    return _sink;
}

void LoggingClass::setLogLevel(std::uint32_t level) {
    if (_category) _category->level = level;
}

void LoggingClass::log(std::uint32_t level, const std::string& message) const {
    if (!_sink) {
        if (level == kAlways || level == kError) {
            std::cerr << getName() + ": " + message << std::endl;
        }
    } else if (level <= _category->level) {
        VLogRecord record(makeHeader(level, *_category));
        // The two items fill %1% and %2% in the header's format, in this order.
        _sink->log(record << getName() << message);
    }
}

void LoggingClass::logOnce(std::uint32_t identifier, std::uint32_t level,
                           const std::string& message) {
    // The identifier is used up even if the level suppresses the message; `forgetLogOnce` makes it
    // usable again.
    if (_loggedOnce.insert(identifier).second) log(level, message);
}

void LoggingClass::forgetLogOnce(std::uint32_t identifier) {
    _loggedOnce.erase(identifier);
}

}  // namespace Zelm
