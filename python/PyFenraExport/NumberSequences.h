#pragma once

/// Vectors and matrices from Python's sequences and NumPy's arrays.

#include <boost/python/object.hpp>
#include <stdexcept>
#include <vector>

struct ObjectToVectorException : std::runtime_error {
    ObjectToVectorException() : std::runtime_error("Unable to convert python object to vector.") {}
};

struct ObjectToMatrixException : std::runtime_error {
    ObjectToMatrixException() : std::runtime_error("Unable to convert python object to matrix.") {}
};

/// Throws unless the object is a sequence of at least `minimumLength` numbers, and nothing else.
std::vector<double> ObjectToVector(const boost::python::object& source, std::size_t minimumLength);

/// The rows of an object with a two-dimensional `shape`, or of a sequence of equally long
/// sequences. Throws unless there are exactly `rows`, of at least `minimumColumns` numbers.
std::vector<std::vector<double>> ObjectToMatrix(const boost::python::object& source,
                                                std::size_t rows, std::size_t minimumColumns);
