#include "libs/diagnostics/Log.h"

#include <atomic>
#include <boost/format.hpp>
#include <locale>
#include <sstream>

using Zelm::ILogCategorised;

void LogToGlobal(const char* text, const ILogCategorised::ICategory* category,
                 ILogCategorised::ELogLevel level, const char* file, std::uint32_t line) {
    Zelm::GlobalLog().Log(text, category, level, file, line);
}

namespace LoggingDetail {
namespace {

struct VPrintable {
    const VArgument& m_Argument;

    friend std::ostream& operator<<(std::ostream& out, const VPrintable& printable) {
        printable.m_Argument.Print(out);
        return out;
    }
};

/// Gathers text, and logs it as one message at each flush. Once flushed it owns no memory.
class VMessageStream : private std::stringbuf {
public:
    VMessageStream() { m_Stream.imbue(std::locale::classic()); }

    void Flush() { m_Stream.flush(); }

    std::ostream& Begin(const VStatement& statement) {
        sync();
        m_Statement = statement;
        m_Stream.clear();
        m_Stream.flags(std::ios::dec | std::ios::skipws);
        m_Stream.precision(6);
        m_Stream.width(0);
        m_Stream.fill(' ');
        return m_Stream;
    }

private:
    int sync() override {
        const std::string text = std::move(*this).str();
        if (!text.empty()) m_Statement.Log(text);
        return 0;
    }

    VStatement m_Statement{};
    std::ostream m_Stream{this};
};

/// Flushed when the thread ends but never destroyed, since later destructors may still log.
VMessageStream& StreamOfThisThread() {
    alignas(VMessageStream) thread_local std::byte storage[sizeof(VMessageStream)];
    thread_local VMessageStream* const stream = new (storage) VMessageStream;
    thread_local const struct VFlusher {
        ~VFlusher() { stream->Flush(); }
    } flusher;
    return *stream;
}

}  // namespace

std::ostream& GlobalLogStream(const ILogCategorised::ICategory* category,
                              ILogCategorised::ELogLevel level, const char* file,
                              std::uint32_t line) {
    return StreamOfThisThread().Begin({category, level, file, line});
}

/// The facet caches what it narrows without a lock, so it is filled before threads share it.
static const std::locale& FormatLocale() {
    static const std::locale locale = [] {
        const auto& facet = std::use_facet<std::ctype<char>>(std::locale::classic());
        for (int code = 1; code < 256; ++code) facet.narrow(static_cast<char>(code), 0);
        return std::locale::classic();
    }();
    return locale;
}

std::string Format(const char* format, std::initializer_list<VArgument> arguments) {
    // Errors are switched off before parsing, or a malformed directive would raise one.
    boost::format formatter("", FormatLocale());
    formatter.exceptions(boost::io::no_error_bits);
    formatter.parse(format);
    for (const VArgument& argument : arguments) formatter % VPrintable{argument};
    return formatter.str();
}

void VStatement::LogFormatted(const char* format,
                              std::initializer_list<VArgument> arguments) const {
    try {
        Log(Format(format, arguments));
    } catch (...) {
        const std::string text = Vantrace::Format("Cannot Format Log Message \"%s\"", format);
        LogToGlobal(text.c_str(), m_Category, ILogCategorised::Error, m_File, m_Line);
    }
}

}  // namespace LoggingDetail

namespace Vantrace {
namespace {
std::atomic<AssertFailHandler> assertFailHandler = nullptr;
}

AssertFailHandler SetAssertFailHandler(AssertFailHandler handler) {
    return assertFailHandler.exchange(handler);
}

void CallAssertFailHandler(const char* expression, const char* file, std::uint32_t line) {
    if (const AssertFailHandler handler = assertFailHandler) return handler(expression, file, line);
    VANTRACE_ERROR("Assert", "Assertion failed: %s (%s:%u)", expression, file, line);
}

}  // namespace Vantrace
