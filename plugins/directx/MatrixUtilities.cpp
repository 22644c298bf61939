/*
 * Builds and combines 4 by 4 matrices for row vectors: a point is multiplied from the left, and
 * the last row holds the translation. Angles are in radians.
 */
#include "quarnel/display/directx/MatrixUtilities.h"

#include <cmath>

namespace quarnel::display::directx {
namespace {

/// Turns the first of two axes away from the second.
MatrixUtilities::Matrix rotate(int first, int second, float angle) {
    // By a quarter turn about z, (1, 0) goes to (0, -1) and (0, 1) to (1, 0).
    MatrixUtilities::Matrix matrix = MatrixUtilities::getIdentity();
    matrix[first][first] = matrix[second][second] = std::cos(angle);
    matrix[second][first] = std::sin(angle);
    matrix[first][second] = -std::sin(angle);
    return matrix;
}

}  // namespace

MatrixUtilities::Matrix MatrixUtilities::getIdentity() {
    return getScale(1);
}

MatrixUtilities::Matrix MatrixUtilities::getZero() {
    return {};
}

// Gives b times a, so b acts on a point first. With a translation by 5 as a and a scale of 2 as b,
// x = 1 becomes 2, then 7.
MatrixUtilities::Matrix MatrixUtilities::multiply(const Matrix& a, const Matrix& b) {
    Matrix product{};
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
            for (int i = 0; i < 4; ++i) product[row][column] += b[row][i] * a[i][column];
        }
    }
    return product;
}

MatrixUtilities::Matrix MatrixUtilities::getTranslation(float x, float y, float z) {
    Matrix matrix = getIdentity();
    matrix[3] = {x, y, z, 1};
    return matrix;
}

MatrixUtilities::Matrix MatrixUtilities::getScale(float factor) {
    Matrix matrix{};
    for (int i = 0; i < 3; ++i) matrix[i][i] = factor;
    // Stays 1 whatever the factor, or the scale would cancel out.
    matrix[3][3] = 1;
    return matrix;
}

MatrixUtilities::Matrix MatrixUtilities::getXRotation(float angle) {
    return rotate(1, 2, angle);
}

MatrixUtilities::Matrix MatrixUtilities::getYRotation(float angle) {
    return rotate(2, 0, angle);
}

MatrixUtilities::Matrix MatrixUtilities::getZRotation(float angle) {
    return rotate(0, 1, angle);
}

}  // namespace quarnel::display::directx
