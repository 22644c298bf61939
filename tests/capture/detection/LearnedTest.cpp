/*
 * Tests the learned parts of detection on their own: the random forest, the ellipse fitter, the
 * learned search that moves a box onto its marker, and the removal of duplicate boxes. Forests and
 * models are read from text streams, and a failed read has to leave the former model in use. The
 * fitters take an image and a list of candidate boxes and fill a list of ellipses, which DiscScene
 * compares with the discs it drew. Expected values come from scikit-learn, from the drawn geometry
 * or from small cases worked out by hand.
 */
#include <gmock/gmock.h>

#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <climits>
#include <opencv2/core.hpp>
#include <sstream>

#include "capture/detection/learned/EllipseFitterLearnedSearch.h"
#include "capture/detection/learned/SKLearnDetector.h"
#include "capture/resources/Resources.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/markers/Discs.h"

namespace Blob {
namespace {

using namespace quarnel::test;
using namespace testing;

const std::string kHeader = "trees,1\r\nclasses,2\nfeatures,1\n";
// After the header come one row each for first child, second child, feature and threshold, then
// one row of counts for each class, with a column per node. Node 0 tests feature 0 against 0.5,
// node 1 holds the counts 3 and 1, and node 2 holds 1 and 1. The mixed line ends, the plus sign,
// the exponent and the trailing comma must all be accepted.
const std::string kStump = kHeader + "1,-1,-1\n+2,-1,-1,\n0,-2,-2\n5e-1,-2,-2\n0,3,1\n0,1,1";

bool Read(RandomForest& forest, const std::string& text) {
    std::istringstream stream(text);
    return forest.Read(stream);
}

// The matrix borrows the pixels and does not keep them alive, so the image has to outlive its use.
cv::Mat View(ByteImage image) {
    return {image.height(), image.width(), CV_8UC1, image.row(0), std::size_t(image.stride())};
}

TEST(RandomForest, EqualsScikitLearn) {
    const TemporaryDirectory folder;
    for (const char* classes : {"2", "3"}) {
        // The script has to run first, since it writes the forest that is read below. Each row it
        // prints holds six features and then the probability of each class.
        std::istringstream rows(
            runPython("tests/capture/detection/forest_peer.py", {folder / "forest", classes}));
        RandomForest forest;
        ASSERT_TRUE(Read(forest, readText(folder / "forest")));
        std::vector<float> sample(6), expected(std::stoi(classes)), probabilities;
        for (int row = 0; row < 200; ++row) {
            for (float& value : sample) rows >> value;
            for (float& value : expected) rows >> value;
            forest.Apply(sample, probabilities);
            ASSERT_THAT(probabilities, Pointwise(FloatNear(1e-6f), expected));
        }
    }
}

TEST(RandomForest, RefusesWhatItCannotWalkAndStaysAsItWas) {
    RandomForest forest;
    ASSERT_TRUE(Read(forest, kStump));
    // In order: no rows at all, a node that is its own child, a leaf whose counts are all zero, a
    // child 3 among three nodes, a feature 1 where there is only feature 0, and a missing row of
    // counts. A walk through the second would never end.
    for (const char* tree : {"", "0,-1\n1,-1\n0,0\n0,0\n1,1\n1,1", "-1\n-1\n0\n0\n0\n0",
                             "1,-1,-1\n3,-1,-1\n0,0,0\n0,0,0\n1,1,1\n1,1,1",
                             "1,-1,-1\n2,-1,-1\n1,0,0\n0,0,0\n1,1,1\n1,1,1", "-1\n-1\n0\n0\n1"}) {
        EXPECT_FALSE(Read(forest, kHeader + tree)) << tree;
    }
    // Text that is no number throws, while a bad structure returns false. The stump must survive
    // both.
    EXPECT_THROW(Read(forest, kHeader + "abc"), boost::bad_lexical_cast);
    std::vector<float> probabilities;
    // The sample equals the threshold and goes to node 2, whose counts 1 and 1 give 0.5 each. Node
    // 1 would give 0.75 and 0.25.
    forest.Apply(std::array{0.5f}, probabilities);
    EXPECT_THAT(probabilities, ElementsAre(0.5f, 0.5f));

    std::istringstream black(kStump), white(kStump);
    EXPECT_FALSE(VSKLearnDetector().Load(black, white)) << "it has one feature, not 241";
}

TEST(LearnedModels, LeaveTheHostsThreadCountAlone) {
    cv::setNumThreads(3);
    PrepareOpenCvFor(cv::Mat::zeros(8, 8, CV_8UC1));
    EXPECT_EQ(cv::getNumThreads(), 3);
}

// There is nothing to compare here: the test passes if no damaged text causes a crash, a hang or
// an exception other than bad_lexical_cast. A model that is still accepted is also run, because
// damage may show up only then.
TEST(LearnedModels, SurviveDamage) {
    std::string localizer = "L P 2 M N 1 Mean 0 0 0 0 C 1 -1 1 -1";
    for (int i = 0; i < 5; ++i) localizer += " R N 1 W 1e9 I 0.5";
    const DiscScene scene({1, 1});
    Mutator mutator(5);
    const auto damaged = [&](const std::string& text) {
        const Bytes bytes = mutator.mutate(Bytes(text.begin(), text.end()));
        return std::istringstream(std::string(bytes.begin(), bytes.end()));
    };
    for (int round = 0; round < 1000; ++round) {
        VEllipseFitterLearnedSearchImpl fitter;
        std::vector<FittedEllipse> fits;
        if (auto text = damaged(localizer); fitter.ReadModel(text)) {
            fitter.Fit(View(scene.image), {{24, 24, 16, 16}}, fits);
        }
        try {
            RandomForest forest;
            std::vector<float> probabilities;
            if (auto text = damaged(kStump); forest.Read(text)) {
                forest.Apply(std::array{0.0f}, probabilities);
            }
        } catch (const boost::bad_lexical_cast&) {
        }
    }
}

TEST(FitEllipses, FindsCentresToATenthOfAPixel) {
    using Recipe = DiscScene::Recipe;
    for (const Recipe& recipe : {Recipe{6, 4, 96, 96, 4, 14, false},
                                 {6, 4, 96, 96, 4, 14, true},
                                 {3, 2, 200, 200, 14, 40, false}}) {
        const DiscScene scene(recipe);
        std::vector<BlobCandidate> boxes;
        for (const auto& [x, y, radius] : scene.discs) {
            // A box is twice as wide as its disc, so a radius of 10 gives a side of 40.
            const int side = static_cast<int>(4 * radius);
            boxes.push_back(
                {int(x) - side / 2, int(y) - side / 2, side, side, !recipe.inverted, 1});
        }
        std::vector<FittedEllipse> fits;
        FitEllipses(View(scene.image), boxes, fits, 20, true, false);
        EXPECT_THAT(scene.errorsOf(fits), AllOf(SizeIs(scene.discs.size()), Each(Lt(0.1))));
    }
}

TEST(FitEllipses, GivesTheMajorAxisFirstAndItsAngle) {
    ByteImage image(96, 96);
    for (int y = 0; y < 96; ++y) {
        for (int x = 0; x < 96; ++x) {
            const cv::Point2d offset(x - 48, y - 48);  // The major axis points along (0.8, 0.6).
            // Below 1 inside an ellipse with half axes of 16 and 8, hence the width of 32 and the
            // height of 16 expected further down.
            const double level =
                std::hypot(offset.dot({0.8, 0.6}) / 16, offset.dot({-0.6, 0.8}) / 8);
            image(x, y) = level < 1 ? 40 : 180;
        }
    }
    std::vector<FittedEllipse> fits;
    FitEllipses(View(image), {{28, 28, 40, 40}}, fits, 20, false, false);
    ASSERT_THAT(fits, SizeIs(1));
    EXPECT_NEAR(fits[0].width, 32, 2);
    EXPECT_NEAR(fits[0].height, 16, 1);
    // The slope is 0.6 / 0.8 = 0.75. The tangent is compared because an axis turned by half a
    // circle is the same axis.
    EXPECT_NEAR(std::tan(fits[0].angle), 0.75, 0.03);
}

TEST(FitEllipses, FailsOffTheImageAndOnFlatGround) {
    const ByteImage flat(40, 40);
    std::vector<FittedEllipse> fits;
    // The first box ends at -74, left of the image. In the second, the right edge x + width does
    // not fit into an int. The third lies inside but has no edge to fit. The last argument keeps
    // failed fits in the list and marks them; with false they are left out.
    FitEllipses(View(flat), {{-90, 0, 16, 16}, {INT_MAX, 5, INT_MAX, 16}, {9, 9, 16, 16}}, fits, 20,
                false, true);
    EXPECT_THAT(fits, AllOf(SizeIs(3), Each(Field(&FittedEllipse::failed, true))));
}

TEST(LearnedSearch, WalksBoxesOntoTheirMarkers) {
    const auto model = [](const std::string& colour) {
        return Fenra::ReadResourceOrFile(":com.Pandrel.PyFenraBase.blobLocalizationModels" +
                                         colour + ".txt")
            .value();
    };
    std::istringstream black(model("Black")), white(model("White"));
    VEllipseFitterLearnedSearch fitter;
    ASSERT_TRUE(fitter.ReadModels(black, white));
    // The first stream is good and the second breaks off, so neither may replace its model. The
    // searches below still need the former two.
    std::istringstream whole(model("White")), cut(model("Black").substr(0, 50000));
    EXPECT_FALSE(fitter.ReadModels(whole, cut)) << "and the former models stay";

    for (const bool inverted : {false, true}) {
        // The boxes' middles lie just off the discs, where the region fit alone finds nothing.
        const DiscScene scene({4, 2, 96, 96, 8, 8, inverted});
        std::vector<BlobCandidate> boxes;
        for (const Disc& disc : scene.discs) {
            // The box's middle is 8 to the right of the disc's and 7 above it, about 10.6 away,
            // with a radius of 8.
            boxes.push_back({int(disc.x) - 16 + 8, int(disc.y) - 16 - 7, 32, 32, !inverted, 1});
        }
        std::vector<FittedEllipse> fits;
        FitEllipses(View(scene.image), boxes, fits, 20, false, false);
        // Shows that the hits below are owed to the search and not to the plain fit.
        EXPECT_THAT(fits, IsEmpty());
        fitter.Fit(View(scene.image), boxes, fits);
        EXPECT_THAT(scene.errorsOf(fits), AllOf(SizeIs(8), Each(Lt(0.1))));
    }
}

TEST(LearnedSearch, MeasuresSmallMarkersThatLieCloseTogether) {
    const DiscScene scene({8, 8, 32, 32, 4.4, 5});
    std::vector<BlobCandidate> boxes;
    for (const auto& [x, y, radius] : scene.discs) {
        boxes.push_back({int(x) - 8, int(y) - 8, 16, 16, true, 1});
    }
    std::vector<FittedEllipse> fits;
    VEllipseFitterLearnedSearchImpl fitter;
    fitter.Fit(View(scene.image), boxes, fits);
    EXPECT_THAT(fits, SizeIs(Lt(64))) << "the plain fit is for larger ones";
    fitter.m_FitsSmallMarkers = true;
    fitter.Fit(View(scene.image), boxes, fits);
    EXPECT_THAT(scene.errorsOf(fits), AllOf(SizeIs(64), Each(Lt(0.2))));
    EXPECT_THAT(fits, Each(Field(&FittedEllipse::width, Gt(6))));
}

// The boxes are 16 wide, and 0.35 * 16 = 5.6. Strong lies 3 from weak, which goes for its lower
// score, and 6 from apart, which stays. White covers the same place as weak but has the other
// colour. The result lists dark boxes before white ones, and the higher score first within a
// colour.
TEST(Duplicates, AreSuppressedWithinOneColour) {
    const BlobCandidate weak{10, 10, 16, 16, true, 0.6}, strong{13, 10, 16, 16, true, 0.9};
    const BlobCandidate white{10, 10, 16, 16, false, 1}, apart{19, 10, 16, 16, true, 0.7};
    std::vector boxes{white, weak, apart, strong};
    SuppressDuplicateCandidates(boxes, 0.35, 0.5);
    EXPECT_THAT(boxes, ElementsAre(strong, apart, white));
}

}  // namespace
}  // namespace Blob
