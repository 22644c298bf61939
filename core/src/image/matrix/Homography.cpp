/*
 * Sets, normalizes, inverts and composes 3 x 3 homographies, and maps points and rectangles with
 * them. Products and inversion come from the `Matrix` base. The integer point overloads end in the
 * one for `Point<double>`, which decides whether to divide by the third coordinate, and round its
 * result. The rectangle overloads share `mapCorners` and therefore list the corners in one order.
 */
#include "quarnel/image/Homography.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "core/src/image/matrix/Elements.h"
#include "core/src/image/matrix/Truncate.h"

namespace quarnel::vision {
namespace {

constexpr double kInversionTolerance = 1e-5;

Point<int> rounded(const Point<double>& point) {
    return {truncateTo<int>(point.getX() + 0.5), truncateTo<int>(point.getY() + 0.5),
            truncateTo<int>(point.getZ() + 0.5)};
}

// The order is left top, right top, right bottom, left bottom, with the top at the larger y.
// Before mapping, a rectangle of 30 x 40 at (10, 20) has (10, 60), (40, 60), (40, 20) and (10,
// 20).
std::array<Point<double>, 4> mapCorners(const Homography& transform, const Rectangle& rectangle) {
    const double left = rectangle.getX();
    const double bottom = rectangle.getY();
    const double right = left + rectangle.getWidth();
    const double top = bottom + rectangle.getHeight();
    return {transform * Point<double>(left, top), transform * Point<double>(right, top),
            transform * Point<double>(right, bottom), transform * Point<double>(left, bottom)};
}

double getNorm(const Homography& transform, Homography::NormTypeEnum type) {
    switch (type) {
        case Homography::NORM_LAST_ELEMENT: return transform(2, 2);
        // Scaling nine coefficients by s scales the determinant by s cubed, hence the cube root: a
        // determinant of 8 gives 2. A negative determinant gives no number, which `normalize`
        // refuses.
        case Homography::NORM_DETERMINANT: return std::pow(transform.getDeterminant(), 1.0 / 3);
        case Homography::NORM_FROBENIUS: return transform.getFrobeniusNorm();
    }
    return 0;
}

}  // namespace

Homography::Homography() {
    setToIdentity();
}

void Homography::setValues(const Matrix<double>& values) {
    set(values);
}

// With two rows the third keeps its values, so an affine transform fits into a homography that
// still has the last row of the identity.
bool Homography::setValues(const double (*values)[3], unsigned int rows) {
    if (!values || (rows != 2 && rows != 3)) return false;
    for (unsigned int row = 0; row < rows; ++row) std::copy_n(values[row], 3, getRowAddress(row));
    return true;
}

Matrix<double> Homography::getValues() const {
    return *this;
}

void Homography::setToIdentity() {
    Matrix::setToIdentity(3);
}

void Homography::setTranslation(double x, double y) {
    // The stored value carries the factor h22 that `getTranslation` divides out again: with h22 =
    // 2, a shift of 5 is stored as 10.
    setValue(0, 2, x * getValue(2, 2));
    setValue(1, 2, y * getValue(2, 2));
}

void Homography::getTranslation(double& x, double& y) const {
    x = getValue(0, 2) / getValue(2, 2);
    y = getValue(1, 2) / getValue(2, 2);
}

double Homography::getDeterminant() const {
    const Homography& h = *this;
    return h(0, 0) * (h(1, 1) * h(2, 2) - h(1, 2) * h(2, 1)) -
           h(0, 1) * (h(1, 0) * h(2, 2) - h(1, 2) * h(2, 0)) +
           h(0, 2) * (h(1, 0) * h(2, 1) - h(1, 1) * h(2, 0));
}

double Homography::getFrobeniusNorm() const {
    double squares = 0;
    elements::forEach(*this, [&](unsigned int row, unsigned int column) {
        squares += getValue(row, column) * getValue(row, column);
    });
    return std::sqrt(squares);
}

bool Homography::normalize(NormTypeEnum type) {
    const double norm = getNorm(*this, type);
    // Refused before anything is written, so the coefficients stay as they were.
    if (norm == 0 || std::isnan(norm)) return false;
    // Dividing makes the last element exactly 1, which multiplying by the reciprocal may not.
    return elements::mapScalars(
        *this, [=](double value) { return value / norm; }, *this);
}

bool Homography::invert() {
    return invert(*this);
}

bool Homography::invert(Homography& out) const {
    // `out` may be this homography: the inverse is computed from a copy of the values, and a
    // matrix that cannot be inverted leaves `out` unchanged.
    return Matrix::invert(out, kInversionTolerance);
}

void Homography::compose(const Homography& first) {
    compose(*this, first);
}

// `first` is the right operand, so it acts on a point before this homography does. If `first`
// doubles and this one shifts by 3, then 5 goes to 13.
void Homography::compose(Homography& out, const Homography& first) const {
    multiply(out, first);
}

Homography Homography::operator*(const Homography& first) const {
    Homography product;
    compose(product, first);
    return product;
}

Point<double> Homography::transform(const Point<double>& point) const {
    // A point with a third coordinate counts as homogeneous and gets the plain product, without a
    // division. `std::islessgreater` is false for zero and for NaN, so both take the path below
    // with a 1 in its place.
    if (std::islessgreater(point.getZ(), 0.0)) return Matrix::operator*(point);
    const Point<double> mapped = Matrix::operator*(Point<double>(point.getX(), point.getY(), 1));
    // A w of 0 would send the point to infinity, so x and y then stay undivided. With h22 = 2 on
    // an otherwise identity matrix, (4, 6) has w = 2 and maps to (2, 3).
    const double w = std::islessgreater(mapped.getZ(), 0.0) ? mapped.getZ() : 1;
    return {mapped.getX() / w, mapped.getY() / w};
}

Point<int> Homography::transform(const Point<int>& point) const {
    // Z goes along, so an integer point takes the same path as a `Point<double>` would.
    return rounded(transform(Point<double>(point.getX(), point.getY(), point.getZ())));
}

Point<int> Homography::transform(const Point<unsigned int>& point) const {
    return transform(Point<int>(point.getX(), point.getY(), point.getZ()));
}

// `corners` must have room for four points.
void Homography::transform(Point<double>* corners, const Rectangle& rectangle) const {
    std::ranges::copy(mapCorners(*this, rectangle), corners);
}

void Homography::transform(Point<int>* corners, const Rectangle& rectangle) const {
    std::ranges::transform(mapCorners(*this, rectangle), corners, rounded);
}

void Homography::transform(std::list<Point<int>>& corners, const Rectangle& rectangle) const {
    // Whatever the list held before is replaced by exactly four corners.
    corners.resize(4);
    std::ranges::transform(mapCorners(*this, rectangle), corners.begin(), rounded);
}

std::vector<Point<double>> Homography::operator*(const Rectangle& rectangle) const {
    const auto corners = mapCorners(*this, rectangle);
    return {corners.begin(), corners.end()};
}

void Homography::transform(Rectangle& bounds, const Rectangle& rectangle) const {
    Point<int> p[4];
    // The corners are complete before `bounds` is set, so both arguments may be the same
    // rectangle.
    transform(p, rectangle);
    const auto [left, right] = std::minmax({p[0].getX(), p[1].getX(), p[2].getX(), p[3].getX()});
    const auto [bottom, top] = std::minmax({p[0].getY(), p[1].getY(), p[2].getY(), p[3].getY()});
    // The box spans the rounded corners: x values of 1, 4, 6 and 3 give left 1 and width 5. In 64
    // bits the difference of two ints cannot overflow.
    bounds.set(left, bottom, Size(std::int64_t{right} - left, std::int64_t{top} - bottom));
}

}  // namespace quarnel::vision
