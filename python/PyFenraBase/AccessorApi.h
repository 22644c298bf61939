#pragma once

#include <boost/python/class.hpp>

#include "python/PyFenraBase/PyFenraBase.h"
#include "python/binding/Methods.h"

namespace Fenra {

void DefineAccessors(const Binding::VMethods& methods);

/// Adds the methods that read a project, and `open`, `save` and `export_c3d`, to the Python class
/// of a type that derives from `PyFenraBase`.
template <class Project, class... Options>
auto& register_accessor_api(boost::python::class_<Project, Options...>& pythonClass) {
    // The methods are compiled once, for the base. No Python class stands for that, since it would
    // have to belong to one of the modules.
    boost::python::objects::register_dynamic_id<PyFenraBase>();
    boost::python::objects::register_conversion<Project, PyFenraBase>(/*is_downcast=*/false);
    DefineAccessors(Binding::VMethods(pythonClass));
    return pythonClass;
}

}  // namespace Fenra
