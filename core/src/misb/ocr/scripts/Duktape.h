#pragma once

// Duktape, as Duktape.cpp builds it from its packaged source. The packaged library can neither stop
// a script nor unwind the C++ functions that a script calls.

#include <cstddef>
#include <stdexcept>

#include <duk_config.h>

#undef DUK_EXTERNAL
#undef DUK_EXTERNAL_DECL
#define DUK_EXTERNAL __attribute__((visibility("hidden")))
#define DUK_EXTERNAL_DECL extern __attribute__((visibility("hidden")))

#define DUK_USE_CPP_EXCEPTIONS
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(heapData) quarnel::misb::isScriptOutOfTime()
#define DUK_USE_NATIVE_STACK_CHECK() quarnel::misb::isScriptOutOfStack(thr)

// What searches and sorts do again and again.
#undef DUK_MEMCMP
#define DUK_MEMCMP quarnel::misb::compareInTime

// The collection of a long chain of objects searches the heap again after each so many of them.
#undef DUK_USE_MARK_AND_SWEEP_RECLIMIT
#define DUK_USE_MARK_AND_SWEEP_RECLIMIT 1024

#include <duktape.h>

namespace quarnel::misb {

// Asked by the engine now and then while a script runs.
bool isScriptOutOfTime();
// These also throw when the time is up.
bool isScriptOutOfStack(duk_context* heap);
/// Like `std::memcmp`.
int compareInTime(const void* first, const void* second, std::size_t length);

}  // namespace quarnel::misb
