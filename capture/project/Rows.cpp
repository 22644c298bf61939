/*
 * Gives the row types their path, pose and comparison functions. GetRt and SetRt move a pose to
 * and from a 4x4 matrix; the centre variants build on them, turning a position c into -Rc and
 * back. Coordinates are compared through the scalar IsWithin, so a NaN never makes two rows
 * differ.
 */
#include "capture/project/Rows.h"

#include <cmath>
#include <filesystem>

namespace Fenra {
namespace {

/// A difference that is not a number exceeds no tolerance.
bool IsWithin(double a, double b, double tolerance) {
    // Equal infinities pass too, since their difference is NaN.
    return !(std::abs(a - b) > tolerance);
}

template <class T>
bool IsWithin(const std::array<T, 3>& a, const std::array<T, 3>& b, double tolerance) {
    for (int i = 0; i < 3; ++i) {
        if (!IsWithin(a[i], b[i], tolerance)) return false;
    }
    return true;
}

double Dot(const TVector3& a, const TVector3& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

TVector3 Times(const TMatrix3& matrix, const TVector3& vector) {
    return {Dot(matrix[0], vector), Dot(matrix[1], vector), Dot(matrix[2], vector)};
}

TVector3 Divided(const TVector3& vector, double divisor) {
    return {vector[0] / divisor, vector[1] / divisor, vector[2] / divisor};
}

TVector3 Negated(const TVector3& vector) {
    return {-vector[0], -vector[1], -vector[2]};
}

TMatrix3 Transposed(const TMatrix3& m) {
    return {
        {{m[0][0], m[1][0], m[2][0]}, {m[0][1], m[1][1], m[2][1]}, {m[0][2], m[1][2], m[2][2]}}};
}

}  // namespace

std::string VImageFileSpec::GetPath() const {
    // An absolute FileSpec replaces the folder instead of being appended to it.
    return std::filesystem::path(Folder) / FileSpec;
}

TMatrix4 VPose::GetRt() const {
    TMatrix4 matrix{};
    for (int i = 0; i < 3; ++i) matrix[i] = {R[i][0], R[i][1], R[i][2], t[i]};
    matrix[3][3] = 1;
    return matrix;
}

bool VPose::SetRt(const TMatrix4& matrix) {
    for (int i = 0; i < 3; ++i) {
        R[i] = {matrix[i][0], matrix[i][1], matrix[i][2]};
        t[i] = matrix[i][3];
    }
    return true;
}

TMatrix4 VPose::GetRtWithCentre() const {
    return VPose{R, Negated(Times(R, t))}.GetRt();
}

bool VPose::SetRtWithCentre(const TMatrix4& matrix) {
    const double scale = matrix[3][3];
    if (scale == 0) return false;
    SetRt(matrix);
    // SetRt has just stored the undivided column in t. The transpose inverts R only if R is a
    // rotation. With the identity and a last column of (2, 4, 6, 2), t becomes (-1, -2, -3).
    t = Negated(Times(Transposed(R), Divided(t, scale)));
    return true;
}

void VPose::Compose(const TMatrix3& rotation, const TVector3& translation) {
    // The shift needs R as it was before the loop overwrites it. Row i of R times rotation is the
    // transposed rotation applied to row i.
    const TVector3 shift = Times(R, translation);
    const TMatrix3 columns = Transposed(rotation);
    for (int i = 0; i < 3; ++i) {
        t[i] += shift[i];
        R[i] = Times(columns, R[i]);
    }
}

bool VPose::operator==(const VPose& other) const {
    return IsWithin(R, other.R, 0) && IsWithin(t, other.t, 0);
}

bool IsNearlyEqual(const TVector3& a, const TVector3& b) {
    return IsWithin(a, b, 1e-12);
}

bool IsNearlyEqual(const VPose& a, const VPose& b) {
    return IsWithin(a.R, b.R, 1e-8) && IsWithin(a.t, b.t, 1e-6);
}

bool IsNearlyEqual(const VPoint3DData& a, const VPoint3DData& b) {
    // The metrics and Transient do not take part.
    return IsWithin(a.Point, b.Point, 1e-6) && a.Type == b.Type;
}

}  // namespace Fenra
