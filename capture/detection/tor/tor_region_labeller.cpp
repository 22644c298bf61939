/*
 * Isolates the blob under the centre of a window and measures its centroid and, on request, its
 * ellipse. A test collects the pixels beyond the threshold in raster order, labels them in one
 * pass while noting which labels touch, then keeps just the pixels whose label is connected to the
 * centre's. The pixel list, labels and equivalences are members reused by each test, so the steps
 * must run in that order, and label() answers for the latest window that lay inside the image.
 */
#include "capture/detection/tor/tor_region_labeller.h"

#include <cmath>
#include <iostream>

#include "libs/numerics/tnl_symmetric_eigensystem.h"

namespace {

constexpr char kDebugPrefix[] = "labeller debug :  ";

}  // namespace

tor_region_labeller::tor_region_labeller(int size, int centre_x, int centre_y, int max_labels)
    : _size(size), _centre_x(centre_x), _centre_y(centre_y), _max_labels(max_labels) {
    if (std::min(centre_x, centre_y) < 0 || std::max(centre_x, centre_y) >= size ||
        max_labels < 1) {
        throw std::invalid_argument("tor_region_labeller: invalid window");
    }
    _pixels.reserve(size * size);
    _labels.resize((size + 1) * (size + 2));
    _equivalences.resize(max_labels * max_labels);
}

void tor_region_labeller::rescale(int factor) {
    // The new window is complete before it replaces this one, so a factor below 1 throws and
    // changes nothing. The labels of the last test are lost.
    tor_region_labeller scaled(_size * factor, _centre_x * factor, _centre_y * factor,
                               _max_labels * factor);
    scaled.set_debug(_debug);
    *this = std::move(scaled);
}

tor_region tor_region_labeller::test(const ByteImage& image, int x0, int y0,
                                     const tor_row_spans& spans, tor_polarity polarity,
                                     std::uint8_t threshold, bool with_moments) {
    if (x0 < 0 || y0 < 0 || x0 > image.width() - _size || y0 > image.height() - _size) return {};
    std::ranges::fill(_labels, 0);
    std::ranges::fill(_equivalences, 0);
    collect_pixels(image, x0, y0, spans, polarity, threshold);

    print_debug("eq_map", _equivalences);
    const int label_count = label_pixels();
    if (_debug) {
        std::cerr << kDebugPrefix << "n_labels " << label_count << '\n'
                  << kDebugPrefix << "is_merge " << std::ranges::max(_equivalences) << '\n';
    }
    print_debug("eq_map", _equivalences);
    const int centre_label = label(_centre_x, _centre_y);
    // Past this point the centre pixel itself belongs to the blob, so the list is not empty and
    // its total weight is positive.
    if (label_count < 0 || centre_label == 0) return {};

    map_equivalents_of(centre_label);
    print_debug("label_map", _label_map);
    std::erase_if(_pixels, [&](const pixel& p) { return _label_map[label(p.x, p.y)] == 0; });

    tor_region region{.centroid = centroid(), .pixel_count = static_cast<int>(_pixels.size())};
    if (_debug) {
        std::cerr << kDebugPrefix << "centroid (" << region.centroid->x << ' ' << region.centroid->y
                  << ")\n";
    }
    // With degenerate moments the region fails but keeps its centroid and pixel count.
    region.passed = !with_moments || measure_shape(region);
    return region;
}

void tor_region_labeller::collect_pixels(const ByteImage& image, int x0, int y0,
                                         const tor_row_spans& spans, tor_polarity polarity,
                                         int threshold) {
    _pixels.clear();
    for (int y = 0; y < std::min<int>(_size, spans.size()); ++y) {
        for (int x = std::max(spans[y].first, 0); x < std::min(spans[y].second, _size); ++x) {
            // A pixel equal to the threshold is left out: at threshold 90, an oriented level of
            // 100 weighs 10 and one of 90 is skipped.
            const int weight = tor_oriented(image(x0 + x, y0 + y), polarity) - threshold;
            if (weight > 0) _pixels.push_back({x, y, static_cast<float>(weight)});
        }
    }
}

/// Returns the number of labels, or -1 when they ran out.
int tor_region_labeller::label_pixels() {
    int count = 0;
    for (const auto& [x, y, weight] : _pixels) {
        int own = 0;
        // In raster order these four are the neighbours already labelled. The empty border of the
        // label array lets edge pixels ask for them without a range check.
        for (const int other :
             {label(x + 1, y - 1), label(x - 1, y - 1), label(x, y - 1), label(x - 1, y)}) {
            if (own == 0) own = other;
            if (other == 0 || other == own) continue;
            // Two labels meet at this pixel. Both directions are stored, so the matrix stays
            // symmetric and can be followed from either label.
            _equivalences[(own - 1) * _max_labels + other - 1] = 1;
            _equivalences[(other - 1) * _max_labels + own - 1] = 1;
        }
        if (own == 0) own = ++count;
        // The limit itself is never written as a label: with a maximum of 4, labels 1 to 3 may be
        // used, and the fourth ends the test.
        if (count >= _max_labels) return -1;
        _labels[label_index(x, y)] = own;
    }
    return count;
}

void tor_region_labeller::map_equivalents_of(int label) {
    _label_map.assign(_max_labels + 1, 0);
    _label_map[label] = label;
    // Sweeps until nothing is added, to follow chains: if 1 touches 3 and 3 touches 2, label 1
    // brings in 3, which brings in 2. Each repeat needs a new label, so the loop ends.
    for (bool grew = true; grew;) {
        grew = false;
        for (int a = 1; a <= _max_labels; ++a) {
            for (int b = 1; _label_map[a] && b <= _max_labels; ++b) {
                if (_label_map[b] || !_equivalences[(a - 1) * _max_labels + b - 1]) continue;
                _label_map[b] = label;
                grew = true;
            }
        }
    }
}

tor_point tor_region_labeller::centroid() const {
    float total = 0;
    tor_point sum;
    for (const auto& [x, y, weight] : _pixels) {
        total += weight;
        sum.x += weight * x;
        sum.y += weight * y;
    }
    return {sum.x * (1 / total), sum.y * (1 / total)};
}

bool tor_region_labeller::measure_shape(tor_region& region) const {
    using eigensystem = tnl_symmetric_eigensystem_fixed<float, 2>;
    eigensystem::matrix moments = eigensystem::matrix::Zero();
    float total = 0;
    for (const auto& [x, y, weight] : _pixels) {
        const eigensystem::vector offset(x - region.centroid->x, y - region.centroid->y);
        moments += weight * offset * offset.transpose();
        total += weight;
    }
    moments /= total;
    // A single pixel or a straight line of pixels has no area, so its determinant is about 0 and
    // no ellipse can be drawn from it.
    if (moments(0, 0) * moments(1, 1) - moments(0, 1) * moments(0, 1) < 1e-6f) return false;

    const eigensystem eigen(moments);
    const eigensystem::matrix root = eigen.square_root();
    // A uniform ellipse has a variance of a quarter of its squared semi-axis. A disc of radius 6
    // has variance 9 and root 3, so the shape gets 6 on its diagonal, and maps the unit circle
    // onto the outline, while the axes get the full length 12.
    region.shape = {2 * root(0, 0), 2 * root(1, 1), 2 * root(1, 0)};
    region.axes = {4 * std::sqrt(std::abs(eigen.D[0])), 4 * std::sqrt(eigen.D[1]),
                   std::atan2(eigen.V(1, 0), eigen.V(0, 0))};
    return true;
}

void tor_region_labeller::print_debug(const char* name, const std::vector<int>& values) const {
    if (!_debug) return;
    std::cerr << kDebugPrefix << name << ' ';
    for (const int value : values) std::cerr << value << ' ';
    std::cerr << '\n';
}
