#pragma once

#include <algorithm>
#include <cassert>
#include <utility>

#include "libs/imagecore/tic_image_base.h"

/// An image whose element type and number of elements per pixel are fixed. It adds no data.
template <class T, int planes>
class tic_image : public tic_image_base {
public:
    using value_type = T;

    /// Empty. The channel count and the pixel step are 1 until it has pixels.
    tic_image() {
        m_format = tic_format_of(planes);
        m_pixel_type = tic_pixel_type_of<T>();
    }

    /// Allocates zeroed pixels in aligned rows.
    tic_image(int width, int height) : tic_image() { resize(width, height); }

    /// Borrows `data`, whose rows are `stride` bytes apart.
    tic_image(int width, int height, T* data, int stride)
        : tic_image(width, height, tic_format_of(planes), data, stride) {}
    tic_image(int width, int height, int format, T* data, int stride) {
        wrap(width, height, data, stride, checked(format), tic_pixel_type_of<T>());
    }

    /// Shares the pixels of `image`. Throws unless they are of this type.
    tic_image(const tic_image_base& image) : tic_image_base(image) {
        checked(m_format);
        if (m_pixel_type != tic_pixel_type_of<T>()) throw tic_exception("Incompatible pixel types");
    }

    template <class U, int other_planes>
    tic_image(const tic_image<U, other_planes>&) = delete;

    /// Zeroed pixels in rows without gaps, so that all `size()` elements follow `row(0)`.
    static tic_image packed(int width, int height) {
        tic_image image;
        image.set_format(image.m_format);
        image.allocate_rows(width, height, 1);
        return image;
    }

    /// Views pixels that are `pixel_step` bytes apart, such as one channel of a colour picture.
    /// They are borrowed unless `owner` keeps them alive.
    static tic_image strided(int width, int height, T* data, int stride, int pixel_step,
                             std::shared_ptr<const void> owner = nullptr) {
        tic_image image(width, height, data, stride);
        image.m_pixel_step = pixel_step;
        image.m_chunk = std::move(owner);
        return image;
    }

    /// Throws unless `format` has this number of elements per pixel.
    void set_format(int format) { tic_image_base::set_format(checked(format), m_pixel_type); }

    /// The number of elements, without the gaps.
    std::size_t size() const { return static_cast<std::size_t>(m_width) * m_height * planes; }
    /// `pixel_step()` and `stride()` in elements.
    std::ptrdiff_t x_step() const { return m_pixel_step / std::ptrdiff_t{sizeof(T)}; }
    std::ptrdiff_t y_step() const { return m_stride / std::ptrdiff_t{sizeof(T)}; }

    /// The first element. Throws when there is none.
    T* data() { return tic_image_base::data<T>(); }
    const T* data() const { return tic_image_base::data<T>(); }

    /// Unchecked.
    T* row(int y) { return reinterpret_cast<T*>(address(0, y)); }
    const T* row(int y) const { return reinterpret_cast<const T*>(address(0, y)); }
    T& operator()(int x, int y, int channel = 0) { return element(x, y, channel); }
    const T& operator()(int x, int y, int channel = 0) const { return element(x, y, channel); }

    /// A window that shares these pixels. The caller keeps it inside the image.
    tic_image view(int x, int y, int width, int height) const {
        return tic_image_base::view(x, y, width, height);
    }
    tic_image view(const tic_rectangle<int>& rect) const {
        return view(rect.x0, rect.y0, rect.width(), rect.height());
    }

    /// As `view`, but empty unless the window has pixels and lies wholly inside.
    tic_image view_if_inside(int x, int y, int width, int height) const {
        const bool inside = in_range(x, y) && width > 0 && height > 0 && width <= m_width - x &&
                            height <= m_height - y;
        return inside ? view(x, y, width, height) : tic_image();
    }

    /// A `packed` copy, each element converted by `static_cast`.
    template <class U>
    tic_image<U, planes> cast() const {
        auto copy = tic_image<U, planes>::packed(m_width, m_height);
        const auto convert = [](T value) { return static_cast<U>(value); };
        const std::ptrdiff_t width = m_width, step = x_step();
        for (int y = 0; y < m_height; ++y) {
            const T* from = row(y);
            U* to = copy.row(y);
            if (step == planes) {
                std::transform(from, from + width * planes, to, convert);
                continue;
            }
            for (std::ptrdiff_t x = 0; x < width; ++x) {
                std::transform(from + x * step, from + x * step + planes, to + x * planes, convert);
            }
        }
        return copy;
    }

    /// A `packed` copy.
    tic_image clone() const {
        tic_image copy = cast<T>();
        copy.set_format(m_format);
        return copy;
    }

    /// True when both have the same size and the same values.
    bool has_same_pixels(const tic_image& other) const {
        if (ipp_size() != other.ipp_size()) return false;
        for (int y = 0; y < m_height; ++y) {
            for (int x = 0; x < m_width; ++x) {
                const T* pixel = &element(x, y, 0);
                if (!std::equal(pixel, pixel + planes, &other(x, y))) return false;
            }
        }
        return true;
    }

private:
    static int checked(int format) {
        if (format < tic_grey || format > tic_alt_colour_alpha ||
            tic_elements_per_pixel(format) != planes) {
            throw tic_exception("Invalid plane count for specified pixel format");
        }
        return format;
    }

    T& element(int x, int y, int channel) const {
        assert(in_range(x, y) && channel >= 0 && channel < planes);
        return reinterpret_cast<T*>(address(x, y))[channel];
    }
};

/// The capture side's name for a grey picture, as cameras deliver it.
using ByteImage = tic_grey_image;
