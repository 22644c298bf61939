#pragma once

#include <array>
#include <cmath>

// The terms of a bundle adjustment, for any scalar type. Each is divided by its standard deviation.
namespace Halvor {

/// (w, x, y, z), of unit length. A camera's turns world directions into camera axes.
using Quaternion = std::array<double, 4>;
using Vector3 = std::array<double, 3>;

inline constexpr Quaternion kIdentity = {1, 0, 0, 0};

inline Quaternion conjugate(const Quaternion& q) {
    return {q[0], -q[1], -q[2], -q[3]};
}

template <class T, class U>
std::array<T, 4> product(const T* a, const U* b) {
    return {a[0] * b[0] - a[1] * b[1] - a[2] * b[2] - a[3] * b[3],
            a[0] * b[1] + a[1] * b[0] + a[2] * b[3] - a[3] * b[2],
            a[0] * b[2] - a[1] * b[3] + a[2] * b[0] + a[3] * b[1],
            a[0] * b[3] + a[1] * b[2] - a[2] * b[1] + a[3] * b[0]};
}

template <class T>
std::array<T, 3> cross(const T* a, const T* b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

template <class T>
std::array<T, 3> rotate(const T* q, std::array<T, 3> v) {
    const std::array<T, 3> once = cross(q + 1, v.data()), twice = cross(q + 1, once.data());
    for (int i = 0; i < 3; ++i) v[i] += 2.0 * (q[0] * once[i] + twice[i]);
    return v;
}

/// A pinhole camera with a fixed centre. A point behind it projects like one in front. The focal
/// length changes by a factor, since a camera without any could turn freely.
struct ReprojectionError {
    static constexpr int kSize = 2;

    double x, y;  ///< From the principal point.
    double sigma;
    double fx, fy;
    Vector3 C;

    template <class T>
    bool operator()(const T* zoom, const T* q, const T* X, T* residual) const {
        using std::exp;
        const auto p = rotate<T>(q, {X[0] - C[0], X[1] - C[1], X[2] - C[2]});
        const T scale = exp(*zoom) / p[2];
        residual[0] = (fx * scale * p[0] - x) / sigma;
        residual[1] = (fy * scale * p[1] - y) / sigma;
        return true;
    }
};

struct FocalPrior {
    static constexpr int kSize = 1;

    double fx, mean, sigma;

    template <class T>
    bool operator()(const T* zoom, T* residual) const {
        using std::exp;
        residual[0] = (exp(*zoom) * fx - mean) / sigma;
        return true;
    }
};

/// The turn from the mean to the camera, about the camera's axes.
struct AnglePrior {
    static constexpr int kSize = 3;

    Quaternion mean;
    Vector3 sigma;  ///< Azimuth, elevation and roll, in radians.

    template <class T>
    bool operator()(const T* q, T* residual) const {
        const auto error = product(q, conjugate(mean).data());
        residual[0] = 2.0 * error[1] / sigma[1];
        residual[1] = 2.0 * error[2] / sigma[0];
        residual[2] = 2.0 * error[3] / sigma[2];
        return true;
    }
};

/// The same after a turn of the world that all cameras share.
struct AnglePriorWithGlobalBias {
    static constexpr int kSize = 3;

    Quaternion mean;
    Vector3 sigma;

    template <class T>
    bool operator()(const T* q, const T* bias, T* residual) const {
        return AnglePrior{mean, sigma}(product(q, bias).data(), residual);
    }
};

struct HeightPrior {
    static constexpr int kSize = 1;

    double mean, sigma;

    template <class T>
    bool operator()(const T* X, T* residual) const {
        residual[0] = (X[2] - mean) / sigma;
        return true;
    }
};

}  // namespace Halvor
