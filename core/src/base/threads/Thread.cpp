#include "quarnel/base/Thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <thread>
#include <utility>

#include "quarnel/base/Semaphore.h"

namespace quarnel {

namespace {

constexpr unsigned int kSystemNormalPriority = 4;
constexpr int kNiceValues[] = {19, 10, 5, 0, -5, -10, -20};  // Priorities 1 to 7.
constexpr std::size_t kMinimumStackSize = 1024 * 1024;

struct StartRecord {
    Thread& thread;
    unsigned int priority;
    Semaphore started{0, 1};
    std::atomic<bool> runs = false;
};

/// Raising a priority takes privileges, so this settles for the nearest step that is allowed.
void applyPriority(unsigned int priority) {
    const auto self = static_cast<id_t>(gettid());
    for (; priority > 0; --priority) {
        if (setpriority(PRIO_PROCESS, self, kNiceValues[priority - 1]) == 0) return;
    }
}

/// Returns the thread's handle, or 0.
pthread_t create(void* (*entry)(void*), void* argument, std::size_t stackSize) {
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0) return 0;
    if (stackSize > 0) {
        pthread_attr_setstacksize(&attributes, std::max(stackSize, kMinimumStackSize));
    }
    pthread_t handle = 0;
    const bool created = pthread_create(&handle, &attributes, entry, argument) == 0;
    pthread_attr_destroy(&attributes);
    return created ? handle : 0;
}

}  // namespace

unsigned long Thread::getCurrentThreadID() {
    return static_cast<unsigned long>(gettid());
}

void Thread::sleep(unsigned int milliseconds) {
    if (milliseconds == 0) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

Thread::~Thread() {
    if (_active) {
        pthread_detach(_handle);
    } else {
        join();
    }
}

/// After `run`, a thread still frees what libraries keep for it. Were the process to end meanwhile,
/// they would be gone, and it could crash.
void Thread::join() {
    if (_handle != 0) pthread_join(std::exchange(_handle, 0), nullptr);
}

bool Thread::start(unsigned int priority, unsigned int stackSize) {
    if (_active || priority > getMaximumPriority()) return false;
    join();
    StartRecord record{*this, priority};
    _handle = create(entry, &record, stackSize);
    if (_handle == 0 || !record.started.lock()) return false;
    // The program may end at once, and with it the derived object. A thread that has yet to call
    // `run` would then find no body for it. Yielding could take much longer on a busy machine.
    while (!record.runs) std::this_thread::sleep_for(std::chrono::microseconds(10));
    return true;
}

void* Thread::entry(void* startRecord) {
    auto& record = *static_cast<StartRecord*>(startRecord);
    Thread& thread = record.thread;
    applyPriority(record.priority);
    thread._priority = record.priority == 0 ? kSystemNormalPriority : record.priority;
    thread._id = getCurrentThreadID();
    thread._active = true;
    record.started.unlock();
    record.runs = true;  // The record ends with this,
    thread.run();
    thread._active = false;  // and the object may end with this.
    return nullptr;
}

void Thread::waitUntilInactive() const {
    using namespace std::chrono_literals;
    for (auto pause = 20us; _active; pause = std::min(2 * pause, 1000us)) {
        std::this_thread::sleep_for(pause);
    }
}

bool Thread::getThreadID(unsigned long& id) const {
    if (!_active) return false;
    id = _id;
    return true;
}

bool Thread::getPriority(unsigned int& priority) const {
    if (!_active) return false;
    priority = _priority;
    return true;
}

void setThreadName(const char* name, unsigned long threadId) {
    if (name) std::ofstream("/proc/self/task/" + std::to_string(threadId) + "/comm") << name;
}

void setCurrentThreadName(const char* name) {
    setThreadName(name, Thread::getCurrentThreadID());
}

}  // namespace quarnel
