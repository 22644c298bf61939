#pragma once

#include <new>

namespace Tarrow {

/// Null when memory runs out, also inside the constructor.
template <class T, class... Arguments>
T* newOrNull(const Arguments&... arguments) {
    try {
        return new T(arguments...);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

}  // namespace Tarrow
