/*
 * Compares the recognizer with a reference implementation that a Python script runs on the same
 * model and frames. The script writes its files into the folder and prints one case a line, with
 * the frame, the place, the settings and the expected class. Each case gets a new recognizer, so
 * no setting carries over from the line before.
 */
#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "quarnel/image/Image.h"
#include "quarnel/vision/ocr/PCARecognizer.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::vision::ocr {
namespace {

TEST(PCARecognizer, ClassifiesLikeTheReferenceInNumPy) {
    const test::TemporaryDirectory folder;
    std::istringstream cases(
        test::runPython("tests/core/src/vision/ocr/pca_reference.py", {folder.path()}));
    test::Bytes grey = test::readFile(folder / "grey");
    test::Bytes colour = test::readFile(folder / "colour");
    std::map<std::string, Image> frames;
    const Size size(320, 240);
    frames["grey"].assignReference(grey.data(), size, Image::GREYSCALE, Image::TOP_LEFT);
    frames["colour"].assignReference(colour.data(), size, Image::RGB24, Image::TOP_LEFT);

    int count = 0;
    for (std::string line; std::getline(cases, line); ++count) {
        std::istringstream words(line);
        std::string frame;
        unsigned int x, y, radius, eight;
        bool isInverted;
        int expected;
        ASSERT_TRUE(words >> frame >> x >> y >> radius >> isInverted >> eight >> expected);
        PCARecognizer recognizer(folder / "model");
        recognizer.setSearchRadius(radius);
        recognizer.setDataInverted(isInverted);
        recognizer.setCategoryOutput(eight, "8");
        unsigned int category = 0;
        const bool found = recognizer.classify(category, {x, y}, frames.at(frame));
        // The script writes -1 where nothing should be recognized, so a refusal is compared like a
        // class.
        EXPECT_EQ(found ? static_cast<int>(category) : -1, expected) << line;
    }
    // Without this, a script that printed too few lines, or none, would pass unnoticed.
    EXPECT_EQ(count, 252);
}

}  // namespace
}  // namespace quarnel::vision::ocr
