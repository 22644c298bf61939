/*
 * Queues blocks of media from one thread and handles them in another, one step at a time.
 * bufferMedia waits for room and adds a block; run calls step, which releases the mutex while it
 * hands data to the derived class. _mutex guards the queue and _state, _inStep marks a running
 * step, and betweenSteps lets other threads change things only while no step runs.
 */
#include "quarnel/strell/tools/MediaHandlerBufferThread.h"

#include "quarnel/base/Logger.h"

namespace quarnel::strell::tools {

MediaHandlerBufferThread::~MediaHandlerBufferThread() {
    exitThread();
}

void MediaHandlerBufferThread::setMaximumBufferLength(unsigned int bytes) {
    const Lock lock(_mutex);
    _maximumLength = bytes;
    _changed.notify_all();
}

bool MediaHandlerBufferThread::bufferMedia(const unsigned char* data, unsigned int length,
                                           bool endOfMedia) {
    Lock lock(_mutex);
    if (length != 0) {
        const auto hasRoom = [&] {
            // An empty queue takes a block of any length, as one above the maximum would otherwise
            // wait forever. With a maximum of 100 and 60 queued, a block of 50 waits, since 110 is
            // too much.
            return _blocks.empty() || std::size_t{length} + _length <= _maximumLength;
        };
        _changed.wait(lock, [&] { return hasRoom() || !_state.handling; });
        // The wait also ends when handling stops, and then the block is not taken.
        if (!hasRoom()) return false;
        try {
            _blocks.emplace_back(data, data + length);
        } catch (const std::bad_alloc&) {
            Logger::log("MediaHandlerBufferThread", "bufferMedia", "Memory allocation error.");
            return false;
        }
        _length += length;
        _state.idle = false;
    }
    if (endOfMedia && isActive()) {
        // Handling stays on until the end is delivered, even if stopMediaHandling is called before
        // that.
        _state.handling = _state.endPending = true;
        _state.idle = false;
    }
    _changed.notify_all();
    return true;
}

void MediaHandlerBufferThread::startMediaHandling() {
    betweenSteps([&] {
        _state.handling = isActive();
        _state.idle = _state.endPending = false;
    });
}

void MediaHandlerBufferThread::stopMediaHandling() {
    betweenSteps([&] { _state.handling = _state.endPending; });
}

void MediaHandlerBufferThread::setDirection(MediaSource::DirectionEnum direction) {
    betweenSteps([&] {
        if (direction == _state.direction) return;
        _state.direction = direction;
        _state.decoding = _state.endPending = false;
        clearBuffer();
    });
}

void MediaHandlerBufferThread::exitThread() {
    if (!isActive()) return;
    betweenSteps([&] { _state.exiting = true; });
    // The thread cannot wait for its own end. It leaves run after the current step.
    if (isCurrentThread()) return;
    waitUntilInactive();

    const Lock lock(_mutex);
    // The thread may have left run before exiting was set above. The flag would then remain and
    // end the next thread at once.
    _state = {};
}

void MediaHandlerBufferThread::betweenSteps(const std::function<void()>& action) {
    Lock lock(_mutex);
    // The count keeps run from beginning another step, so a steady flow of blocks cannot shut the
    // caller out.
    ++_waitingCallers;
    // A call from within a step, such as from a hook, passes at once, as it would otherwise wait
    // for itself. The action runs with the mutex held.
    _changed.wait(lock, [&] { return !_inStep || isCurrentThread(); });
    --_waitingCallers;
    action();
    _changed.notify_all();
}

bool MediaHandlerBufferThread::isCurrentThread() const {
    unsigned long id = 0;
    return getThreadID(id) && id == getCurrentThreadID();
}

void MediaHandlerBufferThread::clearBuffer() {
    _blocks.clear();
    _length = 0;
}

void MediaHandlerBufferThread::run() {
    Lock lock(_mutex);
    for (;;) {
        _changed.wait(lock, [&] {
            return _state.exiting || (_state.handling && !_state.idle && _waitingCallers == 0);
        });
        if (_state.exiting) break;
        step(lock);
    }
    _state = {};
    clearBuffer();
    _changed.notify_all();
}

void MediaHandlerBufferThread::step(Lock& lock) {
    const auto unlocked = [&](auto call) {
        _inStep = true;
        lock.unlock();
        call();
        lock.lock();
        _inStep = false;
        if (_waitingCallers != 0) _changed.notify_all();
    };

    bool decoding = false;
    // A block is decoded to its end before the next is taken, and the end of the media is told
    // only when the queue is empty.
    if (_state.decoding) {
        unlocked([&] { decoding = !decodeBufferedMedia(); });
    } else if (!_blocks.empty()) {
        const std::vector<unsigned char> block = std::move(_blocks.front());
        const auto length = static_cast<unsigned int>(block.size());
        _blocks.pop_front();
        _length -= length;
        _changed.notify_all();
        unlocked([&] { decoding = receiveBufferedMedia(block.data(), length); });
    } else if (_state.endPending) {
        // Cleared before the mutex is released, so that a request made during the call is not
        // wiped out afterwards.
        _state.handling = _state.endPending = false;
        unlocked([&] { endOfBufferedMedia(); });
    } else {
        // Set before the call, so that a block arriving meanwhile clears it and is not overlooked.
        _state.idle = true;
        unlocked([&] { receiveBufferedMedia(nullptr, 0); });
    }
    _state.decoding = decoding;
}

}  // namespace quarnel::strell::tools
