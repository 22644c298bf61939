#pragma once

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <stdexcept>
#include <type_traits>
#include <utility>

/// A strided view of `ni` columns, `nj` rows and `nplanes` planes of pixels.
///
/// Pixel (i, j, p) lies at `top_left_ptr() + i * istep() + j * jstep() + p * planestep()`; steps
/// count pixels and may be negative. Copies and crops share their pixels and keep them alive, so
/// treat a view that came from a cache as read-only, or take a `clone()`.
template <typename T>
class ImageView {
public:
    using pixel_type = T;

    /// An empty view: 0 by 0 by 0.
    ImageView() = default;

    /// Allocates zeroed pixels, plane after plane and row after row without gaps.
    /// Throws std::length_error for a negative or unaddressable size.
    ImageView(int ni, int nj, int nplanes = 1)
        : _ni(ni),
          _nj(nj),
          _nplanes(nplanes),
          _istep(1),
          _jstep(ni),
          _planestep(std::ptrdiff_t{ni} * nj) {
        constexpr std::ptrdiff_t kMaxPixels =
            std::numeric_limits<std::ptrdiff_t>::max() / sizeof(T);
        if (ni < 0 || nj < 0 || nplanes < 0 || (nplanes > 0 && _planestep > kMaxPixels / nplanes)) {
            throw std::length_error("ImageView: invalid size");
        }
        if (size() > 0) {
            std::shared_ptr<T[]> pixels(new T[size()]());
            _topLeft = pixels.get();
            _owner = std::move(pixels);
        }
    }

    /// Views existing pixels. They are borrowed unless `owner` keeps them alive.
    ImageView(T* topLeft, int ni, int nj, int nplanes, std::ptrdiff_t istep, std::ptrdiff_t jstep,
              std::ptrdiff_t planestep, std::shared_ptr<const void> owner = nullptr)
        : _owner(std::move(owner)),
          _topLeft(topLeft),
          _ni(ni),
          _nj(nj),
          _nplanes(nplanes),
          _istep(istep),
          _jstep(jstep),
          _planestep(planestep) {}

    // There is no move: a moved-from view would keep a pointer to pixels that it no longer holds.
    ImageView(const ImageView&) = default;
    ImageView& operator=(const ImageView&) = default;

    int ni() const { return _ni; }
    int nj() const { return _nj; }
    int nplanes() const { return _nplanes; }
    std::ptrdiff_t istep() const { return _istep; }
    std::ptrdiff_t jstep() const { return _jstep; }
    std::ptrdiff_t planestep() const { return _planestep; }

    /// The number of pixels in all planes.
    std::size_t size() const {
        return static_cast<std::size_t>(_ni) * static_cast<std::size_t>(_nj) *
               static_cast<std::size_t>(_nplanes);
    }
    bool empty() const { return size() == 0; }

    /// True when the pixels are the `size()` values from `top_left_ptr()`, in allocation order.
    bool is_contiguous() const {
        return _istep == 1 && _jstep == _ni && (_nplanes <= 1 || _planestep == _jstep * _nj);
    }

    bool in_range(int i, int j, int p = 0) const {
        return i >= 0 && i < _ni && j >= 0 && j < _nj && p >= 0 && p < _nplanes;
    }

    T* top_left_ptr() { return _topLeft; }
    const T* top_left_ptr() const { return _topLeft; }

    /// The first pixel of a row; the others follow at `istep()`.
    T* row(int j, int p = 0) { return _topLeft + j * _jstep + p * _planestep; }
    const T* row(int j, int p = 0) const { return _topLeft + j * _jstep + p * _planestep; }

    /// The pixel in column `i` of row `j`. Unchecked.
    T& operator()(int i, int j, int p = 0) {
        assert(in_range(i, j, p));
        return row(j, p)[i * _istep];
    }
    const T& operator()(int i, int j, int p = 0) const {
        assert(in_range(i, j, p));
        return row(j, p)[i * _istep];
    }

    /// Keeps the pixels if the size is already right, and otherwise allocates zeroed ones.
    void set_size(int ni, int nj, int nplanes = 1) {
        if (ni != _ni || nj != _nj || nplanes != _nplanes) {
            *this = ImageView(ni, nj, nplanes);
        }
    }

    void clear() { *this = ImageView(); }

    void fill(const T& value) {
        for (int p = 0; p < _nplanes; ++p) {
            for (int j = 0; j < _nj; ++j) {
                T* pixels = row(j, p);
                for (int i = 0; i < _ni; ++i) {
                    pixels[i * _istep] = value;
                }
            }
        }
    }

    /// The window whose first pixel is (x0, y0), sharing these pixels; empty unless it lies
    /// wholly inside.
    ImageView crop(int x0, int y0, int width, int height) const {
        if (!in_range(x0, y0) || width <= 0 || height <= 0 || width > _ni - x0 ||
            height > _nj - y0) {
            return {};
        }
        T* first = _topLeft + x0 * _istep + y0 * _jstep;
        return {first, width, height, _nplanes, _istep, _jstep, _planestep, _owner};
    }

    /// One plane, sharing these pixels; empty when there is no such plane.
    ImageView plane(int p) const {
        if (!in_range(0, 0, p)) {
            return {};
        }
        return {_topLeft + p * _planestep, _ni, _nj, 1, _istep, _jstep, _planestep, _owner};
    }

    /// A contiguous copy with pixels of its own, each converted by `static_cast`.
    template <typename U>
    ImageView<U> cast() const {
        ImageView<U> copy(_ni, _nj, _nplanes);
        for (int p = 0; p < _nplanes; ++p) {
            for (int j = 0; j < _nj; ++j) {
                const T* from = row(j, p);
                U* to = copy.row(j, p);
                if (_istep == 1) {
                    std::transform(from, from + _ni, to, [](T v) { return static_cast<U>(v); });
                    continue;
                }
                for (int i = 0; i < _ni; ++i) {
                    to[i] = static_cast<U>(from[i * _istep]);
                }
            }
        }
        return copy;
    }

    /// A contiguous copy with pixels of its own.
    ImageView<std::remove_const_t<T>> clone() const { return cast<std::remove_const_t<T>>(); }

    /// True when both have the same size and the same pixel values.
    bool has_same_pixels(const ImageView& other) const {
        if (_ni != other._ni || _nj != other._nj || _nplanes != other._nplanes) {
            return false;
        }
        for (int p = 0; p < _nplanes; ++p) {
            for (int j = 0; j < _nj; ++j) {
                for (int i = 0; i < _ni; ++i) {
                    if (!((*this)(i, j, p) == other(i, j, p))) {
                        return false;
                    }
                }
            }
        }
        return true;
    }

private:
    std::shared_ptr<const void> _owner;
    T* _topLeft = nullptr;
    int _ni = 0;
    int _nj = 0;
    int _nplanes = 0;
    std::ptrdiff_t _istep = 0;
    std::ptrdiff_t _jstep = 0;
    std::ptrdiff_t _planestep = 0;
};

/// An 8-bit grey picture, as cameras deliver it.
using ByteImage = ImageView<std::uint8_t>;
