#pragma once

/// Native texts are bytes, usually UTF-8. Those that are not pass through Python's
/// "surrogateescape", so any name that a module returns can be handed back to it.

#include <boost/python/object.hpp>
#include <string>

namespace Binding {

/// A parameter that takes a str, bytes or a path object. One that holds a NUL raises ValueError,
/// since a file name would silently end there.
struct VText {
    std::string m_Bytes;
};

/// Needed in each module that has such a parameter; it may be repeated.
void RegisterText();

boost::python::object DecodeText(const std::string& bytes);

}  // namespace Binding
