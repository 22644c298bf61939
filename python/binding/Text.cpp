/*
 * Converts Python texts and paths to native bytes and back. Boost.Python calls AcceptText to see
 * whether an overload fits and ConstructText only for the chosen one, so `__fspath__` is looked up
 * in the first step but runs in the second.
 */
#include "python/binding/Text.h"

#include <boost/python/converter/registry.hpp>
#include <boost/python/converter/rvalue_from_python_data.hpp>
#include <stdexcept>

namespace Binding {
namespace {

namespace bp = boost::python;

// An illegible byte such as 0xFF becomes the lone surrogate U+DCFF, and encoding turns that back
// into 0xFF.
constexpr char kErrorHandler[] = "surrogateescape";

void* AcceptText(PyObject* source) {
    const bool isText = PyUnicode_Check(source) || PyBytes_Check(source) ||
                        PyObject_HasAttrString(source, "__fspath__");
    return isText ? source : nullptr;
}

std::string EncodeText(PyObject* source) {
    // Leaves str and bytes as they are; a path object may answer with either.
    bp::handle<> text(PyOS_FSPath(source));
    if (PyUnicode_Check(text.get())) {
        text = bp::handle<>(PyUnicode_AsEncodedString(text.get(), "utf-8", kErrorHandler));
    }
    // The explicit length keeps what follows a NUL, so that the search below can find it.
    std::string bytes(PyBytes_AsString(text.get()), PyBytes_Size(text.get()));
    if (bytes.find('\0') != std::string::npos) throw std::invalid_argument("embedded null byte");
    return bytes;
}

void ConstructText(PyObject* source, bp::converter::rvalue_from_python_stage1_data* data) {
    auto* storage = reinterpret_cast<bp::converter::rvalue_from_python_storage<VText>*>(data);
    data->convertible = new (storage->storage.bytes) VText{EncodeText(source)};
}

}  // namespace

void RegisterText() {
    bp::converter::registry::push_back(AcceptText, ConstructText, bp::type_id<VText>(),
                                       []() -> const PyTypeObject* { return &PyUnicode_Type; });
}

bp::object DecodeText(const std::string& bytes) {
    return bp::object(
        bp::handle<>(PyUnicode_DecodeUTF8(bytes.data(), std::ssize(bytes), kErrorHandler)));
}

}  // namespace Binding
