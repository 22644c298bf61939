#include "python/binding/CallGuard.h"

#include <unistd.h>

namespace Binding {

VCallGuard::VCallGuard(std::mutex& object, ECall kind) : m_Object(object) {
    if (kind == ECall::Short && m_Object.try_lock()) return;
    m_SuspendedThread = PyEval_SaveThread();
    m_Object.lock();
}

VCallGuard::~VCallGuard() {
    m_Object.unlock();
    if (!m_SuspendedThread) return;
    try {
        PyEval_RestoreThread(m_SuspendedThread);
    } catch (...) {
        // An interpreter that is shutting down ends a daemon thread here by unwinding its stack,
        // which would abort the process. The thread waits for the exit instead.
        while (true) pause();
    }
}

}  // namespace Binding
