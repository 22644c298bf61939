/*
 * Checks how recognizers load their models and name their categories. A model comes either with a
 * header that states its shape or as bare cells whose shape the caller passes in, and both forms
 * can come from a file or from a buffer. Models that are too short, oversized or damaged must end
 * in the exception for invalid data and in no other way. Good models are tested by classifying a
 * glyph drawn on a screen.
 */
#include <gtest/gtest.h>

#include "quarnel/base/Buffer.h"
#include "quarnel/vision/ocr/ConstantRecognizer.h"
#include "quarnel/vision/ocr/PCARecognizer.h"
#include "tests/core/src/vision/ocr/Glyphs.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::vision::ocr {
namespace {

using test::Bytes;
using test::modelHeader;

Bytes join(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

TEST(PCARecognizer, ReadsBothFormsOfAModelFromBuffersAndFiles) {
    const test::TemporaryDirectory folder;
    const std::string present = folder / "present", older = folder / "older";
    test::writeFile(present, test::glyphModel());
    test::writeFile(older, test::glyphCells());
    Buffer buffer;
    // One buffer holds a model of 28 + 1920 bytes with its header, then 1920 bytes of bare cells,
    // then three bytes that belong to neither.
    for (const Bytes& model : {test::glyphModel(), test::glyphCells(), Bytes{1, 2, 3}}) {
        buffer.write(model.data(), model.size());
    }

    // The order matters: a braced list is evaluated from first to last, so the second recognizer
    // takes the model with the header from the buffer and the fourth the bare cells behind it.
    PCARecognizer recognizers[] = {
        PCARecognizer(present),
        PCARecognizer(buffer),
        PCARecognizer(test::kGlyphWidth, test::kGlyphHeight, 10, 0, older),
        PCARecognizer(test::kGlyphWidth, test::kGlyphHeight, 10, 0, buffer),
    };
    EXPECT_EQ(buffer.getLength(), 3u) << "what follows a model stays unread";
    test::Screen screen;
    screen.write(20, 10, "9");
    for (PCARecognizer& recognizer : recognizers) {
        EXPECT_EQ(recognizer.getWidth(), test::kGlyphWidth);
        EXPECT_EQ(recognizer.getHeight(), test::kGlyphHeight);
        unsigned int category = 0;
        EXPECT_TRUE(recognizer.classify(category, {20, 10}, screen));
        EXPECT_EQ(category, 9u);
    }
}

TEST(PCARecognizer, KnowsACharacterThatMovedFromOneThatItNowResembles) {
    constexpr unsigned int kSide = 8;
    const std::string dash(kSide, '#'), hook = "##      ", blank(kSide, ' ');
    const std::string plain = blank + blank + blank + dash + blank + blank + blank + blank;
    const std::string hooked = blank + blank + blank + blank + dash + hook + blank + blank;
    Bytes model = modelHeader({2, 0, kSide, kSide});
    for (const char pixel : plain + hooked) test::append(model, pixel == '#' ? 1.0f : 0.0f);
    Buffer buffer;
    buffer.write(model.data(), model.size());
    PCARecognizer recognizer(buffer);

    // Drawn in row 9, the hooked dash lies where the plain one belongs. Compared in place it
    // differs from the plain glyph in the 2 pixels of the hook but from its own in 16, so only a
    // comparison that allows for the shift finds class 1.
    for (const unsigned int y : {10, 9, 11}) {
        test::Screen screen;
        for (unsigned int i = 0; i < hooked.size(); ++i) {
            if (hooked[i] != '#') continue;
            screen.getBaseAddress()[(y + i / kSide) * screen.getStride() + 20 + i % kSide] = 255;
        }
        unsigned int category = 0;
        EXPECT_TRUE(recognizer.classify(category, {20, 10}, screen));
        EXPECT_EQ(category, 1u) << "drawn in row " << y;
    }
}

TEST(PCARecognizer, RefusesModelsThatPromiseMoreThanTheyHold) {
    const Bytes cells = test::glyphCells();
    // The cells fill 1920 bytes, and a component for each of the ten classes would need as many
    // again. A width of 0 or a count of 0 classes needs no cells at all, so comparing lengths
    // would not catch those; the counts themselves have to be checked.
    const Bytes refused[] = {
        {},
        join({'O', 'C', 'R', ' ', 'P', 'C', 'A', 0}, Bytes(2000)),
        join(modelHeader({10, 0, 6, 8}, 2), cells),
        join(modelHeader({10, 1, 6, 8}), cells),
        join(modelHeader({1000, 1000, 2048, 2048}), cells),
        join(modelHeader({1001, 0, 1, 1}), cells),
        join(modelHeader({10, 0, 0, 8}), cells),
        join(modelHeader({0, 0, 2049, 8}), cells),
        // The products of these wrap around in 32 and in 64 bits.
        join(modelHeader({1u << 31, 1u << 31, 1u << 31, 1u << 31}), cells),
    };
    for (const Bytes& model : refused) {
        Buffer buffer;
        buffer.write(model.data(), model.size());
        // The recognizer needs a name here, since PCARecognizer(buffer) as a statement would
        // declare a variable called buffer.
        EXPECT_THROW(PCARecognizer recognizer(buffer), Recognizer::DataFileInvalid);
    }
    Buffer buffer;
    // With its 28 bytes of header this is longer than the 1920 bytes that the bare form asks for,
    // so its length alone would not give it away.
    const Bytes damaged = join(modelHeader({10, 1, 6, 8}), cells);
    buffer.write(damaged.data(), damaged.size());
    EXPECT_THROW(PCARecognizer(6, 8, 10, 0, buffer), Recognizer::DataFileInvalid)
        << "its header would pass for pixels";
    EXPECT_THROW(PCARecognizer("/nowhere/model"), Recognizer::DataFileNotFound);
    EXPECT_THROW(PCARecognizer(6, 8, 10, 0, "/nowhere/model"), Recognizer::DataFileNotFound);
}

TEST(PCARecognizer, SurvivesDamagedModels) {
    const Bytes model = test::glyphModel();
    test::Mutator mutator(41);
    test::Screen screen;
    screen.write(20, 10, "9");
    for (int round = 0; round < 500; ++round) {
        const Bytes damaged = mutator.mutate(model);
        Buffer buffer;
        buffer.write(damaged.data(), damaged.size());
        // A damaged model may still load, and then it has to get through a classification whose
        // result is not checked. Any other exception leaves the loop and fails the test.
        try {
            unsigned int category = 0;
            PCARecognizer(buffer).classify(category, {20, 10}, screen);
        } catch (const Recognizer::DataFileInvalid&) {
        }
    }
}

TEST(Recognizer, NamesOnlyTheCategoriesThatItKnows) {
    ConstantRecognizer recognizer("", 0, 0);
    EXPECT_EQ(recognizer.categoryToString(0), "?");
    // A table indexed by category would need two billion entries for this one.
    recognizer.setCategoryOutput(2'000'000'000, "last");
    recognizer.setCategoryOutput(3, "three");
    recognizer.setCategoryOutput(-1, "none");
    EXPECT_EQ(recognizer.categoryToString(3), "three");
    // Category 4 lies below the highest one set but has no text of its own, so it is empty.
    // Numbers above the highest, and -1 even after the attempt to set it, give "?".
    EXPECT_EQ(recognizer.categoryToString(4), "");
    EXPECT_EQ(recognizer.categoryToString(-1), "?");
    EXPECT_EQ(recognizer.categoryToString(2'000'000'001), "?");
}

}  // namespace
}  // namespace quarnel::vision::ocr
