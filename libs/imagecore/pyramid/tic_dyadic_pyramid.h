#pragma once

#include <vector>

#include "libs/imagecore/tic_image.h"

/// Images that are each half as large as the one before, rounded up. Level 0 is the finest.
/// Copies share their pixels.
template <class Image = tic_grey_image>
class tic_dyadic_pyramid {
public:
    tic_dyadic_pyramid() = default;
    tic_dyadic_pyramid(int width, int height, int n_levels) { reset(width, height, n_levels); }

    /// Shares existing levels, whose sizes must halve.
    explicit tic_dyadic_pyramid(std::vector<Image> levels) : m_levels(std::move(levels)) {
        if (is_empty()) return;
        m_width = m_levels.front().width();
        m_height = m_levels.front().height();
    }

    /// Allocates new levels, unless all three already hold. Any 0 leaves the pyramid empty.
    void reset(int width, int height, int n_levels) {
        if (width == m_width && height == m_height && n_levels == this->n_levels()) return;
        m_levels.clear();
        m_width = width;
        m_height = height;
        for (int i = 0; width > 0 && height > 0 && i < n_levels; ++i) {
            m_levels.emplace_back(level_width(i), level_height(i));
        }
    }
    void clear() { reset(0, 0, 0); }

    int n_levels() const { return static_cast<int>(m_levels.size()); }
    bool is_empty() const { return m_levels.empty(); }
    int level_width(int level) const { return halved(m_width, level); }
    int level_height(int level) const { return halved(m_height, level); }

    /// Throws std::out_of_range when there is no such level.
    Image& operator[](int level) { return m_levels.at(level); }
    const Image& operator[](int level) const { return m_levels.at(level); }

    /// Levels `first` to `last` inclusive, sharing their pixels.
    tic_dyadic_pyramid sub_pyramid(int last, int first) const {
        std::vector<Image> levels;
        for (int i = first; i <= last; ++i) levels.push_back((*this)[i]);
        return tic_dyadic_pyramid(std::move(levels));
    }

    /// A deep copy, into the levels of `other` if they have the right size.
    void copy_to(tic_dyadic_pyramid& other) const {
        other.reset(m_width, m_height, n_levels());
        for (int i = 0; i < n_levels(); ++i) m_levels[i].copy_to(other[i]);
    }

private:
    static int halved(int size, int times) {
        for (; times > 0; --times) size -= size / 2;
        return size;
    }

    int m_width = 0;
    int m_height = 0;
    std::vector<Image> m_levels;
};

using tic_grey_pyramid = tic_dyadic_pyramid<tic_grey_image>;
using tic_float_pyramid = tic_dyadic_pyramid<tic_float_image>;

/// Fills `pyr` with the image's levels `finest_level` to `n_levels` - 1, reusing its pixels where
/// the size is unchanged. A pyramid that has another number of levels fails a check, and keeps its
/// number. For 8-bit grey, 8-bit colour and float images.
template <class Image>
void tic_build_dyadic_pyramid(const Image& image, int n_levels, int finest_level,
                              tic_dyadic_pyramid<Image>& pyr);

template <class Image>
tic_dyadic_pyramid<Image> tic_make_dyadic_pyramid(const Image& image, int n_levels,
                                                  int finest_level = 0) {
    tic_dyadic_pyramid<Image> pyr;
    tic_build_dyadic_pyramid(image, n_levels, finest_level, pyr);
    return pyr;
}

/// Reduces in floats, so that rounding does not add up from level to level.
tic_dyadic_pyramid<tic_ushort_image> tic_make_dyadic_pyramid_16u(const tic_ushort_image& image,
                                                                 int n_levels,
                                                                 int finest_level = 0);
