#pragma once

#include <vector>

#include "libs/imagecore/tic_image_base.h"

// The pixel primitives. Each answers a status, negative when it has refused. This header has what
// they share, and the others of this folder list them by family. `tic_ipp_entries.h` has them once
// more for bare rows of pixels, given as a pointer, a step in bytes and the size of a region.

enum tic_ipp_status : int {
    tic_ipp_ok = 0,
    tic_ipp_failed = -2,
    tic_ipp_bad_argument = -5,
    tic_ipp_bad_size = -6,
    tic_ipp_null_pointer = -8,
    tic_ipp_bad_step = -14,
    tic_ipp_bad_interpolation = -22,
    tic_ipp_bad_coefficients = -30,
    tic_ipp_bad_rectangle = -57,
};

/// Throws `tic_ipp_exception` for a negative status, and returns any other.
int tic_ipp_check(int status);
/// Marks a status as deliberately unread.
inline void tic_ipp_ignore(int /*status*/) {}

/// Always 0. The primitives choose their processor's code by themselves, and the host's
/// floating-point mode is left alone.
inline int tic_ipp_startup() {
    return tic_ipp_ok;
}
inline void tic_ipp_no_operation() {}

struct tic_ipp_rect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    bool operator==(const tic_ipp_rect&) const = default;
};

inline tic_ipp_rect tic_ipp_rect_of(const tic_rectangle<int>& rect) {
    return {rect.x0, rect.y0, rect.width(), rect.height()};
}
inline tic_ipp_size tic_ipp_size_of(const tic_rectangle<int>& rect) {
    return {rect.width(), rect.height()};
}

/// The primitives' flag 1, 2 or 4 for the code 0 (nearest), 1 (linear) or 2 (cubic); otherwise 0.
constexpr int tic_ipp_interpolation(int code) {
    return code >= 0 && code <= 2 ? 1 << code : 0;
}

/// Scratch memory. Its pointer is null while its size is 0.
class tic_ipp_buffer {
public:
    explicit tic_ipp_buffer(int size = 0) { reserve(size); }

    /// Keeps the memory and its contents only if the size is unchanged.
    void reserve(int size) {
        if (size != this->size()) m_bytes = std::vector<std::uint8_t>(std::max(size, 0));
    }
    void release() { reserve(0); }

    int size() const { return static_cast<int>(m_bytes.size()); }
    std::uint8_t* data() { return m_bytes.data(); }

private:
    std::vector<std::uint8_t> m_bytes;
};

// A primitive is one operation on images, for all pixel types.
namespace tic_ipp {

using image = tic_image_base;
using u8 = std::uint8_t;

template <int N, class T>
image region(const T* data, int step, tic_ipp_size size) {
    return image::borrow(data, size.width, size.height, step, N);
}

struct pixel {
    template <class T>
    pixel(T value) : values{static_cast<double>(value)} {}
    template <class T>
    pixel(const T* three) {
        if (three) std::copy_n(three, 3, values);
        is_null = !three;
    }

    double values[3] = {};
    bool is_null = false;
};

}  // namespace tic_ipp
