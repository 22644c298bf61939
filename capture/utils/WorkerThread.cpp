#include "capture/utils/WorkerThread.h"

#include <pthread.h>

#include <exception>

#include "libs/diagnostics/Log.h"

namespace UtilsThreading {
namespace {

constexpr std::size_t kKernelNameLength = 15;
thread_local std::string threadName;

}  // namespace

void SetCurrentThreadName(const std::string& name) {
    threadName = name;
    pthread_setname_np(pthread_self(), name.substr(0, kKernelNameLength).c_str());
}

const std::string& GetCurrentThreadName() {
    return threadName;
}

bool RunAndLogFailure(const std::function<void()>& job) {
    try {
        job();
        return true;
    } catch (const std::exception& error) {
        VANTRACE_ERROR("Internal", "A job on thread '%s' failed: %s", threadName, error.what());
    } catch (...) {
        VANTRACE_ERROR("Internal", "A job on thread '%s' failed.", threadName);
    }
    return false;
}

}  // namespace UtilsThreading
