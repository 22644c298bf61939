#pragma once

#include <map>
#include <optional>

#include "capture/tracking/patch/btt_score_map.h"
#include "capture/tracking/patch/btt_tracker.h"

/// The patch tracker, with its single steps open to callers. Outputs that are null are not written.
class btt_tracker_impl final : public btt_tracker {
public:
    void release() override { delete this; }
    void set_min_score(double score) override { _min_score = score; }
    void set_use_rotation(bool use) override { _use_rotation = use; }
    void set_angle_step(int step) override { _angle_step = std::max(step, 1); }
    void set_callback(btt_tracker_callback* callback) override { _callback = callback; }
    void set_last_frame(int frame) override { _last_frame = frame; }
    void set_progress(int done, int total) override;
    int get_progress() override { return _progress_done; }
    btt_status& add_exemplar(btt_status& status, int frame, double x, double y, int half_width,
                             int half_height) override;
    btt_status& track(btt_status& status, int search_half_width, int search_half_height,
                      int angle_range) override;
    std::size_t num_results() override { return _results.size(); }
    btt_result get_result(int i) override { return _results.at(i); }
    void set_position(double x, double y) override;

    void add_exemplar(btt_exemplar exemplar) { _exemplars.push_back(std::move(exemplar)); }

    /// The patch needs a spare column to its right and a spare row below.
    btt_status& make_exemplar(btt_status& status, int frame, double x, double y, int half_width,
                              int half_height, btt_exemplar& exemplar);

    /// Searches `image`, or the host's frame when that is empty. The window is cut to the frame.
    /// The best score is written even when it is below the minimum.
    btt_status& search_frame(btt_status& status, int frame, double x, double y,
                             int search_half_width, int search_half_height, double* x_out,
                             double* y_out, double* score_out, const ByteImage& image);

    /// Also tries the first exemplar at the multiples of the angle step within `angle_range`
    /// degrees of `angle`. The window must lie inside the frame, and the peak inside the window.
    btt_status& search_frame_rotated(btt_status& status, int frame, double x, double y,
                                     double angle, int search_half_width, int search_half_height,
                                     double angle_range, double* x_out, double* y_out,
                                     double* angle_out, double* score_out);

private:
    struct window;

    btt_extents exemplar_extents() const;
    window search_window(int x, int y, int search_half_width, int search_half_height) const;
    window frame_window(int frame) const;
    /// The region goes back to the host with the last view of it.
    std::optional<ByteImage> fetch(int frame, const window& region) const;
    /// The part of a search image over which one exemplar meets the same centres as all others.
    ByteImage view_for(const btt_exemplar& exemplar, const ByteImage& search_image) const;
    tnl_matrix score_map(int frame, const ByteImage& search_image) const;
    /// Null when the first exemplar's frame cannot be read.
    const btt_exemplar* rotated_exemplar(int degrees);
    btt_status report(int frame, const tnl_vector_2& position, double score, double* x_out,
                      double* y_out);
    /// The last frame that `track` searches.
    std::int64_t final_frame() const;

    std::vector<btt_exemplar> _exemplars;
    std::vector<btt_result> _results;
    btt_tracker_callback* _callback = nullptr;
    std::map<int, btt_exemplar> _rotated_exemplars;  ///< By degrees.
    double _min_score = 0.3;
    int _progress_done = 0;
    int _progress_total = 0;
    int _angle_step = 15;
    bool _use_rotation = false;
    int _last_frame = -1;
};
