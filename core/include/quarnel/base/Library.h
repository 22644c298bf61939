#pragma once

#include <string>

#include "quarnel/Export.h"

namespace quarnel {

/// A shared library that is loaded at run time, and unloaded with this object.
class QUARNEL_API Library {
public:
    Library() = default;
    ~Library();
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    /// Finds `name` by the rules of `dlopen`. False while another library is loaded.
    bool load(const std::string& name);
    /// The address of an exported symbol, valid until `unload`; null when there is none.
    void* getMethod(const std::string& name);
    bool unload();

private:
    void* _handle = nullptr;
};

}  // namespace quarnel
