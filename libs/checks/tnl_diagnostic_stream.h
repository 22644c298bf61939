#pragma once

#include <ostream>

/// Where the libraries write progress and warnings: nowhere, until a buffer is set. Each thread
/// has a stream of its own, in the "C" locale; do not hand it to another.
std::ostream& tnl_diagnostic_stream();

/// Sends the diagnostics of all threads to a borrowed buffer, such as `std::cerr.rdbuf()`, or with
/// none discards them. Returns the buffer before it. Writes to the buffer are not serialised.
std::streambuf* tnl_set_diagnostic_buffer(std::streambuf* buffer);
