/*
 * Tests the multi-stage detector as a whole and then its parts: suppression of neighbours, the
 * border scan, the ring fitters and the region labeller. An image passes through the stages at
 * several scales, each level half the size of the one before, and what is left comes out as
 * centres, with polarities and shapes kept in the detector until it is asked for them. The parts
 * work on square patches of 11 by 11 pixels, stored row by row, so that index 60 is the middle.
 * The last tests read the files and console text that the diagnostics write.
 */
#include <gmock/gmock.h>

#include "capture/detection/tor/tor_blob_detector.h"
#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/markers/Discs.h"

namespace {

using namespace quarnel::test;
using namespace testing;

std::vector<tor_point> compute(tor_blob_detector& detector, const ByteImage& image) {
    std::vector<tor_point> centres;
    std::vector<tor_shape> triples;
    detector.compute(image, centres, triples);
    return centres;
}

TEST(MultiStage, FindsEachDiscOnce) {
    for (const bool inverted : {false, true}) {
        // Large discs are found at coarser levels, where a pixel spans more of the image, so they
        // are allowed a larger error.
        for (const auto& [least, most, tolerance] :
             {std::array{4.0, 8.0, 0.15}, {8.0, 20.0, 0.5}}) {
            const DiscScene scene({4, 3, 128, 128, least, most, inverted});
            tor_blob_detector detector({.max_radius = 50, .find_white_blobs = true}, 1);
            const auto centres = compute(detector, scene.image);
            EXPECT_THAT(scene.errorsOf(centres), AllOf(SizeIs(12), Each(Lt(tolerance)))) << most;
            EXPECT_THAT(detector.polarities(), AllOf(SizeIs(12), Each(inverted ? 1 : 0)));
        }
    }
}

TEST(MultiStage, EveryOptionGivesCentresAndAxes) {
    using P = tor_blob_detector_params;
    const DiscScene scene({.minRadius = 6, .maxRadius = 6});
    // Pointers to members let each option be switched on alone over the defaults.
    for (const auto option : {&P::ellipse_fitter, &P::remove_false_positives, &P::lowpass_filter,
                              &P::disable_cull, &P::disable_optimize}) {
        P params;
        params.*option = true;
        tor_blob_detector detector(params, 1);
        EXPECT_THAT(scene.errorsOf(compute(detector, scene.image)), AllOf(SizeIs(24), Each(Lt(1))));
        // Axes are full lengths, so a radius of 6 gives 12.
        EXPECT_THAT(detector.shapes(), Each(Field(&tor_axes::minor, FloatNear(12, 2))));
    }
}

TEST(MultiStage, TheThirdStageRemovesBlobsWithoutASharpEdge) {
    const DiscScene scene({.minRadius = 6, .maxRadius = 6});  // Their edges fall by 140.
    // A demanded contrast of 90 lies below the edges' 140 and keeps all 24 discs, while 150 lies
    // above it and removes them.
    for (const auto& [contrast, found] : {std::pair{90, 24u}, {150, 0u}}) {
        tor_blob_detector detector({.remove_false_positives = true, .s3_grey_thresh = contrast}, 1);
        EXPECT_THAT(compute(detector, scene.image), SizeIs(found)) << contrast;
    }
}

TEST(MultiStage, BlobThatCannotBeMeasuredIsCulledOrKeepsItsRingsAxes) {
    ByteImage image(40, 40);
    for (int y = 0; y < 40; ++y) {
        for (int x = 0; x < 40; ++x) image(x, y) = std::hypot(x - 20.5, y - 20.5) < 6 ? 40 : 180;
    }
    // Specks that halving hides exhaust the labels of the finer level.
    for (const auto& [x, y] :
         {std::pair{15, 15}, {25, 14}, {13, 18}, {13, 23}, {27, 16}, {16, 27}, {26, 26}}) {
        image(x, y) = 90;
    }
    // With the default settings a blob that cannot be measured is dropped. Without the cull it
    // keeps the whole-pixel centre and the round axes of 12 that its ring gave.
    tor_blob_detector detector({}, 1);
    EXPECT_THAT(compute(detector, image), IsEmpty());
    detector.set_params({.disable_cull = true});
    EXPECT_THAT(compute(detector, image), ElementsAre(tor_point{21, 21}));
    EXPECT_THAT(detector.shapes(), ElementsAre(FieldsAre(12, 12, _)));
}

TEST(MultiStage, SuppressionLooksAtNeighboursInPositionAndScale) {
    const auto hit = [](int level, int column, float score, int fitter = 0) {
        return tor_stage2_hit{.column = column, .level = level, .score = score, .fitter = fitter};
    };
    const struct {
        const char* name;
        tor_stage2_hit first, second;
        std::size_t survivors;
    } cases[] = {
        {"weaker, in the corner", hit(0, 0, 8), hit(0, 1, 9), 1},
        {"equal", hit(0, 0, 9), hit(0, 1, 9), 2},
        {"apart", hit(0, 0, 8), hit(0, 2, 9), 2},
        {"beaten from above", hit(1, 20, 8), hit(2, 11, 9), 1},
        {"beaten from below", hit(2, 11, 8), hit(1, 20, 9), 1},
        {"round, two levels up", hit(3, 5, 8), hit(1, 20, 9), 2},
        {"elongated, two levels up", hit(3, 5, 8, 2), hit(1, 20, 9), 1},
    };
    tor_nonmax_suppressor suppressor;
    for (const auto& [name, first, second, survivors] : cases) {
        // The hit that scores 9 has to survive in each case, whichever of the two is given first.
        EXPECT_THAT(suppressor.suppress({first, second}, true),
                    AllOf(SizeIs(survivors), Contains(Field(&tor_stage2_hit::score, 9))))
            << name;
        // With the flag off nothing is suppressed.
        EXPECT_THAT(suppressor.suppress({first, second}, false), SizeIs(2)) << name;
    }
}

// The sides lie on both sides of 11, the width of a patch, and include an image with no columns at
// all. Radii that are no number or have no end must not upset the choice of levels.
TEST(MultiStage, TakesAnySizeAndRadius) {
    tor_blob_detector detector({.min_radius = NAN, .max_radius = INFINITY, .lowpass_filter = true},
                               1);
    for (const int side : {0, 1, 10, 11, 27}) {
        EXPECT_THAT(compute(detector, ByteImage(side, 40)), IsEmpty());
    }
}

TEST(MultiStage, BorderScanEqualsThePlainCount) {
    const Bytes pixels = randomBytes(11 * 500, 1);
    for (const bool dark : {true, false}) {
        const Blob::BorderTest test{.darkCentre = dark, .margin = 30, .allowedInAll = 12};
        std::vector<int> expected, columns;
        // A window of 11 columns starts at 0 to 489 in a row of 500, which makes 490 places.
        // CountFailures looks at one place at a time and serves as the plain model for the scan of
        // the whole row.
        for (int x = 0; x < 490; ++x) {
            if (test.CountFailures(&pixels[x], 500) <= 12) expected.push_back(x);
        }
        test.ScanRow(pixels.data(), 500, 490, columns);
        EXPECT_THAT(columns, AllOf(Eq(expected), Not(IsEmpty())));
    }
}

TEST(MultiStage, OnlyTheAlignedFitterAcceptsAnEllipse) {
    tor_fitter_list fitters;
    tor_make_fitters(fitters, 98, 32, 11, 5);
    std::vector<float> patch(121, 50);
    // Draws a lying ellipse: seven bright pixels in the middle row, and with 49 and 71 one more
    // right above and below the middle.
    for (int x = -3; x <= 3; ++x) patch[60 + x] = 200;
    patch[49] = patch[71] = 200;
    for (std::size_t i = 0; i < fitters.size(); ++i) {
        tor_ring_fit fit;
        EXPECT_EQ(fitters[i]->fit(patch, 98, 30, fit), i == 1) << i;
        EXPECT_EQ(fitters[i]->rings().size(), i == 2 || i == 4 ? 14u : 11u);
    }
    EXPECT_EQ(tor_disc_row_spans(10, 22, 3)[7], (tor_row_span{10, 11}));
    EXPECT_EQ(tor_ellipse_row_spans(5, 11, 1.5, 1, 0)[5], (tor_row_span{4, 6}));
}

TEST(MultiStage, CircleFitterReportsTheBlobnessOfALopsidedDisc) {
    std::vector<float> patch;
    for (int y = -5; y <= 5; ++y) {
        // A disc of radius 3 whose left part is bright while its right part is hardly lighter than
        // the ground.
        for (int x = -5; x <= 5; ++x) patch.push_back(x * x + y * y > 9 ? 50 : x > 0 ? 70 : 200);
    }
    tor_circle_fitter_bilinear fitter({});
    tor_ring_fit fit;
    EXPECT_FALSE(fitter.fit(patch, 98, 30, fit));
    EXPECT_THAT(fit, FieldsAre(6, 3, 0, Gt(0), _)) << "it stops early";
    // Naming the ring has its blobness worked out in full. The result of 65.625 fails against a
    // limit of 98 and passes against the 50 further down.
    EXPECT_FALSE(fitter.fit_at(patch, 98, 30, 6, fit));
    EXPECT_EQ(fit.blobness, 65.625f);
    EXPECT_TRUE(fitter.fit(patch, 50, 30, fit));
    EXPECT_FALSE(fitter.fit_at(patch, 0, 0, 9, fit)) << "there is no ring two further out";
}

TEST(MultiStage, LabellerMergesBranchesAndRefusesClutter) {
    ByteImage image(11, 11);
    // Two arms in row 4 that meet in the pixel below them. They get separate labels at first,
    // which have to be merged for all three pixels to count as one region.
    image(4, 4) = image(6, 4) = image(5, 5) = 100;
    const tor_row_spans all(11, {0, 11});
    tor_region_labeller labeller(11, 5, 5, 3);
    const auto test = [&](int x) {
        return labeller.test(image, x, 0, all, tor_polarity::bright, 50, true);
    };
    EXPECT_EQ(test(0).pixel_count, 3);
    // The columns 4, 5 and 6 have a variance of 2/3, and a full axis is four standard deviations,
    // about 3.27.
    EXPECT_NEAR(test(0).axes.major, 4 * std::sqrt(2 / 3.0), 1e-4);
    EXPECT_FALSE(test(1).passed);
    // A bright pixel that does not touch the region is enough to refuse the window.
    image(9, 9) = 100;
    EXPECT_FALSE(test(0).passed);
}

TEST(MultiStage, DiagnosticsWriteWhereTheyAreTold) {
    const TemporaryDirectory folder;
    tor_debug_paths paths;
    paths.statistics_prefix = folder / "pass";
    paths.dump_directory = folder.path();
    tor_blob_detector detector({.verbose = true}, 1);
    detector.set_debug_paths(paths);
    const DiscScene scene({1, 1, 64, 64, 6, 6});
    ASSERT_THAT(compute(detector, scene.image), SizeIs(1));
    // The count of 2916 is 54 * 54, the number of places for an 11 by 11 window in a 64 by 64
    // image.
    EXPECT_THAT(readText(folder / "pass0.csv"), HasSubstr("Hits(s3)\n0,1,64,64,2916,"));
    // Writes the candidates of the run above, so compute has to come first.
    detector.dump_candidates();
    EXPECT_THAT(readText(folder / "blob0000.png"), StartsWith("\x89PNG"));

    std::string status;
    float blobness = 0;
    const Disc& disc = scene.discs[0];
    // Cuts out 30 by 30 pixels with the disc near the middle.
    detector.classify_patch(scene.image.view_if_inside(disc.x - 14, disc.y - 14, 30, 30), status,
                            blobness);
    EXPECT_EQ(status, "Success");
    EXPECT_FALSE(detector.classify_patch(ByteImage(15, 15), status, blobness));
    EXPECT_EQ(status, "stage1");
}

TEST(MultiStage, ConsoleAidsPrintTheirFindings) {
    const TemporaryDirectory folder;
    tor_debug_paths paths;
    paths.patch_file = folder / "patch";
    paths.ring_directory = folder.path();
    std::string patch = "11 11";
    // Row 5 holds the indices 55 to 66 less one, and the seven from 57 to 63 are bright, which
    // makes a bar through the middle.
    for (int i = 0; i < 121; ++i) patch += i / 11 == 5 && std::abs(i - 60) <= 3 ? " 200" : " 50";
    writeText(paths.patch_file, patch);
    tor_ellipse_fitter_bilinear fitter({}, 0, 3);
    tor_blob_detector detector({}, 1);
    internal::CaptureStdout();
    detector.print_params({});
    tor_self_test(fitter, 7, paths);
    // The parameters are printed as diameters, twice the radii that are set. The two calls print
    // in turn, and the captured text is read once for both.
    EXPECT_THAT(
        internal::GetCapturedStdout(),
        AllOf(HasSubstr("*\n min_diameter           = 4\n max_diameter           = 32\n"),
              HasSubstr("\n remove_false_positives = false\n"),
              ContainsRegex("radii = [0-9.]+ detection score = [0-9.]+ blobness = 100 bw_thresh")));
    // The number passed to the self test becomes part of the file name.
    EXPECT_THAT(readText(folder / "ellipse7.txt"), StartsWith(" 5.000000 5.000000 0.000000 \n"));

    const DiscScene scene({1, 1, 64, 64, 6, 6});
    std::vector<tor_point> centres;
    std::vector<tor_shape> triples;
    internal::CaptureStderr();
    detector.border_statistics_pass(scene.image, tor_polarity::dark, centres, triples);
    EXPECT_THAT(internal::GetCapturedStderr(),
                ContainsRegex("^nscale .1. , c .* n_fails .0. mean .1[34]"));
    EXPECT_THAT(scene.errorsOf(centres), ElementsAre(Lt(0.5)));
}

}  // namespace
