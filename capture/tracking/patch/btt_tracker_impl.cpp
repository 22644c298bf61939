/*
 * Cuts patches out of frames that the host lends, then looks for them frame by frame near a
 * predicted position. Each search turns a window of pixels into a map of scores, takes its peak
 * and adds the peak's place to the origin of the allowed centres. Tracking chains these searches,
 * each starting from the results of the one before, and ends at the first status other than
 * BTT_OK. The searches need an exemplar and a callback to be set first, and the host can stop them
 * between steps.
 */
#include "capture/tracking/patch/btt_tracker_impl.h"

#include "capture/tracking/patch/Pixels.h"

using Fenra::ToPixel;

/// A rectangle of pixels that includes all four of its edges.
struct btt_tracker_impl::window {
    int left;
    int top;
    int right;
    int bottom;

    // Both edges count: left = 3 and right = 5 make 3 columns.
    int width() const { return right - left + 1; }
    int height() const { return bottom - top + 1; }

    window cut_to(const window& other) const {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
                std::min(bottom, other.bottom)};
    }
    bool lies_in(const window& other) const { return cut_to(other) == *this; }
    /// Where the centre of a patch with these extents may be.
    window centres(const btt_extents& reach) const {
        // A window from 0 to 99 and a reach of 10 on both sides leave centres 10 to 89. Those 80
        // columns are also the columns of the score map for a patch 21 wide, so a peak's column
        // plus this left edge is the column of the patch's centre.
        return {left + reach.left, top + reach.top, right - reach.right, bottom - reach.bottom};
    }
    bool empty() const { return width() < 1 || height() < 1; }
    tnl_vector_2 origin() const { return tnl_vector_2(left, top); }

    bool operator==(const window&) const = default;
};

namespace {

void put(double* out, double value) {
    if (out) *out = value;
}

}  // namespace

btt_tracker* btt_create_tracker() {
    return new btt_tracker_impl;
}

void btt_tracker_impl::set_progress(int done, int total) {
    _progress_done = done;
    _progress_total = total;
}

// Changes only x and y. The pixel corner and centre stay, so extents() still gives the same reach.
void btt_tracker_impl::set_position(double x, double y) {
    if (_exemplars.empty()) return;
    _exemplars.front().x = x;
    _exemplars.front().y = y;
}

btt_status& btt_tracker_impl::add_exemplar(btt_status& status, int frame, double x, double y,
                                           int half_width, int half_height) {
    btt_exemplar exemplar;
    // Only a patch that was read in full joins the list; on failure the list stays as it was.
    if (make_exemplar(status, frame, x, y, half_width, half_height, exemplar) == BTT_OK) {
        add_exemplar(std::move(exemplar));
    }
    return status;
}

btt_status& btt_tracker_impl::make_exemplar(btt_status& status, int frame, double x, double y,
                                            int half_width, int half_height,
                                            btt_exemplar& exemplar) {
    if (!_callback) return status = BTT_NO_IMAGE;
    const int cx = ToPixel(x), cy = ToPixel(y);
    // Bounding the half sizes as well keeps the sums and 2 * dx + 1 within an int.
    const int dx = ToPixel(half_width), dy = ToPixel(half_height);
    exemplar = {frame, x, y, cx - dx, cy - dy, cx, cy, 2 * dx + 1, 2 * dy + 1, {}};

    // The extra column and row feed the interpolation. For x = 50.25 and a half width of 10 the
    // patch covers columns 40 to 60, and the region reaches to 61.
    const window needed{cx - dx, cy - dy, cx + dx + 1, cy + dy + 1};
    // A negative half size gives an empty window, which could otherwise pass as lying inside the
    // frame.
    if (needed.empty() || !needed.lies_in(frame_window(frame))) {
        return status = BTT_EXEMPLAR_OUTSIDE_IMAGE;
    }
    const auto region = fetch(frame, needed);
    if (!region || region->empty()) return status = BTT_NO_IMAGE;
    exemplar.sample(*region);
    return status = BTT_OK;
}

btt_status& btt_tracker_impl::search_frame(btt_status& status, int frame, double x, double y,
                                           int search_half_width, int search_half_height,
                                           double* x_out, double* y_out, double* score_out,
                                           const ByteImage& image) {
    if (_exemplars.empty()) return status = BTT_SCORE_BELOW_MINIMUM;
    if (!_callback) return status = BTT_NO_IMAGE;
    if (_callback->should_stop()) return status = BTT_STOPPED;

    const window whole =
        image.empty() ? frame_window(frame) : window{0, 0, image.width() - 1, image.height() - 1};
    // Near a border the window shrinks instead of failing. For x = 15, a half width of 10 and a
    // reach of 10, columns -5 to 35 become 0 to 35, which leaves centres 10 to 25.
    const window area =
        search_window(ToPixel(x), ToPixel(y), search_half_width, search_half_height).cut_to(whole);
    const window centres = area.centres(exemplar_extents());
    if (centres.empty()) return status = BTT_SEARCH_WINDOW_OUTSIDE_IMAGE;
    if (_callback->should_stop()) return status = BTT_STOPPED;

    // A given image is indexed in frame coordinates, so the same window applies to it without a
    // shift.
    const auto pixels =
        image.empty() ? fetch(frame, area)
                      : image.view_if_inside(area.left, area.top, area.width(), area.height());
    if (!pixels) return status = BTT_NO_IMAGE;
    if (pixels->empty()) return status = BTT_SCORE_BELOW_MINIMUM;
    const tnl_matrix scores = score_map(frame, *pixels);
    if (_callback->should_stop()) return status = BTT_STOPPED;

    const btt_peak peak = best_in_matrix(scores);
    put(score_out, peak.score);
    // An empty map also peaks at 0, which a minimum of 0 or less would let through, so its size is
    // tested too.
    if (scores.size() == 0 || peak.score < _min_score) return status = BTT_SCORE_BELOW_MINIMUM;
    if (_callback->should_stop()) return status = BTT_STOPPED;
    // The exemplar was sampled so that its centre value sits exactly at (x, y), hence a
    // whole-pixel peak needs no correction for the fraction in the exemplar's own position.
    return status = report(frame, centres.origin() + refine_peak(scores, peak), peak.score, x_out,
                           y_out);
}

btt_status& btt_tracker_impl::search_frame_rotated(btt_status& status, int frame, double x,
                                                   double y, double angle, int search_half_width,
                                                   int search_half_height, double angle_range,
                                                   double* x_out, double* y_out, double* angle_out,
                                                   double* score_out) {
    if (_exemplars.empty()) return status = BTT_SCORE_BELOW_MINIMUM;
    if (!_callback) return status = BTT_NO_IMAGE;
    // Rounds to the nearest pixel, where search_frame truncates: 15.7 becomes 16 here and 15
    // there.
    const window area = search_window(ToPixel(std::rint(x)), ToPixel(std::rint(y)),
                                      search_half_width, search_half_height);
    const window centres = area.centres(exemplar_extents());
    // Unlike in search_frame, the window is not cut, so a patch near the border ends the search.
    if (centres.empty() || !area.lies_in(frame_window(frame))) {
        return status = BTT_SEARCH_WINDOW_OUTSIDE_IMAGE;
    }
    const auto pixels = fetch(frame, area);
    if (!pixels) return status = BTT_NO_IMAGE;

    const auto multiple_of_step = [this](double degrees) {
        // Integer division drops toward zero. With a step of 15, an angle of 0 and a range of 37,
        // the bounds are -30 and 30, and five angles are tried.
        return ToPixel(std::rint(degrees)) / _angle_step * _angle_step;
    };
    const double range = std::min(angle_range, 360.0);  // A wider one only repeats itself.
    const int last_angle = multiple_of_step(angle + range);
    // If no score is above 0, the column stays at -1, and the edge test below refuses it even when
    // the minimum is 0 or less.
    btt_peak best{-1, -1, 0};
    tnl_matrix best_scores;
    // The starting angle came in by value, so this does not disturb it even when the caller passes
    // the same variable for both, as track does.
    put(angle_out, -1);
    for (int degrees = multiple_of_step(angle - range); degrees <= last_angle;
         degrees += _angle_step) {
        const btt_exemplar* turned = rotated_exemplar(degrees);
        if (!turned) return status = BTT_NO_IMAGE;
        // The view gives each angle a map over the same centres, so peaks from different angles
        // can be compared and share one origin.
        tnl_matrix scores = btt_score_map_from_sums(*turned, view_for(*turned, *pixels));
        if (const btt_peak peak = best_in_matrix(scores); peak.score > best.score) {
            best = peak;
            best_scores = std::move(scores);
            put(angle_out, degrees);
        }
    }

    if (best.score < _min_score) return status = BTT_SCORE_BELOW_MINIMUM;
    // A peak in the outermost rows or columns may be only the slope of a higher one outside the
    // window. It also lacks the neighbours that refine_peak needs.
    if (best.column <= 0 || best.row <= 0 || best.column == centres.width() - 1 ||
        best.row == centres.height() - 1) {
        return status = BTT_BEST_ON_SEARCH_WINDOW_EDGE;
    }
    put(score_out, best.score);
    return status = report(frame, centres.origin() + refine_peak(best_scores, best), best.score,
                           x_out, y_out);
}

// Results found before a failure remain readable, since the list is cleared only at the start of
// the next call.
btt_status& btt_tracker_impl::track(btt_status& status, int search_half_width,
                                    int search_half_height, int angle_range) {
    _results.clear();
    if (_exemplars.empty()) return status = BTT_OK;
    if (!_callback) return status = BTT_NO_IMAGE;

    const btt_exemplar& first = _exemplars.front();
    tnl_vector_2 previous(first.x, first.y);
    // With no motion known yet, the first search is centred on the exemplar itself.
    tnl_vector_2 expected = previous;
    double angle = 0;
    const std::int64_t last = final_frame();
    for (btt_result found{first.frame}; found.frame < last;) {
        ++found.frame;
        if (_use_rotation) {
            // The angle found here becomes the middle of the next frame's range, so the patch may
            // turn further than angle_range over many frames.
            search_frame_rotated(status, found.frame, expected.x(), expected.y(), angle,
                                 search_half_width, search_half_height, angle_range, &found.x,
                                 &found.y, &angle, &found.score);
        } else {
            search_frame(status, found.frame, expected.x(), expected.y(), search_half_width,
                         search_half_height, &found.x, &found.y, &found.score, {});
        }
        if (status != BTT_OK) return status;

        const tnl_vector_2 position(found.x, found.y);
        // Assumes the last step repeats: after 100 and then 103, the next search is centred on
        // 106.
        expected = 2 * position - previous;
        previous = position;
        _results.push_back(found);
        ++_progress_done;
    }
    return status = BTT_OK;
}

// Needs at least one exemplar, and a callback if there is just one. Exemplars in frames 10 and 20
// give 19, so frames 11 to 19 are searched. With more than two, the first one's frame is returned
// and the loop in track does not run.
std::int64_t btt_tracker_impl::final_frame() const {
    if (_last_frame != -1) return _last_frame;
    if (_exemplars.size() == 1) return _callback->last_frame();
    if (_exemplars.size() == 2) return std::int64_t{_exemplars.back().frame} - 1;
    return _exemplars.front().frame;
}

// Takes the largest reach on each side separately, so that a window made with it has room for
// every exemplar.
btt_extents btt_tracker_impl::exemplar_extents() const {
    btt_extents all;
    for (const btt_exemplar& exemplar : _exemplars) {
        const btt_extents one = exemplar.extents();
        all = {std::max(all.left, one.left), std::max(all.top, one.top),
               std::max(all.right, one.right), std::max(all.bottom, one.bottom)};
    }
    return all;
}

btt_tracker_impl::window btt_tracker_impl::search_window(int x, int y, int search_half_width,
                                                         int search_half_height) const {
    const btt_extents reach = exemplar_extents();
    const int dx = ToPixel(search_half_width), dy = ToPixel(search_half_height);
    // For x = 100, a half width of 20 and a reach of 10 this spans 70 to 130, which leaves the
    // centres 80 to 120.
    return {x - dx - reach.left, y - dy - reach.top, x + dx + reach.right, y + dy + reach.bottom};
}

btt_tracker_impl::window btt_tracker_impl::frame_window(int frame) const {
    // If the host leaves these at zero, the window is empty and no patch lies in it.
    int width = 0, height = 0;
    _callback->image_size(frame, width, height);
    return {0, 0, width - 1, height - 1};
}

std::optional<ByteImage> btt_tracker_impl::fetch(int frame, const window& region) const {
    btt_tracker_image* lent =
        _callback->get_image(frame, region.left, region.top, region.width(), region.height());
    if (!lent) return std::nullopt;
    // Taking ownership before the pixel test means that a region without pixels is released too.
    const std::shared_ptr<btt_tracker_image> owner(lent, [](auto* image) { image->release(); });
    if (!lent->pixels) return ByteImage();
    return ByteImage::strided(lent->width, lent->height, lent->pixels, lent->width, 1, owner)
        .view_if_inside(0, 0, region.width(), region.height());
}

// With a common reach of 10 and an own reach of 6, a search image 61 wide loses 4 columns on each
// side. The patch 13 wide then has 53 - 13 + 1 = 41 places, as many as the patch 21 wide has in
// the full 61.
ByteImage btt_tracker_impl::view_for(const btt_exemplar& exemplar,
                                     const ByteImage& search_image) const {
    const btt_extents all = exemplar_extents();
    const btt_extents own = exemplar.extents();
    const int left = all.left - own.left;
    const int top = all.top - own.top;
    return search_image.view_if_inside(left, top,
                                       search_image.width() - left - (all.right - own.right),
                                       search_image.height() - top - (all.bottom - own.bottom));
}

tnl_matrix btt_tracker_impl::score_map(int frame, const ByteImage& search_image) const {
    if (_exemplars.size() > 2) return {};
    const btt_exemplar& first = _exemplars.front();
    const btt_exemplar& second = _exemplars.back();
    tnl_matrix scores = btt_score_map(first, view_for(first, search_image));
    // True for a single exemplar, which is both first and last. It also keeps the division below
    // from having a zero divisor.
    if (first.frame == second.frame) return scores;

    const tnl_matrix later = btt_score_map(second, view_for(second, search_image));
    // An exemplar that does not fit gives an empty map, which cannot be blended with a full one.
    if (later.size() != scores.size()) return {};
    const double start = first.frame;
    // Between exemplars in frames 10 and 20, frame 13 gives the later one a weight of 0.3.
    const double weight = (frame - start) / (second.frame - start);
    return weight * later + (1 - weight) * scores;
}

// Each angle is sampled once and then kept. A failed read is not stored, so the next call tries
// again. The pointer stays valid as more angles are added, because a map does not move its
// entries.
const btt_exemplar* btt_tracker_impl::rotated_exemplar(int degrees) {
    if (!_rotated_exemplars.contains(degrees)) {
        btt_exemplar turned = _exemplars.front();
        // The whole frame is needed, because the corners of a turned patch reach beyond the
        // upright one.
        const auto image = fetch(turned.frame, frame_window(turned.frame));
        if (!image || image->empty()) return nullptr;
        turned.sample_rotated(*image, degrees);
        _rotated_exemplars.emplace(degrees, std::move(turned));
    }
    return &_rotated_exemplars.at(degrees);
}

btt_status btt_tracker_impl::report(int frame, const tnl_vector_2& position, double score,
                                    double* x_out, double* y_out) {
    put(x_out, position.x());
    put(y_out, position.y());
    _callback->add_result(frame, position.x(), position.y(), score);
    _callback->progress(frame, _progress_done, _progress_total);
    // Asked last, so the outputs and the host already have the position when the answer is to
    // stop.
    return _callback->should_stop() ? BTT_STOPPED : BTT_OK;
}
