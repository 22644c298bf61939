#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "quarnel/base/Assert.h"

/// Presents failed checks one at a time, and counts them for each place in the code. Reports go to
/// `std::cerr` and wait for nobody; a host with windows overrides `present`.
class QUARNEL_API VAssertHandlerToDialog : public IAssertHandler {
public:
    enum EAction {
        Continue = 0,
        IgnoreForThisRun = 1,  ///< Present no more reports from this place.
        JumpToCode = 2,        ///< Makes a fatal handler throw `VAssertException`.
    };

    /// `description` ends every report, and may be null.
    VAssertHandlerToDialog(const char* description, bool fatal);

    void handle(const char* message, const char* file, std::int32_t line) override;

protected:
    /// By default answers `JumpToCode` for a fatal handler and `Continue` for another.
    virtual EAction present(const std::string& caption, const std::string& text);

private:
    struct VAssertRecord {
        std::uint32_t tripCount = 0;
        bool ignored = false;
    };
    /// The line, and the address of the file's name.
    using Site = std::pair<std::int32_t, std::uintptr_t>;

    const std::string _description;
    const bool _fatal;
    std::mutex _mutex;
    std::map<Site, VAssertRecord> _records;
};

/// The warning handler that is installed at load.
class QUARNEL_API VAssertHandlerToWarnDialog : public VAssertHandlerToDialog {
public:
    VAssertHandlerToWarnDialog();
};

/// The failure handler that is installed at load.
class QUARNEL_API VAssertHandlerToFailDialog : public VAssertHandlerToDialog {
public:
    VAssertHandlerToFailDialog();
};
