#pragma once

#include <boost/python/detail/wrap_python.hpp>
#include <mutex>

namespace Binding {

enum class ECall {
    Short,  ///< keeps the interpreter lock, unless it has to wait for its object
    Long,   ///< lets other Python threads run meanwhile
};

/// Gives one call the sole use of a native object. Nothing of Python's may be touched while it
/// lives. No thread waits for an object with the interpreter lock held, so the two cannot deadlock.
class VCallGuard {
public:
    VCallGuard(std::mutex& object, ECall kind);
    VCallGuard(const VCallGuard&) = delete;
    ~VCallGuard();

private:
    std::mutex& m_Object;
    PyThreadState* m_SuspendedThread = nullptr;
};

}  // namespace Binding
