/*
 * Returns standard error or a bufferless per-thread stream, which drops what is written, depending
 * on one atomic flag.
 */
#include "libs/numerics/tnl_report.h"

#include <atomic>
#include <iostream>

namespace {

std::atomic<bool> is_reporting = true;

}  // namespace

std::ostream& tnl_report() {
    thread_local std::ostream nowhere(nullptr);
    return is_reporting ? std::cerr : nowhere;
}

void tnl_set_reporting(bool enabled) {
    is_reporting = enabled;
}
