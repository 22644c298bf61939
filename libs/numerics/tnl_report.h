#pragma once

#include <ostream>

/// Where the numeric routines describe a computation that failed: the standard error stream, or,
/// while reporting is off, nowhere.
std::ostream& tnl_report();

/// On at first. It holds for all threads.
void tnl_set_reporting(bool enabled);
