#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

enum btt_status : int {
    BTT_SCORE_BELOW_MINIMUM = 0,
    BTT_EXEMPLAR_OUTSIDE_IMAGE = 1,
    BTT_SEARCH_WINDOW_OUTSIDE_IMAGE = 2,
    BTT_BEST_ON_SEARCH_WINDOW_EDGE = 3,  ///< Only in a search over rotations.
    BTT_STOPPED = 4,
    BTT_NO_IMAGE = 5,
    BTT_OK = 6,
};

struct btt_result {
    int frame = 0;
    double x = 0;
    double y = 0;
    double score = 0;  ///< The normalised cross-correlation.
};

/// A region of a frame that the host lends to the tracker: rows of `width` bytes, back to back.
class btt_tracker_image {
public:
    virtual ~btt_tracker_image() = default;

    /// Called once, when the tracker is done with the region.
    virtual void release() {}

    int width = 0;
    int height = 0;
    int planes = 0;
    std::uint8_t* pixels = nullptr;
};

/// The host's side: it supplies pixels, and hears of every position found.
class btt_tracker_callback {
public:
    virtual ~btt_tracker_callback() = default;

    virtual void progress(int frame, int done, int total) = 0;
    virtual void image_size(int frame, int& width, int& height) = 0;
    virtual int last_frame() = 0;
    /// Null when the frame cannot be read.
    virtual btt_tracker_image* get_image(int frame, int x0, int y0, int width, int height) = 0;
    virtual bool should_stop() = 0;

    void add_result(int frame, double x, double y, double score) {
        _results.push_back({frame, x, y, score});
    }
    std::size_t num_results() const { return _results.size(); }
    btt_result get_result(int i) const { return _results.at(i); }

private:
    std::vector<btt_result> _results;
};

/// Follows a patch of grey levels, the exemplar, through the frames of one camera by normalised
/// cross-correlation. With two exemplars it blends from the first one's frame to the second's.
class btt_tracker {
public:
    virtual ~btt_tracker() = default;

    /// Deletes the tracker.
    virtual void release() = 0;

    virtual void set_min_score(double score) = 0;
    virtual void set_use_rotation(bool use) = 0;
    /// In degrees; at least 1.
    virtual void set_angle_step(int step) = 0;
    /// Borrowed. Without a callback, whatever needs one gives `BTT_NO_IMAGE`.
    virtual void set_callback(btt_tracker_callback* callback) = 0;
    /// The last frame to track; -1 for the one before the second exemplar's, or else the host's.
    virtual void set_last_frame(int frame) = 0;
    virtual void set_progress(int done, int total) = 0;
    virtual int get_progress() = 0;

    virtual btt_status& add_exemplar(btt_status& status, int frame, double x, double y,
                                     int half_width, int half_height) = 0;

    /// Searches the frames after the first exemplar's, each around where a steady motion would put
    /// the patch, until one fails. `angle_range` is in degrees to either side.
    virtual btt_status& track(btt_status& status, int search_half_width, int search_half_height,
                              int angle_range) = 0;

    /// Of the last `track`.
    virtual std::size_t num_results() = 0;
    virtual btt_result get_result(int i) = 0;

    /// Moves the place from which tracking starts; the patch stays as it was cut.
    virtual void set_position(double x, double y) = 0;
};

/// The caller ends it with `release`.
btt_tracker* btt_create_tracker();
