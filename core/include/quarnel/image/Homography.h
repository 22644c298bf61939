#pragma once

#include <list>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Matrix.h"

namespace quarnel::vision {

/// A 3 x 3 projective transform of image positions (column, row). Starts as the identity.
///
/// A point whose z is 0 is an ordinary image point and maps to one. Any other point is a
/// homogeneous triple and is multiplied without the division. Integer results are rounded by
/// adding 0.5 and truncating toward zero.
///
/// The corners of a rectangle are (x, y + h), (x + w, y + h), (x + w, y) and (x, y), in that order.
class QUARNEL_API Homography : public Matrix<double> {
public:
    /// The quantity that `normalize` brings to 1.
    enum NormTypeEnum : unsigned int {
        NORM_LAST_ELEMENT = 0,
        NORM_DETERMINANT = 1,
        NORM_FROBENIUS = 2,
    };

    Homography();

    /// Takes the top-left block of up to 3 x 3 values; the other elements keep theirs.
    void setValues(const Matrix<double>& values);
    /// Takes the first two or all three rows.
    bool setValues(const double (*values)[3], unsigned int rows);
    void setValue(unsigned int row, unsigned int column, double value) {
        (*this)(row, column) = value;
    }
    Matrix<double> getValues() const;
    void setToIdentity();

    void setTranslation(double x, double y);
    void getTranslation(double& x, double& y) const;
    double getDeterminant() const;
    double getFrobeniusNorm() const;

    /// False, with nothing changed, if the divisor is zero or not a number.
    bool normalize(NormTypeEnum type);
    /// False, with nothing changed, for a singular transform.
    bool invert();
    bool invert(Homography& out) const;

    /// this = this * first: the result applies `first`, then this transform.
    void compose(const Homography& first);
    void compose(Homography& out, const Homography& first) const;
    Homography operator*(const Homography& first) const;

    Point<double> transform(const Point<double>& point) const;
    Point<int> transform(const Point<int>& point) const;
    Point<int> transform(const Point<unsigned int>& point) const;
    Point<double> operator*(const Point<double>& point) const { return transform(point); }
    Point<int> operator*(const Point<int>& point) const { return transform(point); }
    Point<int> operator*(const Point<unsigned int>& point) const { return transform(point); }

    /// Maps the four corners of `rectangle`.
    void transform(Point<double>* corners, const Rectangle& rectangle) const;
    void transform(Point<int>* corners, const Rectangle& rectangle) const;
    void transform(std::list<Point<int>>& corners, const Rectangle& rectangle) const;
    std::vector<Point<double>> operator*(const Rectangle& rectangle) const;
    /// The rectangle that bounds the mapped and rounded corners.
    void transform(Rectangle& bounds, const Rectangle& rectangle) const;
};

}  // namespace quarnel::vision
