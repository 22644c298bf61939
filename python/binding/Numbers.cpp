#include "python/binding/Indices.h"

#include <boost/python/extract.hpp>
#include <boost/python/object.hpp>
#include <cstdint>

namespace Binding {
namespace {

namespace bp = boost::python;

/// An array has `__index__` too, but raises an error unless it is a scalar.
void* AcceptIndex(PyObject* source) {
    return PyIndex_Check(source) && !PySequence_Check(source) ? source : nullptr;
}

template <class Integer>
void ConstructIndex(PyObject* source, bp::converter::rvalue_from_python_stage1_data* data) {
    const bp::object plain(bp::handle<>(PyNumber_Index(source)));
    auto* storage = reinterpret_cast<bp::converter::rvalue_from_python_storage<Integer>*>(data);
    data->convertible = new (storage->storage.bytes) Integer(bp::extract<Integer>(plain)());
}

template <class Integer>
void Register() {
    bp::converter::registry::push_back(AcceptIndex, ConstructIndex<Integer>, bp::type_id<Integer>(),
                                       []() -> const PyTypeObject* { return &PyLong_Type; });
}

}  // namespace

void RegisterIndices() {
    Register<int>();
    Register<std::uint64_t>();
}

}  // namespace Binding
