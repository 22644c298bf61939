// What the detector offers its developers. Detection itself calls none of it.

#include "capture/detection/tor/tor_diagnostics.h"

#include <png.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <numeric>

#include "capture/detection/tor/tor_blob_detector.h"
#include "libs/diagnostics/Log.h"

namespace {

/// A dumped or classified patch is a window with this many pixels around it.
constexpr int kPatchMargin = 2;
// With 11 x 11 windows this is 15, the window side plus 2 pixels on each of the two sides.
constexpr int kPatchSide = Blob::kWindowSide + 2 * kPatchMargin;

// Fails softly: an error while creating the folder is ignored here, because the write that follows
// then fails as well and logs the path.
void save_png(const ByteImage& image, const std::filesystem::path& path) {
    std::error_code ignored;
    std::filesystem::create_directories(path.parent_path(), ignored);
    png_image png{.version = PNG_IMAGE_VERSION,
                  .width = static_cast<png_uint_32>(image.width()),
                  .height = static_cast<png_uint_32>(image.height()),
                  .format = PNG_FORMAT_GRAY};
    // The row stride of 0 tells libpng that rows follow one another without gaps, so a view into a
    // larger image is cloned first. The clone is a temporary that lives until the call has
    // returned, which keeps its row pointer valid.
    if (!png_image_write_to_file(&png, path.c_str(), 0, image.clone().row(0), 0, nullptr)) {
        VANTRACE_WARN("tor", "Cannot write %s", path.string());
    }
}

/// By how much the border pixels of a hit's window exceed its centre, where that is over `margin`.
std::vector<double> border_excesses(const ByteImage& level, const tor_stage2_hit& hit, int centre,
                                    int margin) {
    std::vector<double> excesses;
    for (const auto& group : Blob::kBorderGroups) {
        for (const auto [x, y] : group) {
            // The offsets in the border groups count from the window's top left corner, which the
            // hit stores in pixels of its own level.
            const int excess = level(hit.window_column + x, hit.window_row + y) - centre;
            if (excess > margin) excesses.push_back(excess);
        }
    }
    return excesses;
}

/// Zeros for no values.
std::pair<double, double> mean_and_variance(const std::vector<double>& values) {
    // Counting no values as one avoids a division by zero and yields {0, 0}. The variance divides
    // by the full count: for 31 and 35 the mean is 33 and the variance (4 + 4) / 2 = 4.
    const double count = std::max<double>(values.size(), 1);
    const double mean = std::accumulate(values.begin(), values.end(), 0.0) / count;
    double squares = 0;
    for (const double value : values) squares += (value - mean) * (value - mean);
    return {mean, squares / count};
}

}  // namespace

tor_debug_paths::tor_debug_paths() {
    std::error_code error;
    // The overload with an error code reports failure through it instead of throwing, so a missing
    // temporary directory leads to "/tmp" and not to an exception in a constructor that serves as
    // a default argument.
    std::filesystem::path root = std::filesystem::temp_directory_path(error);
    if (error) root = "/tmp";
    statistics_prefix = root / "tmp";
    dump_directory = root / "blobs";
    patch_file = root / "subimage.txt";
    ring_directory = root / "ellipses";
}

void tor_self_test(tor_circle_fitter_abstract& fitter, const tor_debug_paths& paths) {
    std::ifstream file(paths.patch_file);
    if (!file) {
        std::cerr << "Unable to open file: " << paths.patch_file << std::endl;
        return;
    }
    // Numbers are read with a decimal point, whatever global locale the program has set.
    file.imbue(std::locale::classic());
    float rows = 0;
    float columns = 0;
    file >> rows >> columns;
    std::vector<float> patch;
    // The size is tested before the next read, so nothing after the announced rows * columns
    // values is consumed. Reading also ends at the first text that is not a number; the shorter
    // patch is then refused by the fitter's size check, whose exception is caught below.
    for (float value; patch.size() < rows * columns && file >> value;) patch.push_back(value);

    tor_ring_fit fit;
    try {
        // Asks for 80 percent of the samples at a contrast of 20. The result is printed whether or
        // not the fitter accepts the patch.
        fitter.fit(patch, 80, 20, fit);
    } catch (const std::invalid_argument& error) {
        std::cerr << paths.patch_file << ": " << error.what() << std::endl;
        return;
    }
    std::cout << "radii = " << fit.radius << " detection score = " << fit.score
              << " blobness = " << fit.blobness << " bw_thresh = " << int{fit.threshold}
              << std::endl;
}

void tor_self_test(tor_ellipse_fitter_bilinear& fitter, int number, const tor_debug_paths& paths) {
    std::ofstream file(Vantrace::Format("%s/ellipse%d.txt", paths.ring_directory, number));
    for (std::size_t ring = 0; ring < fitter.rings().size(); ++ring) {
        for (const auto& [x, y] : fitter.rings()[ring]) {
            // Each line holds x, y and the index of the ring, so that a plot can tell the rings
            // apart.
            file << Vantrace::Format(" %f %f %f \n", x, y, static_cast<double>(ring));
        }
    }
    // Passing the paths as the second argument selects the overload for the abstract fitter, so
    // this is no recursion.
    tor_self_test(fitter, paths);
}

void tor_blob_detector::print_params(const tor_blob_detector_params& params) const {
    const auto print = [](std::string name, auto value) {
        // Padding to 23 characters lines up the equals signs. The longest name in use,
        // "remove_false_positives", has 22; one of more than 23 would be cut.
        name.resize(23, ' ');
        std::cout << ' ' << name << "= " << value << std::endl;
    };
    const auto print_flag = [&](const char* name, bool set) {
        print(name, set ? "true" : "false");
    };
    const std::string rule(65, '*');
    std::cout << rule << std::endl;
    // Radii are printed as diameters, so the defaults 2 and 16 appear as 4 and 32. The settings
    // skip_circle_model, disable_cull and disable_optimize are not printed.
    print("min_diameter", 2 * params.min_radius);
    print("max_diameter", 2 * params.max_radius);
    print("s1_grey_thresh", params.s1_grey_thresh);
    print("s1_pass_percentage", params.s1_pass_percentage);
    print("s2_grey_thresh", params.s2_grey_thresh);
    print("s2_pass_percentage", params.s2_pass_percentage);
    print("s3_grey_thresh", params.s3_grey_thresh);
    print("s3_pass_percentage", params.s3_pass_percentage);
    print_flag("verbose", params.verbose);
    print_flag("find_black_blobs", params.find_black_blobs);
    print_flag("find_white_blobs", params.find_white_blobs);
    print_flag("ellipse_fitter", params.ellipse_fitter);
    print_flag("remove_false_positives", params.remove_false_positives);
    print_flag("suppress_nonmaxima", params.suppress_nonmaxima);
    print_flag("best_thresh", params.best_thresh);
    print_flag("lowpass_filter", params.lowpass_filter);
    std::cout << rule << std::endl;
}

// Runs the stages by hand on the one window amid the patch, and replaces the detector's pyramid,
// hits and survivors on the way. A wider patch is first brought down to the level where its width
// is at most 15: 60 becomes 30 and then 15, which is level 2.
bool tor_blob_detector::classify_patch(const ByteImage& patch, std::string& status, float& value) {
    value = -1;
    int level = 0;
    while (patch.width() >> level > kPatchSide) ++level;
    // Hits and survivors of an earlier pass belong to the pyramid that is about to be replaced.
    // Clearing them also makes the hit that stage II may add the only one in the list.
    _hits.clear();
    _suppressor.suppress(_hits, false);
    _pyramid.build(patch, level, false);
    const ByteImage window = _pyramid[level].view_if_inside(kPatchMargin, kPatchMargin,
                                                            Blob::kWindowSide, Blob::kWindowSide);
    if (window.empty()) VANTRACE_WARN("tor", "Warning: unexpected input image size");
    if (window.empty() || !passes_stage1(window)) {
        status = "stage1";
        return false;
    }

    // The failure name is null when stage II has passed, so the branch is taken for failures only.
    if (const char* failure = failure_name(
            stage2(_pyramid[level], {kPatchMargin, kPatchMargin}, 1, level, tor_polarity::dark))) {
        status = failure;
        return false;
    }
    // From here on `value` holds the blobness, even if the measurement below still rejects the
    // patch.
    value = _hits.back().blobness;
    std::cout << "stage 2 passed!\nsupressing local maxima\nImproving centroid precision\n";
    const auto blob = finish(_suppressor.suppress(_hits, false).front(), tor_polarity::dark);
    status = blob ? "Success" : "improve centroid loc";
    if (blob) {
        std::cout << "Found : " << blob->shape.xx << ' ' << blob->shape.yy << ' ' << blob->shape.xy;
    }
    std::cout << std::endl;
    return blob.has_value();
}

const char* tor_blob_detector::failure_name(stage2_outcome outcome) {
    // Without a default case, a compiler can warn when a new outcome is added but not named here.
    switch (outcome) {
        case stage2_outcome::failed_tests: return "stage2_tests";
        case stage2_outcome::no_edge: return "stage2_radius";
        case stage2_outcome::radius_out_of_range: return "stage2_radius_param";
        case stage2_outcome::failed_centroid: return "stage2_centroid_test";
        case stage2_outcome::passed: break;
    }
    return nullptr;
}

bool tor_blob_detector::passes_stage1(const ByteImage& window) {
    stage1(window, tor_polarity::dark);
    if (_params.verbose) {
        const Blob::BorderTest test = stage1_test(tor_polarity::dark);
        std::cout << "Stage I grey thr:" << int{test.margin}
                  << " ; Max fail:" << int{test.allowedPerGroup} << std::endl
                  << (_windows.empty() ? "Stage I failed with " : "Stage I succeeded with ")
                  << test.CountFailures(window.row(0), window.y_step()) << " failures" << std::endl;
    }
    return !_windows.empty();
}

void tor_blob_detector::dump_candidates(const ByteImage* mask) {
    for (const tor_stage2_hit& hit : _suppressor.survivors()) {
        const ByteImage& image = _pyramid[0];
        const int scale = 1 << hit.level;
        // Hits are in pixels of their level, while the crop is taken from level 0. At level 2,
        // window column 10 gives x = 4 * (10 - 2) = 32 and a side of 15 * 4 = 60; in an image 80
        // wide the side shrinks to 80 - 32 - 1 = 47. Both sides shrink together, so the crop stays
        // square.
        const int x = std::max(0, scale * (hit.window_column - kPatchMargin));
        const int y = std::max(0, scale * (hit.window_row - kPatchMargin));
        const int side =
            std::min({kPatchSide * scale, image.width() - x - 1, image.height() - y - 1});

        std::filesystem::path folder = _paths.dump_directory;
        // A hit that lies outside the mask is not counted as a false positive.
        if (mask && mask->in_range(scale * hit.column, scale * hit.row) &&
            (*mask)(scale * hit.column, scale * hit.row) == 0) {
            folder /= "FP";
        }
        // The counter runs on from call to call, so one detector does not overwrite its own files,
        // but a new detector starts again at blob0000.png.
        save_png(image.view_if_inside(x, y, side, side),
                 folder / Vantrace::Format("blob%04d.png", _dump_count++));
    }
}

void tor_blob_detector::border_statistics_pass(const ByteImage& image, tor_polarity polarity,
                                               std::vector<tor_point>& centres,
                                               std::vector<tor_shape>& triples) {
    // Four sides of 11 pixels share their corners, which leaves 40 pixels and not 44.
    constexpr std::size_t kBorderPixels = 4 * (Blob::kWindowSide - 1);
    for (const tor_stage2_hit& hit : search(image, polarity)) {
        const ByteImage& level = _pyramid[hit.level];
        const int centre =
            level(hit.window_column + Blob::kWindowCentre, hit.window_row + Blob::kWindowCentre);
        // Uses stage I's own margin, so the pixels missing from the list are those that do not
        // exceed the centre by enough: 36 excesses are printed as 4 failures.
        const auto excesses = border_excesses(level, hit, centre, _params.s1_grey_thresh);
        const auto [mean, variance] = mean_and_variance(excesses);
        std::cerr << "nscale [" << hit.level << "] , c [" << centre << "] n_fails ["
                  << kBorderPixels - excesses.size() << "] mean [" << mean << "]  var [" << variance
                  << "]\n";

        const auto spread = static_cast<float>(0.01 * variance);
        // Results are appended in input pixels, without clearing what the caller's vectors already
        // hold. A variance of 400 gives the triple {4, 4, 4}.
        centres.push_back(
            {tor_to_finer_level(hit.x, hit.level), tor_to_finer_level(hit.y, hit.level)});
        triples.push_back({spread, spread, spread});
    }
}
