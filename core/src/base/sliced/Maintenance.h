#pragma once

#include "core/src/base/sliced/Layout.h"

// Deleting and moving sliced files that this process has closed.
namespace quarnel::sliced {

bool removeAll(const Layout& layout);
bool removeSlice(const Layout& layout, unsigned int number, unsigned long long& length);

/// Moves a master-layout file, and on success makes `layout` describe the new place. Logs failures.
bool moveAll(Layout& layout, const std::string& masterFilename, const std::string& sliceDirectory);
/// Logs why a move fails, and returns false.
bool failMove(const std::string& message);

}  // namespace quarnel::sliced
