#pragma once

/// Between the plain arrays of the project's rows and Eigen. Link `Eigen3::Eigen` to use it.
///
///     AsEigen(point.Point) = AsEigen(pose.R) * rest + AsEigen(pose.t);
///     pose.SetRt(ToArray(a * b));

#include <Eigen/Core>
#include <array>

namespace Fenra {

template <std::size_t Rows, std::size_t Columns = Rows>
using TRowMajor = Eigen::Matrix<double, Rows, Columns, Eigen::RowMajor>;

/// A view that reads and writes the array in place, and must not outlive it.
template <std::size_t N>
auto AsEigen(std::array<double, N>& vector) {
    return Eigen::Map<Eigen::Vector<double, N>>(vector.data());
}

template <std::size_t N>
auto AsEigen(const std::array<double, N>& vector) {
    return Eigen::Map<const Eigen::Vector<double, N>>(vector.data());
}

template <std::size_t Rows, std::size_t Columns>
auto AsEigen(std::array<std::array<double, Columns>, Rows>& matrix) {
    return Eigen::Map<TRowMajor<Rows, Columns>>(reinterpret_cast<double*>(&matrix));
}

template <std::size_t Rows, std::size_t Columns>
auto AsEigen(const std::array<std::array<double, Columns>, Rows>& matrix) {
    return Eigen::Map<const TRowMajor<Rows, Columns>>(reinterpret_cast<const double*>(&matrix));
}

/// A copy of a column vector or a matrix of fixed size.
template <class Derived>
auto ToArray(const Eigen::MatrixBase<Derived>& value) {
    constexpr std::size_t rows = Derived::RowsAtCompileTime;
    constexpr std::size_t columns = Derived::ColsAtCompileTime;
    using TRow = std::conditional_t<columns == 1, double, std::array<double, columns>>;
    std::array<TRow, rows> array;
    AsEigen(array) = value;
    return array;
}

}  // namespace Fenra
