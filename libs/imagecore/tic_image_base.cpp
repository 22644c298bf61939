#include "libs/imagecore/tic_image_base.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>

#include "libs/memory/HugePages.h"

namespace {

constexpr int kRowAlignment = 32;

template <class T>
void fill_elements(const tic_image_base& image, double value) {
    using limits = std::numeric_limits<T>;
    const T element = static_cast<T>(
        limits::is_integer ? std::clamp<double>(value, limits::lowest(), limits::max()) : value);
    const std::size_t elements = tic_elements_per_pixel(image.format());
    const int run = image.has_adjacent_pixels() ? image.width() : 1;
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0; x < image.width(); x += run) {
            std::fill_n(reinterpret_cast<T*>(image.address(x, y)), run * elements, element);
        }
    }
}

}  // namespace

void tic_image_base::set_format(int format, int pixel_type) {
    m_format = format;
    m_pixel_type = pixel_type;
    const int elements = tic_elements_per_pixel(format);
    m_channels = format == tic_colour_padded || format == tic_alt_colour_padded ? 3 : elements;
    if (const int size = tic_element_size(pixel_type)) m_pixel_step = elements * size;
}

void tic_image_base::allocate(int width, int height, int format, int pixel_type) {
    if (m_chunk && width == m_width && height == m_height && format == m_format &&
        pixel_type == m_pixel_type && has_adjacent_pixels()) {
        return;
    }
    if (!m_chunk && m_data) throw tic_exception("Attempt to resize user-supplied image data");
    if (tic_element_size(pixel_type) == 0) {
        throw tic_exception("Attempt to use invalid pixel type.");
    }
    tic_image_base fresh(format, pixel_type);
    fresh.allocate_rows(width, height, pixel_type == tic_64f ? 1 : kRowAlignment);
    *this = fresh;
}

void tic_image_base::allocate_rows(int width, int height, int row_alignment) {
    const std::int64_t stride =
        (std::int64_t{width} * m_pixel_step + row_alignment - 1) / row_alignment * row_alignment;
    if (width < 0 || height < 0 || stride > std::numeric_limits<int>::max()) {
        throw tic_exception("Invalid image size");
    }
    // Large blocks come from calloc already zeroed, so pixels cost nothing until they are touched.
    const std::size_t size = static_cast<std::size_t>(stride) * height;
    std::size_t room = size + kRowAlignment;
    void* block = std::calloc(room, 1);
    if (!block) throw std::bad_alloc();
    quarnel::preferHugePages(block, room);
    m_chunk = std::shared_ptr<void>(block, [](void* owned) { std::free(owned); });
    m_data = static_cast<std::uint8_t*>(std::align(kRowAlignment, size, block, room));
    m_width = width;
    m_height = height;
    m_stride = static_cast<int>(stride);
}

void tic_image_base::wrap(int width, int height, void* data, int stride, int format,
                          int pixel_type) {
    m_chunk.reset();
    m_width = width;
    m_height = height;
    m_stride = stride;
    set_format(format, pixel_type);
    m_data = static_cast<std::uint8_t*>(data);
}

void tic_image_base::release() {
    m_chunk.reset();
    m_width = m_height = m_stride = m_channels = m_pixel_step = 0;
    m_data = nullptr;
}

void tic_image_base::reformat(const tic_image_base& like) {
    if (like.m_format == m_format && like.m_pixel_type == m_pixel_type) return;
    if (!m_chunk) {
        if (m_data) throw tic_exception("Attempt to reformat user-supplied image data");
        set_format(like.m_format, like.m_pixel_type);
    } else if (like.m_pixel_type != m_pixel_type) {
        throw tic_exception("Attempt to change pixel-type of image after allocation");
    } else if (tic_image_base(like.m_format).m_channels == m_channels &&
               tic_elements_per_pixel(like.m_format) == tic_elements_per_pixel(m_format)) {
        m_format = like.m_format;
    }
}

void tic_image_base::copy_to(tic_image_base& dst) const {
    if (!m_data || dst.m_data == m_data) return;
    dst.allocate(m_width, m_height, m_format, m_pixel_type);
    copy_pixels(dst);
}

void tic_image_base::copy_pixels(tic_image_base& dst) const {
    const int run = has_adjacent_pixels() ? m_width : 1;
    const std::size_t bytes = static_cast<std::size_t>(run) * dst.m_pixel_step;
    for (int y = 0; y < m_height; ++y) {
        for (int x = 0; x < m_width; x += run) {
            std::memmove(dst.address(x, y), address(x, y), bytes);
        }
    }
}

tic_image_base tic_image_base::view(int x, int y, int width, int height) const {
    tic_image_base window = *this;
    window.m_data = m_data ? address(x, y) : nullptr;
    window.m_width = width;
    window.m_height = height;
    return window;
}

void tic_image_base::fill(double value) {
    constexpr void (*kFillers[])(const tic_image_base&, double) = {
        fill_elements<std::uint8_t>, fill_elements<std::uint16_t>, fill_elements<std::int16_t>,
        fill_elements<std::int32_t>, fill_elements<float>,         fill_elements<double>};
    if (!empty() && tic_element_size(m_pixel_type) != 0) kFillers[m_pixel_type](*this, value);
}

void tic_image_base::fill(int first, int second, int third) {
    if (empty()) return;
    if (m_pixel_type != tic_8u || !is_colour()) throw tic_exception("Failed cast");
    const std::uint8_t colour[] = {static_cast<std::uint8_t>(first),
                                   static_cast<std::uint8_t>(second),
                                   static_cast<std::uint8_t>(third)};
    const std::ptrdiff_t width = m_width, step = m_pixel_step;
    for (int y = 0; y < m_height; ++y) {
        std::uint8_t* row = address(0, y);
        for (std::ptrdiff_t x = 0; x < width; ++x) std::memcpy(row + x * step, colour, 3);
    }
}
