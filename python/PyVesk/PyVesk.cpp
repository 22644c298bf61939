// Defines the Python module that reads capture files: the reader class, the header classes and a
// converter that gives pictures to Python as NumPy arrays. PyInit_PyVesk first loads NumPy's C
// interface and then has Boost.Python run DefineModule. That order matters because
// PyArray_SimpleNew is called through a table that import_array fills in.
#define NPY_NO_DEPRECATED_API NPY_1_7_API_VERSION
#include <numpy/arrayobject.h>

#include <boost/python/class.hpp>
#include <boost/python/module.hpp>
#include <boost/python/to_python_converter.hpp>
#include <cstring>

#include "python/PyVesk/HeaderClasses.h"
#include "python/PyVesk/VeskReader.h"
#include "python/binding/Methods.h"

namespace {

namespace bp = boost::python;

/// Copies a contiguous grey picture into a new array of height by width.
struct VPictureToArray {
    static PyObject* convert(const ByteImage& picture) {
        npy_intp shape[] = {picture.height(), picture.width()};
        // The array owns its memory, so it can outlive the picture. If NumPy cannot allocate it,
        // the Python error is already set and expect_non_null throws.
        PyObject* array = bp::expect_non_null(PyArray_SimpleNew(2, shape, NPY_UINT8));
        // A single copy from row 0 is right only while no padding separates the rows. A picture
        // 640 wide and 480 high has the shape (480, 640) and copies 307200 bytes.
        std::memcpy(PyArray_DATA(reinterpret_cast<PyArrayObject*>(array)), picture.row(0),
                    shape[0] * shape[1]);
        return array;
    }
};

void DefineReader() {
    using enum Binding::ECall;
    const Binding::VMethods methods(bp::class_<VeskReader, boost::noncopyable>(
        "VeskReader", "PyVesk provides a python interface to read vesk data files"));
    const auto frameIndex = bp::args("self", "frame index");

    constexpr const char* kOpenDoc = "Open the given vesk data file for reading.";
    // Both forms are `open` in Python, and the number of arguments selects one: with the file name
    // alone, open_and_patch_up runs. The keywords name the last parameters, so `self` needs none.
    methods.Define<&VeskReader::open, Long>("open", bp::args("filename", "patch up"), kOpenDoc);
    methods.Define<&VeskReader::open_and_patch_up, Long>("open", bp::args("filename"), kOpenDoc);
    methods.Define<&VeskReader::get_frame, Long>(
        "get_frame", frameIndex,
        "Return the header for the given frame,\n"
        "or None if the frame is unreadable for any reason.");
    methods.Define<&VeskReader::get_image, Long>(
        "get_image", frameIndex,
        "Return the image for the given frame,\n"
        "or None if the frame is unreadable for any reason.");
    methods.Define<&VeskReader::get_frame_header>(
        "get_frame_header", bp::args("self", "file offset"),
        "Return the header for the given file offset,\n"
        "or None if the frame is unreadable for any reason.");
    methods.Define<&VeskReader::get_header>("get_header", bp::args("self"),
                                            "Return the header for vesk file.");
    methods.Define<&VeskReader::get_properties>(
        "get_properties", bp::args("self"),
        "Return a dictionary containing all the stored properties\nfor the vesk file.");
    methods.Define<&VeskReader::read_burn_in, Long>(
        "read_burn_in", frameIndex,
        "Read the image data at the specified frame, and attempt to read the burnt-in frame "
        "number.");
}

void DefineModule() {
    const Binding::VPythonOnlyDocstrings docstrings;
    bp::to_python_converter<ByteImage, VPictureToArray>();
    DefineReader();
    DefineHeaderClasses();
}

}  // namespace

// Not BOOST_PYTHON_MODULE, which would turn NumPy's ImportError into a SystemError.
PyMODINIT_FUNC PyInit_PyVesk() {
    // On failure this macro returns null from the enclosing function with the ImportError still
    // set, so it has to stand here, in a function that returns a pointer.
    import_array();
    // Python keeps a pointer to the definition, which must therefore outlive this call. The size
    // -1 declares that the module keeps its state in globals.
    static PyModuleDef definition{PyModuleDef_HEAD_INIT, "PyVesk", nullptr, /*m_size=*/-1};
    // Creates the module and runs DefineModule with it as the current scope, which is how the
    // classes end up in it. A C++ exception from there becomes a Python error.
    return bp::detail::init_module(definition, DefineModule);
}
