#pragma once

#include <cstdint>
#include <type_traits>

/// The type of one element of a pixel.
enum tic_pixel_type : int { tic_8u, tic_16u, tic_16s, tic_32s, tic_32f, tic_64f };

/// The channels of a pixel, which are always interleaved. The `alt` formats are laid out like the
/// others; they let a caller mark a second channel order.
enum tic_format : int {
    tic_grey,
    tic_colour,
    tic_colour_padded,  ///< Three channels in four elements.
    tic_colour_alpha,
    tic_alt_colour,
    tic_alt_colour_padded,
    tic_alt_colour_alpha,
};

constexpr int tic_elements_per_pixel(int format) {
    return format == tic_grey ? 1 : format == tic_colour || format == tic_alt_colour ? 3 : 4;
}

/// The usual format of pixels with 1, 3 or 4 elements.
constexpr tic_format tic_format_of(int elements) {
    return elements == 1 ? tic_grey : elements == 3 ? tic_colour : tic_colour_alpha;
}

/// In bytes; 0 for an unknown type.
constexpr int tic_element_size(int pixel_type) {
    constexpr int kSizes[] = {1, 2, 2, 4, 4, 8};
    return pixel_type >= tic_8u && pixel_type <= tic_64f ? kSizes[pixel_type] : 0;
}

template <class T>
consteval tic_pixel_type tic_pixel_type_of() {
    if (std::is_same_v<T, std::uint8_t>) return tic_8u;
    if (std::is_same_v<T, std::uint16_t>) return tic_16u;
    if (std::is_same_v<T, std::int16_t>) return tic_16s;
    if (std::is_same_v<T, std::int32_t>) return tic_32s;
    if (std::is_same_v<T, float>) return tic_32f;
    if (std::is_same_v<T, double>) return tic_64f;
    throw "not an element type of images";
}

/// The size of a region, as the pixel primitives take it.
struct tic_ipp_size {
    int width = 0;
    int height = 0;

    constexpr tic_ipp_size() = default;
    constexpr tic_ipp_size(int columns, int rows) : width(columns), height(rows) {}
    bool operator==(const tic_ipp_size&) const = default;
};
