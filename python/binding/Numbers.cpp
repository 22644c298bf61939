/*
 * Extends Boost.Python's converters for int, std::uint64_t, bool and double to objects that merely
 * behave like numbers. An accept function inspects the type without converting; Construct then
 * makes a plain Python int or float of the object and extracts the native value from that. The
 * entries join the end of the registry's chain, so Boost.Python's own converters are tried first.
 */
#include "python/binding/Numbers.h"

#include <boost/python/extract.hpp>
#include <boost/python/object.hpp>
#include <cstdint>
#include <string_view>

namespace Binding {
namespace {

namespace bp = boost::python;

/// NumPy's flag is neither a `bool` nor an index, and NumPy need not be installed.
bool IsNumPyFlag(PyObject* source) {
    const std::string_view type = Py_TYPE(source)->tp_name;
    return type == "numpy.bool_" || type == "numpy.bool";
}

/// Arrays have the methods of numbers too, but raise an error unless they hold just one.
bool IsScalar(PyObject* source) {
    // A NumPy array counts as a sequence even with one element, so it is refused.
    return !PySequence_Check(source);
}

void* AcceptInteger(PyObject* source) {
    const bool isInteger = PyIndex_Check(source) || IsNumPyFlag(source);
    return isInteger && IsScalar(source) ? source : nullptr;
}

void* AcceptReal(PyObject* source) {
    const PyNumberMethods* methods = Py_TYPE(source)->tp_as_number;
    // Text has neither slot, so "1.5" is refused here, although PyNumber_Float would parse it.
    const bool isReal = methods && (methods->nb_float || methods->nb_index);
    return isReal && IsScalar(source) ? source : nullptr;
}

bp::object ToPythonInteger(PyObject* source) {
    // PyNumber_Index raises an error for NumPy's flags, so these go through PyNumber_Long.
    const bool isFlag = IsNumPyFlag(source);
    return bp::object(bp::handle<>(isFlag ? PyNumber_Long(source) : PyNumber_Index(source)));
}

bp::object ToPythonFloat(PyObject* source) {
    return bp::object(bp::handle<>(PyNumber_Float(source)));
}

template <class Number, bp::object (*ToPythonNumber)(PyObject*)>
void Construct(PyObject* source, bp::converter::rvalue_from_python_stage1_data* data) {
    const bp::object plain = ToPythonNumber(source);
    auto* storage = reinterpret_cast<bp::converter::rvalue_from_python_storage<Number>*>(data);
    // Boost.Python destroys the value only if `convertible` points at the storage. It is set last,
    // so a number too large for its type throws and leaves nothing to destroy.
    data->convertible = new (storage->storage.bytes) Number(bp::extract<Number>(plain)());
}

template <class Integer>
void RegisterInteger() {
    bp::converter::registry::push_back(AcceptInteger, Construct<Integer, ToPythonInteger>,
                                       bp::type_id<Integer>(),
                                       []() -> const PyTypeObject* { return &PyLong_Type; });
}

}  // namespace

void RegisterNumbers() {
    RegisterInteger<int>();
    RegisterInteger<std::uint64_t>();
    RegisterInteger<bool>();
    bp::converter::registry::push_back(AcceptReal, Construct<double, ToPythonFloat>,
                                       bp::type_id<double>(),
                                       []() -> const PyTypeObject* { return &PyFloat_Type; });
}

}  // namespace Binding
