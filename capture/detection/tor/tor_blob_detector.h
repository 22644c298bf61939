#pragma once

#include <optional>
#include <string>
#include <vector>

#include "capture/detection/common/BorderTest.h"
#include "capture/detection/tor/tor_blob_detector_params.h"
#include "capture/detection/tor/tor_diagnostics.h"
#include "capture/detection/tor/tor_nonmax_suppressor.h"
#include "capture/detection/tor/tor_pyramid.h"
#include "capture/detection/tor/tor_statistics.h"
#include "capture/detection/tor/tor_templates.h"

class tor_blob_detector_abstract {
public:
    virtual ~tor_blob_detector_abstract() = default;

    /// Appends the bright blobs of the image's first plane, and then the dark ones.
    virtual void compute(const ByteImage& image, std::vector<tor_point>& centres,
                         std::vector<tor_shape>& triples) = 0;
    virtual void set_params(const tor_blob_detector_params& params) = 0;

    /// Prints the argument, not the detector's own settings, on the standard output.
    virtual void print_params(const tor_blob_detector_params& params) const = 0;
};

/// Finds round and elliptic markers without a trained model. One thread at a time may use it.
///
/// On each level of a pyramid, stage I keeps the 11 x 11 windows whose centre stands out from their
/// border, and stage II lets ring fitters confirm a blob in them. The strongest answer of each blob
/// is then measured on a finer level. A blob whose window there leaves the image is lost.
class tor_blob_detector : public tor_blob_detector_abstract {
public:
    /// Blobs are measured `levels_down` levels below the one they were found on; from 0 to 6, or
    /// std::invalid_argument is thrown.
    tor_blob_detector(const tor_blob_detector_params& params, int levels_down);
    tor_blob_detector(const tor_blob_detector&) = delete;  ///< Images share their pixels.
    tor_blob_detector& operator=(const tor_blob_detector&) = delete;

    void compute(const ByteImage& image, std::vector<tor_point>& centres,
                 std::vector<tor_shape>& triples) override;
    void set_params(const tor_blob_detector_params& params) override;
    void print_params(const tor_blob_detector_params& params) const override;

    /// All that the last `compute` found, whole and field by field.
    const std::vector<tor_blob>& blobs() const { return _blobs; }
    std::vector<float> scores() const;
    std::vector<tor_fit_indices> fit_indices() const;
    std::vector<int> polarities() const;  ///< 1 for bright, 0 for dark.
    std::vector<tor_axes> shapes() const;

    // Aids for developers

    void set_debug_paths(tor_debug_paths paths) { _paths = std::move(paths); }

    /// Tries a patch such as `dump_candidates` writes as a dark blob. `status` is "Success" or
    /// names the step that failed, and `value` is the blobness, or -1 before stage II has passed.
    bool classify_patch(const ByteImage& patch, std::string& status, float& value);

    /// Saves a PNG of each survivor of the last pass, whose image must still exist. Those on a zero
    /// of `mask` go to the folder "FP", as false positives.
    void dump_candidates(const ByteImage* mask = nullptr);

    /// A pass that prints the statistics of each survivor's window border instead of measuring it.
    /// Its triples hold a hundredth of that border's variance.
    void border_statistics_pass(const ByteImage& image, tor_polarity polarity,
                                std::vector<tor_point>& centres, std::vector<tor_shape>& triples);

private:
    enum class stage2_outcome {
        passed = 0,
        failed_tests = 2,
        no_edge = 3,
        radius_out_of_range = 4,
        failed_centroid = 5,
    };

    /// A survivor while it is measured, in pixels of the level that this is done on.
    struct refinement {
        int level;
        int step;  ///< How many levels below the survivor's that is.
        Blob::WindowOffset window;
        tor_blob blob;
    };

    // The order of the stages: tor_blob_detector.cpp
    void run_pass(const ByteImage& image, tor_polarity polarity);
    const std::vector<tor_stage2_hit>& search(const ByteImage& image, tor_polarity polarity);
    void search_level(int level, tor_polarity polarity);

    // Candidates: tor_stages.cpp
    Blob::BorderTest stage1_test(tor_polarity polarity) const;
    void stage1(const ByteImage& image, tor_polarity polarity);
    stage2_outcome stage2(const ByteImage& image, Blob::WindowOffset window, int scale, int level,
                          tor_polarity polarity);
    std::optional<int> choose_fitter(tor_patch patch, tor_ring_fit& best);

    // Measurement: tor_final_stage.cpp
    std::optional<tor_blob> finish(const tor_stage2_hit& hit, tor_polarity polarity);
    refinement begin_refinement(const tor_stage2_hit& hit, tor_polarity polarity) const;
    tor_region test_centroid(const refinement& state, std::uint8_t threshold);
    bool check_ring(refinement& state);

    // tor_diagnostics.cpp
    bool passes_stage1(const ByteImage& window);
    static const char* failure_name(stage2_outcome outcome);

    tor_blob_detector_params _params;
    int _levels_down;
    tor_fitter_list _fitters;
    std::vector<tor_region_labeller> _labellers;
    tor_level_templates _templates;

    tor_pyramid _pyramid;
    std::vector<Blob::WindowOffset> _windows;  ///< What stage I left of the current level.
    std::vector<tor_stage2_hit> _hits;         ///< What stage II left of the current pass.
    tor_nonmax_suppressor _suppressor;
    std::vector<tor_blob> _blobs;

    tor_stage_timer _timer;
    tor_debug_paths _paths;
    std::uint64_t _dump_count = 0;
};
