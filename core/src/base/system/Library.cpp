#include "quarnel/base/Library.h"

#include <dlfcn.h>

#include <utility>

namespace quarnel {

Library::~Library() {
    unload();
}

bool Library::load(const std::string& name) {
    if (_handle || name.empty()) return false;  // To dlopen, no name means the program itself.
    _handle = ::dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL);
    return _handle != nullptr;
}

void* Library::getMethod(const std::string& name) {
    return _handle ? ::dlsym(_handle, name.c_str()) : nullptr;
}

bool Library::unload() {
    return _handle && ::dlclose(std::exchange(_handle, nullptr)) == 0;
}

}  // namespace quarnel
