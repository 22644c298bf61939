/*
 * Checks how detected spots are matched to points and followed from image to image. Candidates are
 * first accepted by colour, size, distance and appearance, and an assignment then shares them out
 * at the least total cost, where leaving a point without a detection costs 1. Further tests
 * compare patches by correlation, find them at fractions of a pixel and run a tracker that asks a
 * callback for its image regions. Most images are drawn by Spot(), so the true positions are
 * known.
 */
#include <gmock/gmock.h>

#include <numbers>
#include <opencv2/imgproc.hpp>
#include <set>

#include "capture/tracking/matching/Assignment.h"
#include "capture/tracking/matching/CandidateAcceptance.h"
#include "capture/tracking/matching/CandidateAssignment.h"
#include "capture/tracking/matching/PatchAppearance.h"
#include "capture/tracking/patch/PatchMatcher.h"
#include "capture/tracking/patch/btt_tracker_impl.h"
#include "tests/support/numerics/Reference.h"

namespace Fenra {
namespace {

using testing::ElementsAre;

/// A bright oblong spot, centred on (x, y) and turned by `degrees`.
ByteImage Spot(double x, double y, double degrees = 0) {
    const double c = std::cos(degrees * std::numbers::pi / 180);
    const double s = std::sin(degrees * std::numbers::pi / 180);
    ByteImage image(100, 80);
    for (int j = 0; j < image.height(); ++j) {
        for (int i = 0; i < image.width(); ++i) {
            const double u = c * (i - x) - s * (j - y), v = s * (i - x) + c * (j - y);
            // The spot falls off more slowly along u than along v, so a turn changes the picture.
            // Brightness runs from 20 to 220.
            image(i, j) = static_cast<std::uint8_t>(20 + 200 * std::exp(-u * u / 40 - v * v / 8));
        }
    }
    return image;
}

TEST(Assignment, CostsAsLittleAsSciPys) {
    std::vector<tnl_matrix> problems;
    for (const auto& [rows, columns] : {std::pair{1, 1}, {7, 7}, {5, 30}, {30, 5}, {60, 72}}) {
        problems.push_back(tnl_matrix::Random(rows, columns));
        // Rounded costs often tie, so several assignments can be equally cheap. That is why the
        // totals are compared and not the chosen columns.
        problems.push_back((3 * problems.back()).array().round());
    }
    const tnl_matrix least = quarnel::test::reference("least_assignment_costs", problems).at(0);
    for (std::size_t i = 0; i < problems.size(); ++i) {
        const tnl_matrix& costs = problems[i];
        const std::vector<int> columnOfRow = SolveAssignment(costs);
        std::set<int> used;
        double total = 0;
        for (int row = 0; row < costs.rows(); ++row) {
            if (columnOfRow[row] == kUnassigned) continue;
            EXPECT_TRUE(used.insert(columnOfRow[row]).second);
            total += costs(row, columnOfRow[row]);
        }
        // The shorter side must be used up completely. With 5 rows and 30 columns that makes 5
        // pairs.
        EXPECT_EQ(std::ssize(used), std::min(costs.rows(), costs.cols()));
        EXPECT_NEAR(total, least(i, 0), 1e-9);
    }
}

TEST(Assignment, GivesNoDetectionTwiceAndNoneThatCostsOne) {
    const SensorId sensor(1);
    // The index of b needs more than 32 bits, so it would come back changed if it were narrowed on
    // the way.
    const Point2DIndex a(4), b(1ull << 40), c(9), none;
    VCandidateAssignment assignment({sensor, SensorId(2)});
    // Point 7 prefers a, but giving it b costs 0.2 + 0.15 = 0.35 with point 3 on a, against 0.1 +
    // 0.9 the other way round.
    assignment.AddPoint(PointId(7), {{sensor, {{a, 0.1f}, {b, 0.2f}, {none, 1.0f}}}});
    assignment.AddPoint(PointId(3), {{sensor, {{a, 0.15f}, {b, 0.9f}}}});
    // Its a is better used by point 3, and c at 1.0 is no cheaper than no detection, so point 5
    // gets none.
    assignment.AddPoint(PointId(5), {{sensor, {{a, 0.95f}, {c, 1.0f}}}});
    std::vector<VMatchCandidate> matches;
    assignment.Solve(matches);
    ASSERT_EQ(matches.size(), 3);
    EXPECT_THAT(matches[0].m_Detections, ElementsAre(b, none));
    EXPECT_THAT(matches[1].m_Detections, ElementsAre(a, none));
    EXPECT_THAT(matches[2].m_Detections, ElementsAre(none, none));
}

TEST(Assignment, LeavesMarkersThatLookAlikeOnTheNearestDots) {
    const auto blob = [](float x) { return VBlob_V3{.x = x, .width = 10, .height = 10}; };
    const Point2DIndex right(1), left(2);
    const TDetectionMap shown{{right, blob(30)}, {left, blob(0)}};
    // This camera maps (x, 0, 1) to the image point (x, 0), so the expected position is the blob's
    // own.
    const TMatrix3x4 camera{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
    VCandidateAssignment assignment({SensorId(1)});
    // The dots are 30 apart and the limit is 35, so both points accept both dots and the
    // assignment has to decide by cost.
    for (const int x : {0, 30}) {
        TAcceptedDetections accepted;
        AcceptCandidateDetections(shown, blob(x), {1.0 * x, 0, 1}, camera, {}, {}, {},
                                  {.m_MaxDistance = 35, .m_UseAppearance = false}, accepted);
        TCandidateList candidates;
        // The accepted set is ordered by cost and so has it first. The candidate list wants the
        // index first.
        for (const auto& [cost, index] : accepted) candidates.emplace_back(index, cost);
        assignment.AddPoint(PointId(x), {{SensorId(1), candidates}});
    }
    std::vector<VMatchCandidate> matches;
    assignment.Solve(matches);
    EXPECT_THAT(matches[0].m_Detections, ElementsAre(left));
    EXPECT_THAT(matches[1].m_Detections, ElementsAre(right));
}

TEST(Appearance, RunsFromZeroToOneAndStaysInsideTheImage) {
    const ByteImage image = Spot(50, 40);
    ByteImage negative = image.clone();
    // The pixels are walked as one run from row 0, which relies on the clone having no gaps
    // between its rows.
    for (auto& pixel : std::span(negative.row(0), negative.size())) pixel = 255 - pixel;
    const VBlob_V3 blob{50, 40, 6, 6};
    const auto against = [&](const VBlob_V3& other, const ByteImage& otherImage, int margin = 5) {
        return ComputePatchAppearance(blob, image, other, otherImage, margin, 1.0);
    };
    EXPECT_FLOAT_EQ(against({30, 20, 6, 6}, Spot(30, 20)), 1);
    // A margin far larger than the image is cut to what is there and does not make the comparison
    // fail.
    EXPECT_FLOAT_EQ(against(blob, image, 500), 1);
    EXPECT_NEAR(against(blob, negative), 0, 1e-6);
    // An image without contrast gives no correlation to measure and counts as 0, as does an empty
    // one.
    EXPECT_EQ(against(blob, ByteImage(100, 80)), 0);
    EXPECT_EQ(against(blob, ByteImage()), 0);
    // A patch that leaves the image scores 0. 1e30 and NaN do not fit an integer, so they must be
    // caught before any conversion to pixel positions.
    for (const float x : {95.0f, 500.0f, -500.0f, 1e30f, std::nanf("")}) {
        EXPECT_EQ(against({x, 40, 6, 6}, image), 0) << x;
    }

    std::array<float, 2> found;
    double share = 0;
    EXPECT_TRUE(SearchPatchMatch(blob, image, Spot(53, 36), 10, 0.9f, 3, 6, found, share));
    EXPECT_THAT(found, ElementsAre(53, 36));
    // The spot moved by (3, -4), a distance of 5, which is half of the search radius of 10.
    EXPECT_DOUBLE_EQ(share, 0.5);
}

TEST(Appearance, CorrelatesPatchesOfAnySizeLikeOpenCV) {
    cv::Mat noise(60, 120, CV_8U), blurred;
    cv::randu(noise, 0, 256);
    cv::blur(noise, blurred, {3, 3});
    const ByteImage a(120, 60, noise.data, 120), b(120, 60, blurred.data, 120);
    for (const int width : {1, 5, 8, 9, 15, 16, 23, 40}) {
        const VBlob_V3 blob{60, 30, static_cast<float>(width), 12};
        // A blob's width and height reach out to both sides of its centre, so the window is twice
        // as large as the blob's numbers.
        const cv::Rect window(60 - width, 18, 2 * width, 24);
        cv::Mat score;
        cv::matchTemplate(noise(window), blurred(window), score, cv::TM_CCOEFF_NORMED);
        // OpenCV's score runs from -1 to 1 and is mapped to 0 to 1 here, so uncorrelated patches
        // come out near 0.5.
        EXPECT_NEAR(ComputePatchAppearance(blob, a, blob, b, 0, 1.0), (score.at<float>(0) + 1) / 2,
                    1e-5)
            << width;
    }
}

TEST(Acceptance, TestsColourDistanceAndSizeAndKeepsTheCheapest) {
    const auto blob = [](float x, float size, EDetectionColor colour) {
        return VBlob_V3{.x = x, .width = size, .height = size, .DetectionColor = colour};
    };
    // Candidate 1 is too far away at 10.1 and 2 has the wrong colour, while an unspecified colour
    // passes. Against the mean size, 20 differs from 10 by 10 / 15 = 0.67, over the limit of 0.63,
    // and 19 by 9 / 14.5 = 0.62, just under it.
    const TDetectionMap candidates{{Point2DIndex(0), blob(10, 10, EDetectionColorUnspecified)},
                                   {Point2DIndex(1), blob(10.1f, 10, EDetectionColorBlack)},
                                   {Point2DIndex(2), blob(1, 10, EDetectionColorWhite)},
                                   {Point2DIndex(3), blob(1, 20, EDetectionColorBlack)},
                                   {Point2DIndex(4), blob(5, 19, EDetectionColorBlack)}};
    const TMatrix3x4 camera{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
    // An entry from an earlier call is already present. As two at most are kept, the cheaper ones
    // at 5 / 10 and 10 / 10 push it out.
    TAcceptedDetections accepted{{2.0f, Point2DIndex(9)}};
    AcceptCandidateDetections(candidates, blob(0, 10, EDetectionColorBlack), {0, 0, 1}, camera, {},
                              {}, {},
                              {.m_MaxDistance = 10,
                               .m_MaxSizeDifference = 0.63f,
                               .m_MaxAccepted = 2,
                               .m_UseAppearance = false,
                               .m_DistanceWeight = 1},
                              accepted);
    EXPECT_EQ(accepted, (TAcceptedDetections{{0.5f, Point2DIndex(4)}, {1.0f, Point2DIndex(0)}}));
    EXPECT_FALSE(AreBlobSizesCompatible({}, {}, 1));

    // The corner at (2, 1) cuts a notch into the top of the square, so (2, 2) is outside although
    // it lies within the bounds.
    const std::vector<TVector2> notched{{0, 0}, {4, 0}, {4, 4}, {2, 1}, {0, 4}};
    EXPECT_TRUE(IsPointInsidePolygon({0.5, 2}, notched));
    EXPECT_FALSE(IsPointInsidePolygon({2, 2}, notched));
}

TEST(PatchMatcher, FindsAPatchToAFractionOfAPixel) {
    const ByteImage before = Spot(40.3, 30.6), after = Spot(43.7, 28.2);
    double x = 0, y = 0, score = 0;
    ASSERT_TRUE(TrackPatch(before, after, {40.3f, 30.6f}, 500, 500, 0.9, x, y, score));
    EXPECT_NEAR(x, 43.7, 0.1);
    EXPECT_NEAR(y, 28.2, 0.1);
    EXPECT_FALSE(TrackPatch(before, ByteImage(100, 80), {40, 30}, 5, 5, 0.1, x, y, score));

    btt_exemplar exemplar;
    EXPECT_TRUE(MakePatchExemplar(before, 93, 40, 5, 5, exemplar));
    // Five pixels to the right of 94 is column 99, the last one. This is refused and 93 is not, so
    // a column must remain beyond the patch.
    EXPECT_FALSE(MakePatchExemplar(before, 94, 40, 5, 5, exemplar));
    EXPECT_FALSE(MakePatchExemplar(before, std::nan(""), 40, INT_MAX, -5, exemplar));
}

/// Five frames of a spot that speeds up and may turn.
class PatchTracker : public testing::Test, public btt_tracker_callback {
protected:
    struct VRegion : btt_tracker_image {
        ByteImage m_Pixels;
        int* m_Lent = nullptr;

        // A region deletes itself when it is released, so the tracker must release each one once
        // and not touch its pixels afterwards. The fixture's destructor checks that the count is
        // back at 0.
        void release() override {
            --*m_Lent;
            delete this;
        }
    };

    PatchTracker() { tracker.set_callback(this); }
    ~PatchTracker() override { EXPECT_EQ(lent, 0); }

    // The steps are 1.1, 3.3, 5.5 and 7.7 pixels. The last two exceed the 4 pixels that the tests
    // search, so the search has to start from a predicted position and not from the last one.
    static double X(int frame) { return 30 + frame * frame * 1.1; }

    void progress(int, int, int) override {}
    void image_size(int, int& width, int& height) override { width = 100, height = 80; }
    int last_frame() override { return 4; }
    bool should_stop() override { return num_results() >= stopAfter; }
    btt_tracker_image* get_image(int frame, int x0, int y0, int width, int height) override {
        auto* region = new VRegion;
        // The full image is a temporary, so the region keeps its own copy of the part asked for.
        region->m_Pixels =
            Spot(X(frame), 40, turn * frame).view_if_inside(x0, y0, width, height).clone();
        region->m_Lent = &++lent;
        region->pixels = region->m_Pixels.row(0);
        region->width = width;
        region->height = height;
        return region;
    }

    void ExpectTrack(std::size_t frames) {
        ASSERT_EQ(tracker.num_results(), frames);
        for (int i = 0; i < static_cast<int>(frames); ++i) {
            // Frame 0 holds the exemplar and has no result, so result i belongs to frame i + 1.
            EXPECT_NEAR(tracker.get_result(i).x, X(i + 1), 0.15);
            EXPECT_GT(tracker.get_result(i).score, 0.97);
        }
    }

    btt_tracker_impl tracker;
    btt_status status{};
    double turn = 0;
    std::size_t stopAfter = SIZE_MAX;
    int lent = 0;
};

TEST_F(PatchTracker, TracksToTheEndOrBetweenTwoKeysOrUntilStopped) {
    tracker.add_exemplar(status, 0, X(0), 40, 9, 9);
    EXPECT_EQ(tracker.track(status, 4, 4, 0), BTT_OK);
    ExpectTrack(4);
    // A second key on frame 4 leaves just the three frames between the keys to be tracked.
    tracker.add_exemplar(status, 4, X(4), 40, 11, 6);
    EXPECT_EQ(tracker.track(status, 4, 4, 0), BTT_OK);
    ExpectTrack(3);
    // The limit is set from the present count, so that results of the runs above do not use it up.
    stopAfter = num_results() + 2;
    EXPECT_EQ(tracker.track(status, 4, 4, 0), BTT_STOPPED);
    ExpectTrack(1);
}

TEST_F(PatchTracker, FollowsATurningPatch) {
    turn = 15;
    tracker.set_use_rotation(true);
    tracker.add_exemplar(status, 0, X(0), 40, 9, 9);
    EXPECT_EQ(tracker.track(status, 4, 4, 30), BTT_OK);
    ExpectTrack(4);
    // With 1 pixel to search, the growing steps put the best match on the edge of the window,
    // which is reported instead of taken as a result.
    EXPECT_EQ(tracker.track(status, 1, 4, 30), BTT_BEST_ON_SEARCH_WINDOW_EDGE);
    // A reach of 40 pixels from x = 30 goes past the left border of the image.
    EXPECT_EQ(tracker.track(status, 40, 4, 30), BTT_SEARCH_WINDOW_OUTSIDE_IMAGE);
}

}  // namespace
}  // namespace Fenra
