#pragma once

/// Logging statements of the capture side:
///
///     VANTRACE_ERROR("Fenra", "%s | Cannot open %s.", title, path);
///     VANTRACE_DEBUG("Fenra.Tracker", "Frame %1% done", frame);
///     VANTRACE_WARN("Fenra", "A text without arguments is taken as it is, 100% of it.");
///     VANTRACE_STREAM("VideoDecoding", Default) << "PID " << pid << std::flush;
///
/// Formats are those of `boost::format`, and an argument is anything with an `operator<<`. A
/// statement looks its category up once, so the name must be a constant. When the level is not
/// wanted, the statement costs one virtual call and its arguments are not evaluated.

#include <cstdint>
#include <initializer_list>
#include <ostream>
#include <string>

#include "libs/diagnostics/GlobalLog.h"

#define VANTRACE_ALWAYS(category, ...) VANTRACE_LOG(category, Always, __VA_ARGS__)
#define VANTRACE_ERROR(category, ...) VANTRACE_LOG(category, Error, __VA_ARGS__)
#define VANTRACE_WARN(category, ...) VANTRACE_LOG(category, Warn, __VA_ARGS__)
#define VANTRACE_INFO(category, ...) VANTRACE_LOG(category, Default, __VA_ARGS__)
#define VANTRACE_DEBUG(category, ...) VANTRACE_LOG(category, Debug, __VA_ARGS__)

/// `level` is the bare name of an `ELogLevel`.
#define VANTRACE_LOG(category, level, ...) \
    VANTRACE_DETAIL_IF_WANTED(category, level).Log(__VA_ARGS__)

/// A stream for one message, which ends at `std::flush`.
#define VANTRACE_STREAM(category, level) VANTRACE_DETAIL_IF_WANTED(category, level).Stream()

/// Reports a violated condition to the assertion handler and goes on. Yields the condition, so
/// that a caller can give up: `if (!VANTRACE_CHECK(step > 0)) return false;`.
#define VANTRACE_CHECK(condition) \
    ::LoggingDetail::Check(static_cast<bool>(condition), #condition, __FILE__, __LINE__)

// A loop that runs at most once, as it cannot capture the `else` of an enclosing `if`.
#define VANTRACE_DETAIL_IF_WANTED(category, level)                                            \
    for (::LoggingDetail::VStatement vantraceStatement{                                       \
             [] {                                                                             \
                 static const auto* const handle = ::Zelm::GlobalLog().GetCategory(category); \
                 return handle;                                                               \
             }(),                                                                             \
             ::Zelm::ILogCategorised::level, __FILE__, __LINE__};                             \
         vantraceStatement.IsWanted(); vantraceStatement.m_Category = nullptr)                \
    vantraceStatement

/// Hands a finished text to the global log, whatever the category's level.
VANTRACE_API void LogToGlobal(const char* text, const Zelm::ILogCategorised::ICategory* category,
                              Zelm::ILogCategorised::ELogLevel level, const char* file,
                              std::uint32_t line);

namespace Vantrace {

using AssertFailHandler = void (*)(const char* expression, const char* file, std::uint32_t line);

/// Installs a handler and returns the previous one. Null stands for the built-in handler, which
/// logs an error in the category "Assert".
VANTRACE_API AssertFailHandler SetAssertFailHandler(AssertFailHandler handler);

VANTRACE_API void CallAssertFailHandler(const char* expression, const char* file,
                                        std::uint32_t line);

}  // namespace Vantrace

namespace LoggingDetail {

/// The calling thread's stream, set up for one message: what is written up to the next flush. Text
/// left unflushed goes out when the thread begins its next stream message or ends.
VANTRACE_API std::ostream& GlobalLogStream(const Zelm::ILogCategorised::ICategory* category,
                                           Zelm::ILogCategorised::ELogLevel level, const char* file,
                                           std::uint32_t line);

/// A borrowed value that can print itself; keeps the formatting library out of this header.
class VArgument {
public:
    template <class T>
    explicit VArgument(const T& value)
        : m_Value(&value), m_Print([](std::ostream& out, const void* erased) {
              out << *static_cast<const T*>(erased);
          }) {}

    void Print(std::ostream& out) const { m_Print(out, m_Value); }

private:
    const void* m_Value;
    void (*m_Print)(std::ostream&, const void*);
};

VANTRACE_API std::string Format(const char* format, std::initializer_list<VArgument> arguments);

/// One execution of a logging statement.
struct VANTRACE_API VStatement {
    const Zelm::ILogCategorised::ICategory* m_Category;
    Zelm::ILogCategorised::ELogLevel m_Level;
    const char* m_File;
    std::uint32_t m_Line;

    bool IsWanted() const { return m_Category && m_Category->GetLevel() >= m_Level; }

    void Log(const char* text) const { LogToGlobal(text, m_Category, m_Level, m_File, m_Line); }
    void Log(const std::string& text) const { Log(text.c_str()); }

    template <class First, class... Rest>
    void Log(const char* format, const First& first, const Rest&... rest) const {
        LogFormatted(format, {VArgument(first), VArgument(rest)...});
    }

    void LogFormatted(const char* format, std::initializer_list<VArgument> arguments) const;

    std::ostream& Stream() const { return GlobalLogStream(m_Category, m_Level, m_File, m_Line); }
};

inline bool Check(bool holds, const char* expression, const char* file, std::uint32_t line) {
    if (!holds) Vantrace::CallAssertFailHandler(expression, file, line);
    return holds;
}

}  // namespace LoggingDetail

namespace Vantrace {

/// The text that a logging statement would make of the same format and arguments: independent of
/// the locale, with missing arguments left empty and surplus ones dropped.
template <class... Arguments>
std::string Format(const char* format, const Arguments&... arguments) {
    return LoggingDetail::Format(format, {LoggingDetail::VArgument(arguments)...});
}

}  // namespace Vantrace
