#pragma once

#include <functional>
#include <string>

namespace UtilsThreading {

/// Names the calling thread. The kernel, and so a debugger, sees only the first 15 bytes.
void SetCurrentThreadName(const std::string& name);

/// The whole name given to `SetCurrentThreadName`; empty when there was none.
const std::string& GetCurrentThreadName();

/// Runs a worker's job. An exception that leaves it is logged in "Internal" and gives false.
bool RunAndLogFailure(const std::function<void()>& job);

}  // namespace UtilsThreading
