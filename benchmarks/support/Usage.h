#pragma once

#include <sstream>
#include <string>

#include "tests/support/Process.h"

namespace quarnel::bench {

/// What one run of a program took.
struct Usage {
    double seconds = 0;
    double processorSeconds = 0;
    double peakMegabytes = 0;
};

/// Runs a program, and drops its output. Throws unless it exits with 0.
inline Usage measure(const test::Arguments& command) {
    Usage usage;
    std::istringstream(test::runPython("benchmarks/support/usage.py", command)) >> usage.seconds >>
        usage.processorSeconds >> usage.peakMegabytes;
    return usage;
}

}  // namespace quarnel::bench
