#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>

#include "quarnel/base/Thread.h"

namespace quarnel::strell {

/// Carries messages from any thread to the one that owns the queue, oldest first.
template <class T>
class ThreadMessageQueue {
public:
    static constexpr std::size_t MAXIMUM_LENGTH = 1'000'000;

    struct Element {
        std::shared_ptr<T> message;  ///< Null when nothing was taken.
        unsigned long senderThreadID = 0;
    };

    explicit ThreadMessageQueue(std::size_t capacity = MAXIMUM_LENGTH) : _capacity(capacity) {}

    /// Never waits. False for null, and when the queue is full or closed.
    bool push(const std::shared_ptr<T>& message) {
        const std::lock_guard lock(_mutex);
        if (!message || _closed || _elements.size() >= _capacity) return false;
        _elements.push_back({message, Thread::getCurrentThreadID()});
        _changed.notify_one();
        return true;
    }
    /// The message is borrowed until its taker is done with it.
    bool push(T* message) { return push(std::shared_ptr<T>(std::shared_ptr<T>(), message)); }

    /// Waits for a message; gives none once the queue is closed and empty.
    Element pop() {
        std::unique_lock lock(_mutex);
        _changed.wait(lock, [this] { return isReady(); });
        return take();
    }

    /// False when no message comes within `patience`.
    bool tryPop(Element& element, std::chrono::microseconds patience = {}) {
        std::unique_lock lock(_mutex);
        if (patience.count() > 0) _changed.wait_for(lock, patience, [this] { return isReady(); });
        element = take();
        return element.message != nullptr;
    }

    /// Refuses all further messages, and wakes the taker. Those in the queue can still be taken.
    void close() {
        const std::lock_guard lock(_mutex);
        _closed = true;
        _changed.notify_all();
    }

private:
    bool isReady() const { return _closed || !_elements.empty(); }

    Element take() {
        if (_elements.empty()) return {};
        Element first = std::move(_elements.front());
        _elements.pop_front();
        return first;
    }

    const std::size_t _capacity;
    std::mutex _mutex;
    std::condition_variable _changed;
    std::deque<Element> _elements;
    bool _closed = false;
};

}  // namespace quarnel::strell
