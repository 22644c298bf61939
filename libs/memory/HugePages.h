#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <memory>

namespace quarnel {

/// For a new block that is about to be filled. When it is very large, faulting it in by small pages
/// takes longer than filling it does. Smaller blocks may share their mapping, and are left alone.
inline void preferHugePages(void* block, std::size_t length) {
    constexpr std::size_t kHugePage = 2 << 20;
    if (length >= 4 * kHugePage && std::align(kHugePage, kHugePage, block, length)) {
        ::madvise(block, length / kHugePage * kHugePage, MADV_HUGEPAGE);
    }
}

}  // namespace quarnel
