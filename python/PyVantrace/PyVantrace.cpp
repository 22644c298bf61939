/*
 * Lets Python set the level of the global log: the module's single function passes its integer on
 * unchanged, and its docstring lists the levels.
 */
#include <boost/python/def.hpp>
#include <boost/python/module.hpp>

#include "libs/diagnostics/GlobalLog.h"
#include "python/binding/Numbers.h"

namespace {

void set_global_log_level(int level) {
    Zelm::GlobalLog().SetLevel(level);
}

}  // namespace

BOOST_PYTHON_MODULE(PyVantrace) {
    Binding::RegisterNumbers();
    boost::python::def("set_global_log_level", set_global_log_level,
                       "Set the global log level to one of the following :\n"
                       " 0 = Off, 1 = Always, 2 = Error, 3 = Warn, 4 = Default, 5 = Debug");
}
