#pragma once

/// The classes behind the modules are plain C++, and know nothing of Python. This header makes
/// Python methods of their operations. Such a class offers `std::mutex& GetMutex()`.

#include <boost/python/args.hpp>
#include <boost/python/docstring_options.hpp>
#include <boost/python/make_function.hpp>
#include <boost/python/object/add_to_namespace.hpp>

#include "python/binding/CallGuard.h"
#include "python/binding/Conversions.h"
#include "python/binding/Numbers.h"

namespace Binding {

/// While it lives, what is defined shows its docstring and Python signature, but no native one.
struct VPythonOnlyDocstrings : bp::docstring_options {
    VPythonOnlyDocstrings() : bp::docstring_options(true, true, false) {}
};

/// `Call` converts the arguments, runs the operation under a `VCallGuard` and converts its result.
template <auto Operation, ECall Kind, class Signature = decltype(Operation)>
struct VMethod;

template <auto Operation, ECall Kind, class Result, class Class, class... Parameters>
struct VMethod<Operation, Kind, Result (Class::*)(Parameters...)> {
    static auto Call(Class& self,
                     typename VParameter<std::decay_t<Parameters>>::TPython... arguments) {
        Result result = Run(self, VParameter<std::decay_t<Parameters>>::Convert(arguments)...);
        if constexpr (std::is_arithmetic_v<Result>) {
            return result;  // so that the help text names its type
        } else {
            return ToPython(result);
        }
    }

    static Result Run(Class& self, Parameters... arguments) {
        const VCallGuard guard(self.GetMutex(), Kind);
        return (self.*Operation)(arguments...);
    }
};

template <auto Operation, ECall Kind, class Result, class Class, class... Parameters>
struct VMethod<Operation, Kind, Result (Class::*)(Parameters...) const>
    : VMethod<Operation, Kind, Result (Class::*)(Parameters...)> {};

/// Adds methods to a Python class. A name that is defined again gains an overload.
class VMethods {
public:
    explicit VMethods(const bp::object& pythonClass) : m_Class(pythonClass) {
        RegisterText();
        RegisterNumbers();
    }

    template <auto Operation, ECall Kind = ECall::Short, class Keywords>
    void Define(const char* name, const Keywords& keywords, const char* doc) const {
        const bp::object method = bp::make_function(&VMethod<Operation, Kind>::Call,
                                                    bp::default_call_policies(), keywords);
        bp::objects::add_to_namespace(m_Class, name, method, doc);
    }

    /// With neither keywords nor a docstring.
    template <auto Operation>
    void Define(const char* name) const {
        bp::objects::add_to_namespace(m_Class, name,
                                      bp::make_function(&VMethod<Operation, ECall::Short>::Call));
    }

private:
    bp::object m_Class;
};

}  // namespace Binding
