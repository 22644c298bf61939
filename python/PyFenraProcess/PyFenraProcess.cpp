/*
 * Defines a Python module whose class imports, initialises, tracks and exports a project and
 * changes its properties. The processing methods are bound through Binding::VMethods, and the
 * accessors come from register_accessor_api. A property's value is read as each candidate type
 * before set_property sees it, since the type wanted depends on the property's name.
 */
#include <boost/python/module.hpp>
#include <boost/python/to_python_converter.hpp>

#include "libs/checks/tnl_diagnostic_stream.h"
#include "python/PyFenraBase/AccessorApi.h"

/// Any object. Which of its readings is wanted depends on the property.
template <>
struct Binding::VParameter<Fenra::TPropertyCandidates> {
    using TPython = bp::object;

    static Fenra::TPropertyCandidates Convert(const bp::object& value) {
        // The order is that of EPropertyType, by which the candidates are looked up, so the two
        // must change together. A type that the value does not convert to leaves its entry empty.
        return {As<std::string>(value), As<double>(value), As<int>(value), As<bool>(value)};
    }

    template <class T>
    static std::optional<Fenra::TPropertyValue> As(const bp::object& value) {
        try {
            return FromPython<T>(value);
        } catch (const bp::error_already_set&) {
            // A failed reading is an expected outcome here. Its Python error must be cleared, or
            // it would still be pending while the next type is tried and after the call has
            // succeeded.
            PyErr_Clear();
        } catch (const std::bad_cast&) {  // beyond the range of T
        }
        return std::nullopt;
    }
};

namespace {

namespace bp = boost::python;
using enum Binding::ECall;
using Project = Fenra::PyFenraBase;

struct FenraProcess : Project {};

/// Teaches Boost.Python, and so any module of the host, to return a T.
template <class T>
struct VResultConverter {
    // The temporary object gives up its reference at the end of the statement, while Boost.Python
    // expects a new one from a converter, hence the extra count.
    static PyObject* convert(const T& value) { return bp::incref(Binding::ToPython(value).ptr()); }

    static void RegisterUnlessKnown() {
        // The registry is shared by the Boost.Python modules of the process, and a second
        // converter for the same type draws a warning. An entry can exist without a converter to
        // Python, so finding one is not enough.
        const auto* known = bp::converter::registry::query(bp::type_id<T>());
        if (!known || !known->m_to_python) bp::to_python_converter<T, VResultConverter>();
    }
};

// dict() reads the converted result as pairs of name and value, so a name that occurred twice
// would keep its last value.
bp::dict get_properties(Project& self) {
    return bp::dict(Binding::VMethod<&Project::get_properties, Short>::Call(self));
}

void DefineProcessingMethods(const Binding::VMethods& methods) {
    methods.Define<&Project::import_vesk_files, Long>(
        "import_vesk_files", bp::args("self", "list of filenames"), "Import Vesk files.");
    methods.Define<&Project::import_xcp, Long>("import_xcp", bp::args("self", "xcp filename"),
                                               "Import a calibration file.");
    methods.Define<&Project::initialize_default_calibration_brim>(
        "initialize_default_calibration_brim", bp::args("self"),
        "Initialize the default calibration brim.");
    methods.Define<&Project::initialize_from_ROM, Long>(
        "initialize_from_ROM",
        bp::args("self", "ROM filename", "index of frame in ROM sequence",
                 "index of frame in sequence", "i_bBrimOnly"),
        "Initialize a sequence using a Fenra file containing a solved ROM trial.");
    methods.Define<&Project::detect_blobs, Long>("detect_blobs", bp::args("self"), "Detect blobs.");
    // Shares its Python name with the method above; Boost.Python picks the overload that fits the
    // arguments, so `detect_blobs()` takes the whole project and three arguments select cameras
    // and frames.
    methods.Define<&Project::detect_blobs_in_range, Long>(
        "detect_blobs", bp::args("self", "list of sensors", "start frame index", "end frame index"),
        "Detect blobs.");
    // Keywords apply to the last parameters, so `self` goes unnamed. With the defaults, `track()`
    // runs forwards from frame 0 over all frames that remain. As the names contain spaces, callers
    // can pass them by keyword only by unpacking a dict.
    methods.Define<&Project::track, Long>(
        "track",
        (bp::arg("Start frame position") = 0, bp::arg("Number of frames") = -1,
         bp::arg("Track forwards") = true),
        "Automatically track any points that have 3D data on the start frame position.");
    methods.Define<&Project::export_c3d, Long>(
        "export_c3d", bp::args("self", "filename", "include brim points", "include timecode"),
        "Export the project to a c3d file.");
    methods.Define<&Project::set_property>(
        "set_property", bp::args("self", "property name", "property value"), "Set a property.");
}

}  // namespace

BOOST_PYTHON_MODULE(PyFenraProcess) {
    const Binding::VPythonOnlyDocstrings docstrings;
    tnl_set_diagnostic_buffer(nullptr);
    VResultConverter<std::map<std::string, std::string>>::RegisterUnlessKnown();
    VResultConverter<std::vector<std::int32_t>>::RegisterUnlessKnown();

    bp::class_<FenraProcess, boost::noncopyable> process("FenraProcess");
    DefineProcessingMethods(Binding::VMethods(process));
    process.def("get_properties", get_properties, bp::args("self"),
                "Return a dict mapping property names to values.");
    Fenra::register_accessor_api(process);
}
