/*
 * Defines a Python module with a project class and free functions for rotations and radial lens
 * distortion. The class gets its methods from register_accessor_api. The functions read Python
 * sequences through FirstNumbers or ObjectToMatrix, compute in fixed-size arrays and return new
 * lists. Input of the wrong shape throws, whereas a point that the lens cannot show gives NaN.
 */
#include <Eigen/LU>
#include <algorithm>
#include <boost/python/def.hpp>
#include <boost/python/module.hpp>
#include <cmath>
#include <limits>

#include "capture/project/EigenViews.h"
#include "capture/subject/geometry/RadialDistortion.h"
#include "python/PyFenraBase/AccessorApi.h"
#include "python/PyFenraBase/Quaternions.h"
#include "python/PyFenraExport/NumberSequences.h"

namespace {

namespace bp = boost::python;
using CorePandrelTypesUtils::VRadialDistortion;

// Boost.Python registers classes by their C++ type, so a type of this module's own keeps its
// registration apart from that of another class built on the same base.
struct FenraExport : Fenra::PyFenraBase {};

template <std::size_t N>
std::array<double, N> FirstNumbers(const bp::object& source) {
    std::array<double, N> numbers;
    // The temporary vector lives until the end of this statement, so its iterator holds for the
    // copy. Elements beyond the first N must be numbers too, but are dropped.
    std::copy_n(ObjectToVector(source, N).begin(), N, numbers.begin());
    return numbers;
}

template <std::size_t N>
bp::list ToList(const std::array<double, N>& numbers) {
    return bp::list(Binding::ToPython(numbers));
}

/// From (k0, k1, centre x, centre y), or from pairs as `radial_distortion` returns them.
VRadialDistortion ToLens(const bp::object& parameters) {
    constexpr double kSquarePixels = 1;
    // Two elements mean ((k0, k1), (x, y)). The sequence test comes first because `len` raises a
    // Python error for an object without a length; such an object goes on to FirstNumbers<4>,
    // which throws.
    if (PySequence_Check(parameters.ptr()) && bp::len(parameters) == 2) {
        const auto [k0, k1] = FirstNumbers<2>(parameters[0]);
        const auto [centreX, centreY] = FirstNumbers<2>(parameters[1]);
        return {centreX, centreY, k0, k1, kSquarePixels};
    }
    const auto [k0, k1, centreX, centreY] = FirstNumbers<4>(parameters);
    return {centreX, centreY, k0, k1, kSquarePixels};
}

/// Whether `distorted` is the image of `ideal`. A point outside the lens's field has none.
bool Shows(const VRadialDistortion& lens, const Fenra::TVector2& distorted,
           const Fenra::TVector2& ideal) {
    constexpr double kPixels = 1e-2;
    Fenra::TVector2 corrected;
    lens.Correct(distorted[0], distorted[1], corrected[0], corrected[1]);
    // A NaN from the correction makes this comparison false, so the point counts as not shown.
    return std::hypot(corrected[0] - ideal[0], corrected[1] - ideal[1]) < kPixels;
}

bp::list quaternion_to_euler_static_xyz(const bp::object& quaternion) {
    return ToList(Fenra::EulerAnglesFromQuaternion(FirstNumbers<4>(quaternion)));
}

bp::list quaternion_to_matrix(const bp::object& quaternion) {
    bp::list rows;
    for (const auto& row : Fenra::MatrixFromQuaternion(FirstNumbers<4>(quaternion))) {
        rows.append(ToList(row));
    }
    return rows;
}

/// Undoes `quaternion_to_matrix`, which makes a scaled rotation of a quaternion that is no unit.
bp::list matrix_to_quaternion(const bp::object& matrix) {
    const auto rows = ObjectToMatrix(matrix, 3, 3);
    Fenra::TMatrix3 rotation;
    for (int i = 0; i < 3; ++i) std::copy_n(rows[i].begin(), 3, rotation[i].begin());
    // Scaling a rotation by s multiplies its determinant by s^3, hence the cube root. A quaternion
    // of length 2 makes a matrix of scale 4, and the factor sqrt(4) = 2 at the end restores its
    // length.
    const double scale = std::cbrt(Fenra::AsEigen(rotation).determinant());
    Fenra::AsEigen(rotation) /= scale;
    Fenra::TVector4 quaternion = Fenra::QuaternionFromMatrix(rotation);

    constexpr double kRounding = 1e-2;  // Of matrices that were printed with few digits.
    const Fenra::TMatrix3 restored = Fenra::MatrixFromQuaternion(quaternion);
    // The sign needs a test of its own: a mirrored rotation has a negative scale, and dividing by
    // that leaves a proper rotation. A sheared matrix differs from the restored one. The condition
    // is negated as a whole so that NaN also ends in the exception.
    if (!(scale > 0 && Fenra::AsEigen(restored).isApprox(Fenra::AsEigen(rotation), kRounding))) {
        throw std::runtime_error("The matrix is no rotation.");
    }
    Fenra::AsEigen(quaternion) *= std::sqrt(scale);
    return ToList(quaternion);
}

bp::list pandrel_radial_correct(const bp::object& parameters, const bp::object& point) {
    const VRadialDistortion lens = ToLens(parameters);
    const auto [x, y] = FirstNumbers<2>(point);
    Fenra::TVector2 corrected;
    lens.Correct(x, y, corrected[0], corrected[1]);
    return ToList(corrected);
}

bp::list pandrel_radial_distort(const bp::object& parameters, const bp::object& point) {
    const VRadialDistortion lens = ToLens(parameters);
    const auto [x, y] = FirstNumbers<2>(point);
    Fenra::TVector2 distorted;
    lens.Distort(x, y, distorted[0], distorted[1]);
    if (!Shows(lens, distorted, {x, y})) distorted.fill(std::numeric_limits<double>::quiet_NaN());
    return ToList(distorted);
}

}  // namespace

BOOST_PYTHON_MODULE(PyFenraExport) {
    const Binding::VPythonOnlyDocstrings docstrings;
    // The base holds a mutex and cannot be copied; without `noncopyable` Boost.Python would try to
    // generate a conversion by copy, which does not compile.
    bp::class_<FenraExport, boost::noncopyable> project(
        "FenraExport",
        "FenraExport provides a python interface to read Fenra data files and extract\n"
        " information relevant for export");
    Fenra::register_accessor_api(project);

    bp::def("quaternion_to_euler_static_xyz", quaternion_to_euler_static_xyz);
    bp::def("quaternion_to_matrix", quaternion_to_matrix);
    bp::def("matrix_to_quaternion", matrix_to_quaternion);
    bp::def("pandrel_radial_correct", pandrel_radial_correct);
    bp::def("pandrel_radial_distort", pandrel_radial_distort);
}
