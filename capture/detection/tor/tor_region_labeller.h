#pragma once

#include <optional>
#include <vector>

#include "capture/detection/tor/tor_types.h"
#include "libs/imagecore/tic_image.h"

/// The columns `first` <= j < `second` of one row of a window.
struct tor_row_span {
    int first = 0;
    int second = 0;

    bool operator==(const tor_row_span&) const = default;
};

/// The part of a window that is examined, row by row.
using tor_row_spans = std::vector<tor_row_span>;

/// The outcome of a centroid test, in the window's coordinates.
struct tor_region {
    bool passed = false;
    std::optional<tor_point> centroid;  ///< Also present when only the moments were degenerate.
    int pixel_count = 0;
    tor_shape shape;  ///< These two are measured by a passing test with moments.
    tor_axes axes;
};

/// Finds the 8-connected blob at the centre of a square window, and measures it with each pixel
/// weighted by how far it lies beyond a threshold. It serves one caller at a time.
class tor_region_labeller {
public:
    /// A window that needs `max_labels` labels is too cluttered, and fails.
    tor_region_labeller(int size, int centre_x, int centre_y, int max_labels);

    /// Multiplies the constructor's four numbers.
    void rescale(int factor);

    int size() const { return _size; }
    tor_point centre() const { return {1.0f * _centre_x, 1.0f * _centre_y}; }

    /// Prints the steps of each test on the standard error stream.
    void set_debug(bool debug) { _debug = debug; }

    /// Tests the window whose corner is (x0, y0). One that leaves the image fails.
    tor_region test(const ByteImage& image, int x0, int y0, const tor_row_spans& spans,
                    tor_polarity polarity, std::uint8_t threshold, bool with_moments);

    /// The label that the last test gave a pixel of its window; 0 for none.
    int label(int x, int y) const { return _labels[label_index(x, y)]; }

private:
    struct pixel {
        int x;
        int y;
        float weight;
    };

    /// The labels have an empty row above them and an empty column on either side.
    int label_index(int x, int y) const { return (y + 1) * (_size + 2) + x + 1; }

    void collect_pixels(const ByteImage& image, int x0, int y0, const tor_row_spans& spans,
                        tor_polarity polarity, int threshold);
    int label_pixels();
    void map_equivalents_of(int label);
    tor_point centroid() const;
    bool measure_shape(tor_region& region) const;
    void print_debug(const char* name, const std::vector<int>& values) const;

    int _size;
    int _centre_x;
    int _centre_y;
    int _max_labels;
    bool _debug = false;
    std::vector<pixel> _pixels;  ///< Those beyond the threshold; in the end, the blob's.
    std::vector<int> _labels;
    std::vector<int> _equivalences;  ///< A square matrix over the labels from 1.
    std::vector<int> _label_map;     ///< Non-zero for the blob's labels.
};
