/*
 * Checks how an item of a template turns a frame into text: finding its cells, classifying them,
 * leaving doubtful ones open as "?" and joining its subitems. Most tests draw invented digits on a
 * small screen at the pixels where the template expects them, read the item and compare the text.
 * Others build a model of two classes by hand, so that the ground may take any brightness while
 * the strokes stay fixed. Cells are 6 by 8 pixels unless a test says otherwise, and positions
 * follow from origin, offset and pitch.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/src/image/PlaneViews.h"
#include "tests/core/src/vision/ocr/Glyphs.h"

namespace quarnel::vision::ocr {
namespace {

using test::Screen;

/// A template with one item.
class Reader {
public:
    Reader(const std::string& itemAttributes, const std::string& subitems) {
        const std::string document =
            "<OCR>" + test::glyphRecognizer("digit") +
            test::glyphRecognizer("dark digit", "dataInverted='yes'") +
            "<Recognizer name='degree' type='constant' constant='d'/><Item name='it' " +
            itemAttributes + ">" + subitems + "</Item></OCR>";
        // A fatal assertion returns from its function and cannot stand in a constructor, so this
        // one only records the failure.
        EXPECT_EQ(test::initialize(_template, document), Template::SUCCESS);
    }

    Item& item() const { return *_template.getItems().front(); }

    /// "failure" when the item gives none.
    std::string read(const Image& frame, bool replace = false) const {
        // The text starts out filled, so a failing item must be seen to clear it.
        std::string text = "left over";
        if (item().recognize(text, frame, replace)) return text;
        EXPECT_EQ(text, "");
        return "failure";
    }

private:
    Template _template;
};

/// Cells side by side.
std::string row(unsigned int length, const std::string& attributes = "recognizer='digit'",
                unsigned int xOffset = 0) {
    // The offset counts pixels from the origin of the item, the position counts cells: at a pitch
    // of 6, an offset of 12 skips two cells.
    std::string text = "<Subitem xOffset='" + std::to_string(xOffset) + "'>";
    for (unsigned int i = 0; i < length; ++i) {
        text += "<Character position='" + std::to_string(i) + "' " + attributes + "/>";
    }
    return text + "</Subitem>";
}

/// One item, whose model knows two characters, or one and a blank.
void initialize(Template& ocrTemplate, const test::Bytes& model,
                const std::pair<std::string, std::string>& characters,
                const std::string& subitems) {
    std::string data;
    ConversionUtilities::convertBinaryToBase64(data, model);
    ASSERT_EQ(
        test::initialize(ocrTemplate, "<OCR><Recognizer name='digit' type='pca'><Data>" + data +
                                          "</Data><Map class='0'>" + characters.first +
                                          "</Map><Map class='1'>" + characters.second +
                                          "</Map></Recognizer>"
                                          "<Item name='it' xOrigin='7' yOrigin='5' pitch='6'>" +
                                          subitems + "</Item></OCR>"),
        Template::SUCCESS);
}

// Optional cells give nothing where the frame is blank, so "31 592 653" is read without its gaps.
TEST(Item, ReadsBrightAndDarkTextInEveryKindOfFrame) {
    const Reader bright("xOrigin='7' yOrigin='5' pitch='6'",
                        row(10, "recognizer='digit' mandatory='no'"));
    const Reader dark("textIsBright='no' xOrigin='7' yOrigin='5' pitch='6'",
                      row(10, "recognizer='dark digit' mandatory='no'"));
    for (unsigned int space = Image::RGB24; space <= Image::YUV444; ++space) {
        Screen screen(static_cast<Image::ColorSpaceEnum>(space));
        screen.write(7, 5, "31 592 653");
        EXPECT_EQ(bright.read(screen), "31592653") << space;
        Image bottomUp;
        ASSERT_TRUE(screen.moveOrigin(bottomUp, Image::BOTTOM_LEFT));
        EXPECT_EQ(bright.read(bottomUp), "31592653") << space;
        // The digits are overwritten in the same places at about two thirds of the brightness, and
        // the gaps stay black.
        screen.write(7, 5, "31 592 653", 175);
        EXPECT_EQ(bright.read(screen), "31592653") << "dim text in " << space;

        screen.fill(255);
        screen.write(7, 5, "31 592 653", 0, 255);
        EXPECT_EQ(dark.read(screen), "31592653") << space;
    }
}

TEST(Item, CountsUnreadableCharactersAndCanRepeatTheLastOnes) {
    const Reader reader("xOrigin='7' yOrigin='5' pitch='6'", row(2));
    const Character& second = *reader.item().getSubitems().front()->getCharacters().back();
    Screen readable, unreadable;
    readable.write(7, 5, "42");
    unreadable.write(7, 5, "4 ");

    // Replacement needs an earlier success to repeat, and there is none yet.
    EXPECT_EQ(reader.read(unreadable, true), "4?") << "it has shown nothing yet";
    EXPECT_EQ(reader.read(readable), "42");
    EXPECT_TRUE(second.lastRecognitionSucceeded());
    EXPECT_EQ(reader.read(unreadable), "4?");
    // The second cell now repeats the 2 of the readable screen, yet the read still counts as a
    // failure.
    EXPECT_EQ(reader.read(unreadable, true), "42");
    EXPECT_FALSE(second.lastRecognitionSucceeded());
    EXPECT_EQ(second.getSuccessCount(), 1u);
    // Of the four reads one succeeded; the replaced one is among the three failures.
    EXPECT_EQ(second.getFailureCount(), 3u);
}

TEST(Item, LeavesHalfErasedCharactersOpen) {
    const Reader reader("xOrigin='7' yOrigin='5' pitch='6'",
                        row(2, "recognizer='digit' mandatory='no'"));
    Screen screen;
    // The text starts at the second cell, 7 + 6 = 13, so the optional first cell is blank and
    // gives nothing.
    screen.write(13, 5, "4");
    EXPECT_EQ(reader.read(screen), "4");
    // Ink of 110 is too faint to be read as a 3 but too strong for a blank, so the cell must not
    // vanish from the text.
    screen.write(7, 5, "3", 110);
    EXPECT_EQ(reader.read(screen), "?4");
}

TEST(Item, TakesNothingForABlankWhereTextWouldNotBeSeen) {
    // A white digit without an outline, and a blank, each over ground of any brightness.
    const std::vector<bool>& digit = test::glyphs()[4];
    test::Bytes means, components;
    for (const bool isDigit : {true, false}) {
        const auto lit = static_cast<float>(isDigit ? std::ranges::count(digit, true) : 0);
        // The component spreads over the pixels outside the strokes. With n of them at 1 /
        // sqrt(n), its squares add up to 1, as a unit vector needs.
        const float unit = 1 / std::sqrt(static_cast<float>(digit.size()) - lit);
        for (const bool stroke : digit) {
            test::append(means, isDigit && stroke ? 1.0f : 0.8f);
            // Strokes take no part in the component, so the digit stays white whatever the ground
            // does.
            test::append(components, isDigit && stroke ? 0.0f : unit);
        }
    }
    test::Bytes model = test::modelHeader({2, 1, test::kGlyphWidth, test::kGlyphHeight});
    // A model holds the means of its classes first and their components after them.
    model.insert(model.end(), means.begin(), means.end());
    model.insert(model.end(), components.begin(), components.end());
    for (const std::string blank : {"", "_"}) {
        Template ocrTemplate;
        // Both subitems look at the same cell. On a blank the mandatory one gives the text of the
        // blank and the optional one nothing, so the result is "_" and not "__".
        initialize(ocrTemplate, model, {"4", blank},
                   row(1) + row(1, "recognizer='digit' mandatory='no'"));
        for (const int ground : {60, 242, 254, 255}) {
            Screen screen;
            screen.fill(static_cast<unsigned char>(ground));
            std::string text;
            EXPECT_TRUE(ocrTemplate.getItems().front()->recognize(text, screen, false));
            // On ground of 254 or more a white digit would not stand out, so neither cell may
            // claim a blank and both stay open.
            EXPECT_EQ(text, ground < 254 ? blank : "??") << ground;
        }
    }
}

TEST(Item, ReadsADotThatHasMovedToTheEdgeOfItsCell) {
    // A dot of two by two pixels at the foot of the cell, and a blank.
    test::Bytes model = test::modelHeader({2, 0, test::kGlyphWidth, test::kGlyphHeight});
    for (unsigned int i = 0; i < 2 * test::kGlyphWidth * test::kGlyphHeight; ++i) {
        // The row keeps counting into the second class, where y runs from 8 to 15; the condition
        // never holds there, which makes that class the blank.
        const unsigned int x = i % test::kGlyphWidth, y = i / test::kGlyphWidth;
        test::append(model, (x == 2 || x == 3) && (y == 6 || y == 7) ? 1.0f : 0.0f);
    }
    Template ocrTemplate;
    initialize(ocrTemplate, model, {".", ""}, row(1));
    // In place, the dot covers rows 11 and 12 of the frame, the last of a cell that spans rows 5
    // to 12. Two rows down it lies wholly below the cell and must still be found, while nine rows
    // down the cell counts as blank.
    for (const auto& [down, expected] : {std::pair(0, "."), {2, "."}, {-2, "."}, {9, ""}}) {
        Screen screen;
        planes::view(screen)(cv::Rect(9, 11 + down, 2, 2)) = 255;
        std::string text;
        EXPECT_TRUE(ocrTemplate.getItems().front()->recognize(text, screen, false));
        EXPECT_EQ(text, expected) << down;
    }
}

TEST(Item, ReadsDimOutlinedDotsOnDarkGround) {
    // A dot with a black outline, and a blank, each over ground of any brightness.
    test::Bytes means, components;
    for (const bool isDot : {true, false}) {
        for (unsigned int i = 0; i < test::kGlyphWidth * test::kGlyphHeight; ++i) {
            const unsigned int x = i % test::kGlyphWidth, y = i / test::kGlyphWidth;
            // The outline and the dot inside it fill 4 columns by 5 rows, 20 of the 48 pixels,
            // which leaves 28 for the ground.
            const bool isHidden = isDot && x >= 1 && x <= 4 && y >= 3;
            const bool isLit = isDot && (x == 2 || x == 3) && (y == 5 || y == 6);
            // Lit pixels lie within the hidden ones, so they have to be tested first.
            test::append(means, isLit ? 1.0f : isHidden ? 0.0f : 0.5f);
            test::append(components, isHidden ? 0.0f : 1 / std::sqrt(isDot ? 28.0f : 48.0f));
        }
    }
    test::Bytes model = test::modelHeader({2, 1, test::kGlyphWidth, test::kGlyphHeight});
    model.insert(model.end(), means.begin(), means.end());
    model.insert(model.end(), components.begin(), components.end());
    Template ocrTemplate;
    initialize(ocrTemplate, model, {".", ""}, row(1));
    // Ink of 5 equals the ground, so that case shows no dot at all.
    for (const auto& [ink, expected] : {std::pair(166, "."), {5, ""}}) {
        for (const int up : {0, 1}) {
            Screen screen;
            screen.fill(5);
            planes::view(screen)(cv::Rect(9, 10 - up, 2, 2)) = ink;
            std::string text;
            EXPECT_TRUE(ocrTemplate.getItems().front()->recognize(text, screen, false));
            EXPECT_EQ(text, expected) << ink << ", " << up;
        }
    }
}

TEST(Item, LeavesOpenWhatHardlyShowsOnTheGround) {
    // A colon and a point, each over ground of any brightness.
    const cv::Rect upper(4, 4, 4, 4), lower(4, 12, 4, 4);
    test::Bytes means, components;
    for (const bool isColon : {true, false}) {
        for (int i = 0; i < 12 * 20; ++i) {
            const cv::Point pixel(i % 12, i / 12);
            const bool isLit = lower.contains(pixel) || (isColon && upper.contains(pixel));
            test::append(means, isLit ? 1.0f : 0.5f);
            // The cell has 240 pixels: less two dots of 16 the colon leaves 208 for the ground,
            // less one dot the point leaves 224.
            test::append(components, isLit ? 0.0f : 1 / std::sqrt(isColon ? 208.0f : 224.0f));
        }
    }
    test::Bytes model = test::modelHeader({2, 1, 12, 20});
    model.insert(model.end(), means.begin(), means.end());
    model.insert(model.end(), components.begin(), components.end());
    Template ocrTemplate;
    initialize(ocrTemplate, model, {":", "."}, row(1));

    // An upper dot at 255 on ground of 60 makes a colon, and one as dark as the ground makes a
    // point. At 248 on 242 it is hardly there, so neither may be chosen.
    const struct {
        int ground, upper;
        std::string text;
    } cases[] = {{60, 255, ":"}, {60, 60, "."}, {242, 248, "?"}};
    for (const auto& [ground, upperDot, expected] : cases) {
        Screen screen;
        screen.fill(static_cast<unsigned char>(ground));
        // The dots are given within the cell, and (7, 5) is the origin of the item.
        planes::view(screen)(upper + cv::Point(7, 5)) = upperDot;
        planes::view(screen)(lower + cv::Point(7, 5)) = 255;
        std::string text;
        EXPECT_TRUE(ocrTemplate.getItems().front()->recognize(text, screen, false));
        EXPECT_EQ(text, expected) << ground;
    }
}

TEST(Item, ReadsItsCellsWhateverStandsBesideThem) {
    const Reader reader("xOrigin='36' yOrigin='5' pitch='6'", row(3));
    Screen screen;
    // The digits start two cells before the origin, at 24 and 30, so the cells at 36, 42 and 48
    // hold 3, 2 and 5.
    screen.write(24, 5, "7132590");
    EXPECT_EQ(reader.read(screen), "325");
}

TEST(Item, ReadsTheSubitemThatIsAsLongAsTheFieldsText) {
    // Numbers that end at the right edge of the frame, with a mark before and after them.
    const Reader reader(
        "xOrigin='60' yOrigin='5' pitch='6' x='0' y='0' w='36' h='8' sTrim='6' eTrim='6'",
        row(1, "recognizer='digit'", 24) + row(2, "recognizer='digit'", 18) +
            row(3, "recognizer='digit'", 12));
    for (const std::string number : {"7", "45", "306"}) {
        Screen screen;
        // The number and its two marks end at column 96. For "45" they start at 72 and span 24
        // pixels; less the trims of 6 and 6, 12 remain, which is the length of the two-digit
        // subitem.
        const unsigned int start = 96 - 6 * (number.size() + 2);
        screen.write(start, 5, "1" + number + "1");
        EXPECT_EQ(reader.read(screen), number);
        // With half of the first mark gone the text measures about three pixels less, and the same
        // subitem must still be chosen.
        screen.clear(Rectangle(start, 0, Size(3, 32)));
        EXPECT_EQ(reader.read(screen), number) << "behind a thin mark";
    }
    // A field without text is a successful read of nothing, not a failure.
    EXPECT_EQ(reader.read(Screen()), "") << "there is no text";

    const Reader shortTrim(
        "xOrigin='60' yOrigin='5' pitch='6' x='0' y='0' w='36' h='8' sTrim='6' eTrim='3'",
        row(1, "recognizer='digit'", 24) + row(2, "recognizer='digit'", 18));
    Screen marked;
    // The three digits span 18 pixels, and trims of 6 and 3 leave 9, halfway between one cell and
    // two. The shorter subitem has to win, or the mark at 78 would be read as a digit.
    marked.write(78, 5, "171");
    EXPECT_EQ(shortTrim.read(marked), "7") << "the mark before it is no part of it";

    const Reader alone(
        "xOrigin='60' yOrigin='5' pitch='6' x='0' y='0' w='36' h='8' sTrim='0' eTrim='0'",
        row(2, "recognizer='digit'", 24) + row(3, "recognizer='digit'", 18));
    Screen screen;
    screen.write(84, 5, "06");
    EXPECT_EQ(alone.read(screen), "06");
    // The dim digit lengthens the text from 12 to 18 pixels, so it must be noticed for the longer
    // subitem to be chosen.
    screen.write(78, 5, "3", 175);
    EXPECT_EQ(alone.read(screen), "306") << "of which the first is dim";
}

TEST(Item, MeasuresDarkTextOnGreyGround) {
    Template ocrTemplate;
    // The model expects the brightness drawn below: ink of 10 / 255 is about 0.04 and paper of 128
    // / 255 about 0.5.
    ASSERT_EQ(test::initialize(
                  ocrTemplate,
                  "<OCR>" + test::glyphRecognizer("digit", "", test::glyphModel(0.04f, 0.5f)) +
                      "<Item name='it' textIsBright='no' xOrigin='60' yOrigin='5' pitch='6' x='0' "
                      "y='0' w='36' h='8' sTrim='0' eTrim='0'>" +
                      row(2, "recognizer='digit'", 24) + row(3, "recognizer='digit'", 18) +
                      "</Item></OCR>"),
              Template::SUCCESS);
    for (const std::string number : {"45", "306"}) {
        Screen screen;
        screen.fill(128);
        // Right-aligned, "45" starts at 84 and "306" at 78, which are the origin of 60 plus the
        // offsets 24 and 18.
        screen.write(96 - 6 * number.size(), 5, number, 10, 128);
        std::string text;
        EXPECT_TRUE(ocrTemplate.getItems().front()->recognize(text, screen, false));
        EXPECT_EQ(text, number);
    }
}

TEST(Item, JoinsItsSubitemsByTheFormat) {
    Screen screen;
    screen.write(0, 0, "1205");
    const std::string parts = row(2) + row(2, "recognizer='digit'", 12);
    const std::string degree = "<Subitem><Character recognizer='degree' x='0' y='0'/></Subitem>";
    // Without a format the subitems are joined in order. Two placeholders fail with three subitems
    // as they do with one, and so do placeholders of another form, but an item without subitems
    // gives an empty text.
    const struct {
        std::string format, subitems, text;
    } cases[] = {
        {"", parts, "1205"},
        {"%1%.%2%", parts, "12.05"},
        {"%2%%3% %1%", parts + degree, "05d 12"},
        {"%1%.%2%", parts + degree, "failure"},
        {"%1%.%2%", row(2), "failure"},
        {"%1", row(2), "failure"},
        {"%1$2000000000s", row(2), "failure"},
        {"%1%", "", ""},
    };
    for (const auto& [format, subitems, text] : cases) {
        EXPECT_EQ(Reader("pitch='6' format='" + format + "'", subitems).read(screen), text)
            << format;
    }
}

TEST(Item, ReadsUpToTheEdgesOfTheFrameAndNotBeyond) {
    // Two cells from 84 end at column 96 and eight rows from 24 at row 32, exactly the size of the
    // screen.
    const Reader reader("xOrigin='84' yOrigin='24' pitch='6'",
                        row(2, "recognizer='digit' mandatory='no'"));
    const Reader beyond("xOrigin='85' yOrigin='24' pitch='6'", row(2));
    Screen screen;
    screen.write(84, 24, "38");
    EXPECT_EQ(reader.read(screen), "38");
    // One column further right the second cell would end at 97, so it stays open; what the first
    // one gives is not checked.
    EXPECT_EQ(beyond.read(screen).back(), '?');
    EXPECT_EQ(beyond.read(Image()), "??");
}

}  // namespace
}  // namespace quarnel::vision::ocr
