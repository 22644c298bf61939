/*
 * Replaces the program's allocation functions with ones over malloc that compare each size with a
 * limit of the calling thread, which a ScarceMemory object sets when constructed and lifts when
 * destroyed.
 */
#include "tests/core/src/vision/georegistration/optimizer/ScarceMemory.h"

#include <cstdint>
#include <cstdlib>
#include <new>

namespace {

thread_local std::size_t leastRefused = SIZE_MAX;

}  // namespace

quarnel::vision::ScarceMemory::ScarceMemory(std::size_t bytes) {
    leastRefused = bytes;
}

quarnel::vision::ScarceMemory::~ScarceMemory() {
    leastRefused = SIZE_MAX;
}

// The replacements hold for the whole test program, the shared libraries included.

void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
    // malloc may return null for zero bytes, which would read as a refusal, so an empty request
    // takes one.
    return bytes < leastRefused ? std::malloc(bytes ? bytes : 1) : nullptr;
}

void* operator new(std::size_t bytes) {
    if (void* block = operator new(bytes, std::nothrow)) return block;
    throw std::bad_alloc();
}

void operator delete(void* block) noexcept {
    std::free(block);
}

void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}

void operator delete(void* block, const std::nothrow_t&) noexcept {
    std::free(block);
}
