#pragma once

#include <random>

/// The calling thread's engine. Every thread starts from the same seed; callers may reseed.
inline std::mt19937& GetThreadRandomEngine() {
    thread_local std::mt19937 engine;
    return engine;
}
