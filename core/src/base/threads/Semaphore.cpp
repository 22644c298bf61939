/*
 * Counts in one 64-bit atomic, with the count in the low half and the number of waiting threads in
 * the high half. Taking and releasing change it by compare-and-swap, and the kernel's futex is
 * called just when a thread has to sleep or one may be asleep.
 */
#include "quarnel/base/Semaphore.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>

namespace quarnel {
namespace {

using State = std::atomic<std::uint64_t>;

constexpr std::uint64_t kOneWaiter = std::uint64_t{1} << 32;

std::uint32_t countOf(std::uint64_t state) {
    return static_cast<std::uint32_t>(state);
}

/// The half of the state on which the kernel lets threads sleep.
std::uint32_t* countWord(State& state) {
    return reinterpret_cast<std::uint32_t*>(&state) + (std::endian::native == std::endian::big);
}

bool tryTake(State& state) {
    std::uint64_t seen = state.load(std::memory_order_relaxed);
    while (countOf(seen) > 0) {
        if (state.compare_exchange_weak(seen, seen - 1, std::memory_order_acquire)) return true;
    }
    return false;
}

/// A null `deadline` never passes.
bool waitAndTake(State& state, const timespec* deadline) {
    // Announced before the next try, so that unlock either sees the waiter or has already raised
    // the count for that try.
    state += kOneWaiter;
    bool taken = tryTake(state);
    for (bool timedOut = false; !taken && !timedOut; taken = tryTake(state)) {
        // The kernel lets the thread sleep only if the count is still 0, so a release just before
        // is not missed. The deadline is absolute: waking without a count does not extend it.
        timedOut = syscall(SYS_futex, countWord(state), FUTEX_WAIT_BITSET_PRIVATE, 0, deadline,
                           nullptr, FUTEX_BITSET_MATCH_ANY) != 0 &&
                   errno == ETIMEDOUT;
    }
    state -= kOneWaiter;
    return taken;
}

timespec deadlineIn(unsigned int milliseconds) {
    constexpr long kSecond = 1'000'000'000;
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    // The sum may pass a second: 900 ms plus 250 ms carries 1 s and leaves 150 ms.
    const long nanoseconds = now.tv_nsec + milliseconds * 1'000'000L;
    return {now.tv_sec + nanoseconds / kSecond, nanoseconds % kSecond};
}

}  // namespace

Semaphore::Semaphore(unsigned int initialCount, unsigned int maximumCount)
    : _state(std::min(initialCount, maximumCount)), _maximumCount(maximumCount) {}

bool Semaphore::lock() {
    // With a maximum of 0, no unlock could ever end the wait.
    return tryTake(_state) || (_maximumCount > 0 && waitAndTake(_state, nullptr));
}

bool Semaphore::lock(unsigned int milliseconds) {
    if (tryTake(_state)) return true;
    if (milliseconds == 0) return false;
    const timespec deadline = deadlineIn(milliseconds);
    return waitAndTake(_state, &deadline);
}

bool Semaphore::tryLock() {
    return tryTake(_state);
}

bool Semaphore::unlock() {
    // Fetched early, as the semaphore may be gone once another thread has taken the count.
    std::uint32_t* const word = countWord(_state);
    std::uint64_t seen = _state.load(std::memory_order_relaxed);
    do {
        if (countOf(seen) >= _maximumCount) return false;
    } while (!_state.compare_exchange_weak(seen, seen + 1, std::memory_order_release));
    if (seen >= kOneWaiter) syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1);
    return true;
}

}  // namespace quarnel
