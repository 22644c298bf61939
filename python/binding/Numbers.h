#pragma once

namespace Binding {

/// Lets parameters that are integers, real numbers or flags take NumPy's scalars as they take
/// Python's. Needed in each module that has such a parameter; it may be repeated.
void RegisterNumbers();

}  // namespace Binding
