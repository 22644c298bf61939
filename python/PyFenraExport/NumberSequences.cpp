/*
 * Reads Python objects into vectors of doubles, checking the shape before the elements.
 * ReadNumbers fetches each element through a lambda and turns a failed conversion to a number into
 * the exception type of its caller. For a matrix, an object with a `shape` is indexed by (row,
 * column), anything else by row and then by column.
 */
#include "python/PyFenraExport/NumberSequences.h"

#include <boost/python/extract.hpp>
#include <boost/python/tuple.hpp>

namespace {

namespace bp = boost::python;

/// 0 for an object that is no sequence.
std::size_t SequenceLength(const bp::object& source) {
    const Py_ssize_t length = PySequence_Size(source.ptr());
    if (length >= 0) return length;
    // The failed size query leaves a Python error set. Were it left pending, a later
    // PyErr_Occurred would take it for a failure of its own.
    PyErr_Clear();
    return 0;
}

/// The numbers `item(0)` to `item(count - 1)`.
template <class Exception, class Item>
std::vector<double> ReadNumbers(std::size_t count, Item item) {
    std::vector<double> numbers;
    for (std::size_t i = 0; i < count; ++i) {
        numbers.push_back(PyFloat_AsDouble(bp::object(item(i)).ptr()));
        // PyFloat_AsDouble returns -1 on failure, which is also a valid number, so only the error
        // state tells the two apart.
        if (PyErr_Occurred()) {
            PyErr_Clear();
            throw Exception();
        }
    }
    return numbers;
}

std::pair<std::size_t, std::size_t> ShapeOfArray(const bp::object& array) {
    const bp::tuple shape(array.attr("shape"));
    if (bp::len(shape) != 2) throw ObjectToMatrixException();
    const bp::object rows = shape[0], columns = shape[1];
    // The attribute may belong to an object of any kind, so its two entries must prove to be
    // Python integers before they are extracted.
    if (!PyLong_Check(rows.ptr()) || !PyLong_Check(columns.ptr())) throw ObjectToMatrixException();
    return {bp::extract<std::uint32_t>(rows)(), bp::extract<std::uint32_t>(columns)()};
}

std::pair<std::size_t, std::size_t> ShapeOfRows(const bp::object& rows) {
    const std::size_t count = SequenceLength(rows);
    // The first row sets the width, and ObjectToMatrix holds the others to it. An empty sequence
    // has no first row to ask, so its width is 0.
    return {count, count > 0 ? SequenceLength(rows[0]) : 0};
}

}  // namespace

std::vector<double> ObjectToVector(const bp::object& source, std::size_t minimumLength) {
    const std::size_t length = SequenceLength(source);
    if (length < minimumLength) throw ObjectToVectorException();
    return ReadNumbers<ObjectToVectorException>(length, [&](std::size_t i) { return source[i]; });
}

std::vector<std::vector<double>> ObjectToMatrix(const bp::object& source, std::size_t rows,
                                                std::size_t minimumColumns) {
    const bool isArray = PyObject_HasAttrString(source.ptr(), "shape");
    const auto [height, width] = isArray ? ShapeOfArray(source) : ShapeOfRows(source);
    if (height != rows || width < minimumColumns) throw ObjectToMatrixException();

    std::vector<std::vector<double>> matrix;
    for (std::size_t row = 0; row < height; ++row) {
        // Rejects ragged rows: after a first row of 3 numbers, one of 2 or 4 throws. An array has
        // a single width for all its rows and needs no such test.
        if (!isArray && SequenceLength(source[row]) != width) throw ObjectToMatrixException();
        matrix.push_back(ReadNumbers<ObjectToMatrixException>(width, [&](std::size_t column) {
            return isArray ? bp::object(source[bp::make_tuple(row, column)])
                           : bp::object(source[row][column]);
        }));
    }
    return matrix;
}
