#pragma once

#include <cstdint>
#include <functional>

namespace Zelm {

/// A job queue with threads of its own.
class IPostalService {
public:
    IPostalService() = default;
    IPostalService(const IPostalService&) = delete;
    IPostalService& operator=(const IPostalService&) = delete;
    virtual ~IPostalService() = default;

    /// Queues a copy of `job`, from any thread. Never runs it before returning, since callers may
    /// hold locks. `reserved` has no meaning; a decorator passes it on.
    virtual void Post(const std::function<void()>& job, std::int64_t reserved = 0) = 0;
};

}  // namespace Zelm
