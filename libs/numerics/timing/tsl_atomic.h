#pragma once

#include <atomic>
#include <cstdint>

// Sequentially consistent operations on a caller's plain word.

/// True when `word` held `expected` and now holds `value`. Note the order of the two.
inline bool tsl_atomic_compare_exchange(std::int32_t& word, std::int32_t value,
                                        std::int32_t expected) {
    return std::atomic_ref(word).compare_exchange_strong(expected, value);
}

inline bool tsl_atomic_compare_exchange_pointer(void*& word, void* value, void* expected) {
    return std::atomic_ref(word).compare_exchange_strong(expected, value);
}

/// Returns the previous value.
inline std::int32_t tsl_atomic_exchange(std::int32_t& word, std::int32_t value) {
    return std::atomic_ref(word).exchange(value);
}

inline void* tsl_atomic_exchange_pointer(void*& word, void* value) {
    return std::atomic_ref(word).exchange(value);
}

/// Returns the new value.
inline std::int32_t tsl_atomic_increment(std::int32_t& word) {
    return ++std::atomic_ref(word);
}

inline std::int32_t tsl_atomic_decrement(std::int32_t& word) {
    return --std::atomic_ref(word);
}
