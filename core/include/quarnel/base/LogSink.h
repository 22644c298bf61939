#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "quarnel/Export.h"

namespace Zelm {

class ILogRecord;

/// A message passes when its level is at most that of its category.
struct LogCategory {
    std::wstring name;
    std::uint32_t level = 0;
};

class QUARNEL_API ILogCategories {
public:
    virtual ~ILogCategories() = default;

    /// Never null, and valid while the sink lives.
    virtual LogCategory* getCategory(const wchar_t* name) = 0;
};

/// What a host implements to receive the records of a `LoggingClass`.
class QUARNEL_API ILogSink {
public:
    virtual ~ILogSink() = default;

    /// `record` is gone when the call returns.
    virtual void log(const ILogRecord& record) = 0;
    virtual std::shared_ptr<ILogCategories> getCategories() = 0;
};

}  // namespace Zelm
