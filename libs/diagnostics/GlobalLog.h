#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#define VANTRACE_API __attribute__((visibility("default")))

namespace Zelm {

/// A log whose messages belong to named categories, each with a level of its own. Every operation
/// may be called from any thread. To write messages, use the statements of Log.h.
class VANTRACE_API ILogCategorised {
public:
    enum ELogLevel : std::int32_t { Off, Always, Error, Warn, Default, Debug };

    class ICategory {
    public:
        /// Messages up to and including this `ELogLevel` are wanted.
        virtual int GetLevel() const = 0;
        virtual const std::string& GetName() const = 0;

    protected:
        ~ICategory() = default;
    };

    /// One message on its way to the writer. The views end with the call.
    struct VMessage {
        std::string_view m_Text;
        std::string_view m_Category;
        ELogLevel m_Level;
        std::string_view m_File;
        std::uint32_t m_Line;
    };

    /// Where messages end up. Called by one thread at a time.
    class IWriter {
    public:
        virtual ~IWriter() = default;
        virtual void Write(const VMessage& message) = 0;
    };

    /// Never null, the same for the same name, and valid until the process ends.
    virtual const ICategory* GetCategory(const std::string& name) = 0;

    /// Writes one message; testing the category's level is up to the caller.
    virtual void Log(const char* text, const ICategory* category, ELogLevel level, const char* file,
                     std::uint32_t line) = 0;

    /// The global level, `Default` at first.
    virtual int GetLevel() const = 0;

    /// Sets the level of every category, present and future, clamped to `Off`..`Debug`.
    virtual void SetLevel(int level) = 0;

    /// Sets the level of one category and of those below it: "Fenra" covers "Fenra.Tracker".
    virtual void SetCategoryLevel(const std::string& name, int level) = 0;

    /// Redirects the messages and returns the previous writer, which is no longer in use by then.
    /// Null stands for the standard error stream.
    virtual std::shared_ptr<IWriter> SetWriter(std::shared_ptr<IWriter> writer) = 0;

protected:
    ~ILogCategorised() = default;
};

/// The one log of the process. Usable during static construction and destruction too.
VANTRACE_API ILogCategorised& GlobalLog();

}  // namespace Zelm
