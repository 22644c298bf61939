#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "libs/imagecore/tic_exception.h"
#include "libs/imagecore/tic_pixel_format.h"
#include "libs/imagecore/tic_rectangle.h"

template <class T, int planes = 1>
class tic_image;

using tic_grey_image = tic_image<std::uint8_t, 1>;
using tic_colour_image = tic_image<std::uint8_t, 3>;
using tic_ushort_image = tic_image<std::uint16_t, 1>;
using tic_short_image = tic_image<std::int16_t, 1>;
using tic_float_image = tic_image<float, 1>;

/// Rows of interleaved pixels whose format and type are known at run time.
///
/// Copies and views share their pixels and keep them alive, so treat an image that came from a
/// cache as read-only. Memory given to `wrap` is borrowed: it is never freed, resized or
/// reformatted. Misuse throws `tic_exception`.
class tic_image_base {
public:
    /// Empty.
    explicit tic_image_base(int format = tic_grey, int pixel_type = tic_8u) {
        set_format(format, pixel_type);
    }
    tic_image_base(int width, int height, int format, int pixel_type) {
        allocate(width, height, format, pixel_type);
    }

    /// Borrows pixels of 1, 3 or 4 elements, whose rows are `stride` bytes apart.
    template <class T>
    static tic_image_base borrow(const T* data, int width, int height, int stride,
                                 int elements = 1) {
        tic_image_base image;
        image.wrap(width, height, const_cast<T*>(data), stride, tic_format_of(elements),
                   tic_pixel_type_of<T>());
        return image;
    }

    // There is no move: a moved-from image would point to pixels that it no longer holds.
    tic_image_base(const tic_image_base&) = default;
    tic_image_base& operator=(const tic_image_base&) = default;

    /// Keeps the pixels if all four already hold, and otherwise takes new, zeroed ones. Rows start
    /// at multiples of 32 bytes, except those of doubles, which have no gaps.
    void allocate(int width, int height, int format, int pixel_type);
    void resize(int width, int height) { allocate(width, height, m_format, m_pixel_type); }
    /// Borrows `data`, whose rows are `stride` bytes apart.
    void wrap(int width, int height, void* data, int stride, int format, int pixel_type);
    /// Makes the image empty; its format and pixel type stay.
    void release();
    /// Takes the format of `like`, where that leaves the meaning of existing pixels alone.
    void reformat(const tic_image_base& like);
    void set_format(int format, int pixel_type);

    /// A deep copy, allocating `dst`. Does nothing without pixels or when `dst` shares them.
    void copy_to(tic_image_base& dst) const;

    /// A window that shares these pixels. The caller keeps it inside the image.
    tic_image_base view(int x, int y, int width, int height) const;

    int width() const { return m_width; }
    int height() const { return m_height; }
    int channels() const { return m_channels; }
    /// Bytes from one pixel, and from one row, to the next.
    int pixel_step() const { return m_pixel_step; }
    int stride() const { return m_stride; }
    int format() const { return m_format; }
    int pixel_type() const { return m_pixel_type; }
    bool is_colour() const { return m_format != tic_grey; }
    bool has_alpha() const {
        return m_format == tic_colour_alpha || m_format == tic_alt_colour_alpha;
    }
    bool empty() const { return !m_data || m_width == 0 || m_height == 0; }
    tic_ipp_size ipp_size() const { return {m_width, m_height}; }
    tic_rectangle<int> bounds() const { return {0, 0, m_width, m_height}; }
    bool in_range(int x, int y) const { return bounds().contains(x, y); }

    /// False for one channel picked out of wider pixels. Filters and warps refuse such a view;
    /// `copy_to` closes its gaps.
    bool has_adjacent_pixels() const {
        return m_pixel_step == tic_elements_per_pixel(m_format) * tic_element_size(m_pixel_type);
    }

    /// The first byte of a pixel. Unchecked.
    std::uint8_t* address(int x, int y) const {
        return m_data + std::ptrdiff_t{y} * m_stride + std::ptrdiff_t{x} * m_pixel_step;
    }

    /// The first element. Throws when there is none, or when it is of another type.
    template <class T>
    T* data() const {
        if (!m_data || m_pixel_type != tic_pixel_type_of<T>()) throw tic_exception("Failed cast");
        return reinterpret_cast<T*>(m_data);
    }

    /// Sets every element.
    void fill(double value);
    /// Sets every pixel of an 8-bit colour image to the low bytes of the three.
    void fill(int first, int second, int third);

    // Conversions. Each sizes its outputs, and throws unless this image is of the type that it
    // names.

    /// Every `step`-th pixel of every `step`-th row.
    void subsample(int step, tic_image_base& dst) const;
    /// 8-bit grey to 0 ... 255, and to 0 ... 1.
    void convert_to_float(tic_float_image& dst) const;
    void to_float(tic_float_image& dst) const;
    void ushort_to_float(tic_float_image& dst) const;
    /// Rounds to the nearest value and saturates.
    void float_to_ushort(tic_ushort_image& dst) const;
    /// 8-bit colour, with the weights 0.299, 0.587 and 0.114 in the channels' order.
    void to_grey(tic_grey_image& dst) const;
    /// Maps low ... high to 0 ... 255, truncating. Equal bounds stand for the image's own extremes.
    void float_to_uchar(tic_grey_image& dst, float low = 0, float high = 1) const;
    void float_to_uchar_auto(tic_grey_image& dst) const { float_to_uchar(dst, 0, 0); }
    /// Maps floats 0 ... 1 to 0 ... 255, rounding and saturating.
    void to_uchar(tic_grey_image& dst) const;

    // Derivatives of a grey image, with x to the right and y downwards. 8-bit pixels give 16-bit
    // outputs and floats give floats. Pixels whose neighbours are missing become 0.

    void sobel(tic_short_image& dx, tic_short_image& dy) const;
    void sobel(tic_float_image& dx, tic_float_image& dy) const;
    void sobel_second(tic_short_image& dxx, tic_short_image& dyy, tic_short_image& dxy) const;
    void forward_differences(tic_short_image& dx, tic_short_image& dy) const;
    void forward_differences(tic_float_image& dx, tic_float_image& dy) const;
    /// Called on dx. The orientation is atan2(dy, dx) in radians, times 1024 in the 16-bit form.
    void magnitude_orientation(const tic_short_image& dy, tic_short_image& magnitude,
                               tic_short_image& orientation) const;
    void magnitude_orientation(const tic_float_image& dy, tic_float_image& magnitude,
                               tic_float_image& orientation) const;

    /// Replaces the rows of one field of an 8-bit image by the mean of their neighbours: height / 2
    /// - 2 rows, from row 1 if the even ones are kept and otherwise from row 2.
    void deinterlace(bool keep_even);

protected:
    /// New, zeroed pixels of the current format, in rows padded to a multiple of `row_alignment`.
    void allocate_rows(int width, int height, int row_alignment);
    /// Copies the pixels into an image of the same size, format and type.
    void copy_pixels(tic_image_base& dst) const;

    int m_width = 0;
    int m_height = 0;
    int m_stride = 0;
    int m_channels = 1;
    int m_pixel_step = 1;
    int m_format = tic_grey;
    int m_pixel_type = tic_8u;
    std::uint8_t* m_data = nullptr;
    /// Keeps the pixels alive; null for borrowed ones.
    std::shared_ptr<const void> m_chunk;
};
