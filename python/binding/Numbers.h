#pragma once

namespace Binding {

/// Lets an integer parameter take whatever Python takes as an index, such as NumPy's integers.
/// Needed in each module that has such a parameter; it may be repeated.
void RegisterIndices();

}  // namespace Binding
