#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "capture/detection/tor/tor_ring_sampler.h"

struct tor_fitter_params {
    int sample_count = 32;   ///< Points on a ring.
    float min_percent = 98;  ///< The share of them that must show the edge.
};

/// A patch, and how far and how densely rings fill it.
struct tor_patch_geometry {
    explicit tor_patch_geometry(int width = 11, int centre = 5);

    /// Also sets `extent` to the direction's length.
    void set_direction(double x, double y);

    /// Of the rings, from 0 up to `extent`.
    std::vector<double> radii() const;

    int width;
    int centre;
    double dx = 0;
    double dy = 0;
    double extent = 0;
    double ring_step = 0.5;
};

/// What a fitter found. A fit that fails writes only as much as it had learned by then.
struct tor_ring_fit {
    int ring = 0;
    float radius = 0;            ///< The ring's major semi-axis.
    float blobness = 0;          ///< The percentage of the ring that shows the edge.
    float score = 0;             ///< The fall in mean grey level across it.
    std::uint8_t threshold = 0;  ///< The mean grey level on it.
};

/// Decides whether a patch holds a bright blob of one shape about its centre. A fitter serves one
/// caller at a time, and throws std::invalid_argument for a patch of the wrong size.
class tor_circle_fitter_abstract {
public:
    virtual ~tor_circle_fitter_abstract() = default;

    /// Finds the sharpest ring, and passes if `min_percent` of it has an edge of `contrast`.
    virtual bool fit(tor_patch patch, float min_percent, unsigned contrast,
                     tor_ring_fit& result) = 0;

    /// The same at a given ring. From then on, until `min_percent` changes, failing fits too report
    /// their true blobness.
    virtual bool fit_at(tor_patch patch, float min_percent, unsigned contrast, int ring,
                        tor_ring_fit& result) = 0;
};

/// What the bilinear fitters share: concentric rings of one shape, and the test of an edge on them.
class tor_ring_fitter : public tor_circle_fitter_abstract {
public:
    const tor_ring_set& rings() const { return _rings; }

    /// The rings' major semi-axes.
    const std::vector<double>& radii() const { return _radii; }
    double axis_ratio() const { return _axis_ratio; }

    /// Of the major axis, in radians from the x axis towards the y axis.
    double orientation() const { return _orientation; }

protected:
    tor_ring_fitter(const tor_patch_geometry& geometry, const tor_fitter_params& params,
                    double orientation, double axis_ratio, bool folded);

    void begin_fit(tor_patch patch, float min_percent);
    void begin_fit_at(tor_patch patch, float min_percent);

    /// From radius 2 up to the last ring that has two more outside it.
    bool is_usable(int ring) const;
    bool test_edge(tor_patch patch, const tor_ring_edge& edge, unsigned contrast,
                   tor_ring_fit& result) const;

    tor_patch_geometry _geometry;
    tor_ring_sampler _sampler;

private:
    int failures_allowed(float rounding) const;

    tor_fitter_params _params;
    double _orientation;
    double _axis_ratio;
    std::vector<double> _radii;
    tor_ring_set _rings;
    int _allowed_failures;
};

/// Fits circles. It takes its profile of the patch folded by the symmetries of the square.
class tor_circle_fitter_bilinear : public tor_ring_fitter {
public:
    /// Throws std::invalid_argument unless the rings, which reach `centre`, fit into the patch.
    tor_circle_fitter_bilinear(int width, int centre, const tor_fitter_params& params);
    explicit tor_circle_fitter_bilinear(const tor_fitter_params& params);

    bool fit(tor_patch patch, float min_percent, unsigned contrast, tor_ring_fit& result) override;
    bool fit_at(tor_patch patch, float min_percent, unsigned contrast, int ring,
                tor_ring_fit& result) override;

private:
    void build_symmetry_groups();
    tor_patch fold(tor_patch patch);

    /// For each pixel of the octant, itself and then its mirror images.
    std::vector<std::vector<int>> _symmetry_groups;
    std::vector<float> _folded;
};

/// Fits ellipses of one orientation and axis ratio in an 11 x 11 patch.
class tor_ellipse_fitter_bilinear : public tor_ring_fitter {
public:
    tor_ellipse_fitter_bilinear(const tor_fitter_params& params, int degrees, double axis_ratio);

    bool fit(tor_patch patch, float min_percent, unsigned contrast, tor_ring_fit& result) override;

    /// Also demands that the mean falls by `contrast` across the ring.
    bool fit_at(tor_patch patch, float min_percent, unsigned contrast, int ring,
                tor_ring_fit& result) override;
};

using tor_fitter_list = std::vector<std::shared_ptr<tor_ring_fitter>>;

/// Appends the detector's fitters: a circle, then 3:1 ellipses at 0, 45, 90 and 135 degrees.
void tor_make_fitters(tor_fitter_list& fitters, unsigned min_percent, int sample_count, int width,
                      int centre);
