#include "libs/checks/tnl_diagnostic_stream.h"

#include <atomic>
#include <locale>

namespace {

constinit std::atomic<std::streambuf*> destination = nullptr;

// Even a write that goes nowhere changes a stream's state, so threads cannot share one.
struct thread_stream : std::ostream {
    thread_stream() : std::ostream(nullptr) { imbue(std::locale::classic()); }
};

}  // namespace

std::ostream& tnl_diagnostic_stream() {
    thread_local thread_stream stream;
    stream.rdbuf(destination);
    return stream;
}

std::streambuf* tnl_set_diagnostic_buffer(std::streambuf* buffer) {
    return destination.exchange(buffer);
}
