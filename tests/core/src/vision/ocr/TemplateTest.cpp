/*
 * Builds OCR templates from small XML documents and checks what they read, where their cells lie
 * and what they log. Documents go in as text through the test helper, or from disk where the
 * folder of the file matters. What is read gets drawn on a test Screen first, at the pixels to
 * which origin, pitch and position lead. Loading has to succeed before items are used, because the
 * tests take the first item without asking whether there is one.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Logger.h"
#include "quarnel/image/Mask.h"
#include "tests/core/src/vision/ocr/Glyphs.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::vision::ocr {
namespace {

using test::initialize;

/// Collects the log while it lives.
struct Log {
    // The Logger is given a pointer to a member, so the destructor has to take it back before the
    // stream goes. Two of these must not overlap: the end of one would detach the other.
    Log() { Logger::setStream(&stream); }
    ~Log() { Logger::setStream(nullptr); }

    std::ostringstream stream;
};

// Reads the first item alone. A failed recognition is reported without ending the test, and the
// text as it stands is still returned for the caller to compare.
std::string readItem(const Template& ocrTemplate, const Image& frame) {
    std::string text;
    EXPECT_TRUE(ocrTemplate.getItems().front()->recognize(text, frame, false));
    return text;
}

const std::string kConstant = "<Recognizer name='c' type='constant' constant='c' w='6' h='8'/>";

TEST(Template, ReadsBothVocabularies) {
    test::Screen screen;
    screen.write(38, 5, "123");
    // The spellings are mixed on purpose: both forms of the recognizer attribute, and names in
    // upper and lower case. Both documents below share these cells, so a difference in the result
    // comes from the elements around them.
    const std::string cells = R"(
        <Character recognizer='digit' position='1'/>
        <Character recogniser='digit' POSITION='2'/>
        <Character Recognizer='digit' X='18' y='0'/>)";

    Template plain;
    // The template element sits one level below the root here, after an unrelated sibling.
    // Position p lies at xOrigin + p * pitch, so 1 and 2 give 32 + 6 = 38 and 32 + 12 = 44. The
    // third cell gives x itself, 32 + 18 = 50, which continues the row.
    ASSERT_EQ(initialize(plain, "<Telemetry><Other/><OCRTemplate name='plain'>" +
                                    test::glyphRecognizer("digit") +
                                    "<Item name='it' xOrigin='32' yOrigin='5' pitch='6'><Subitem>" +
                                    cells + "</Subitem></Item></OCRTemplate></Telemetry>"),
              Template::SUCCESS);
    EXPECT_EQ(plain.getName(), "plain");
    EXPECT_EQ(readItem(plain, screen), "123");

    // Here the first class is the 1 and the last one the 0.
    Template older;
    ASSERT_EQ(initialize(older, "<MetaDataTemplate Name='older'>" + test::glyphRecognizer("digit") +
                                    "<MetaDataItem Key='it' X_ORIGIN='32' Y_ORIGIN='5' PITCH='6'>"
                                    "<MetaDataSubItem>" +
                                    cells + "</MetaDataSubItem></MetaDataItem></MetaDataTemplate>"),
              Template::SUCCESS);
    EXPECT_EQ(older.getName(), "older");
    EXPECT_EQ(older.getItems().front()->getName(), "it");
    // The screen still shows 123. Under the older element names class 1 stands for 2 and so on,
    // which moves each digit up by one.
    EXPECT_EQ(readItem(older, screen), "234");
}

TEST(Template, PlacesAndMasksTheCells) {
    Template ocrTemplate;
    ASSERT_EQ(initialize(ocrTemplate, "<OCR>" + kConstant + R"(
        <Item name='it' xOrigin='10' yOrigin='3' pitch='12.5'><Subitem xOffset='4'>
            <Character recognizer='c' position='3'/>
            <Character recognizer='c' x='-2' y='5'/>
        </Subitem></Item></OCR>)"),
              Template::SUCCESS);
    const std::list<Item*>& items = ocrTemplate.getItems();
    const std::list<Subitem*>& subitems = items.front()->getSubitems();
    const std::list<Character*>& cells = subitems.front()->getCharacters();
    // 3 * 12.5 is 37.5, which is rounded up to 38. The offset of the subitem counts for a cell
    // placed by position.
    EXPECT_EQ(cells.front()->getX(), 10u + 4 + 38);
    EXPECT_EQ(cells.front()->getY(), 3u);
    // A cell with its own x leaves the offset of 4 out: 10 - 2 = 8, and not 12.
    EXPECT_EQ(cells.back()->getX(), 8u);
    EXPECT_EQ(cells.back()->getY(), 8u);

    // The cells take the given value and the pixels around them the opposite one, so both
    // polarities are checked pixel by pixel.
    for (const bool value : {true, false}) {
        Mask mask;
        mask.setSize(56, 20);  // cuts the first cell
        ASSERT_TRUE(ocrTemplate.getMask(mask, value));
        for (unsigned int y = 0; y < 20; ++y) {
            for (unsigned int x = 0; x < 56; ++x) {
                // Cells are 6 x 8 pixels, as the constant recognizer says. The first would span 52
                // to 57, but the mask ends at 55, so its right edge needs no test here.
                const bool inside =
                    (x >= 52 && y >= 3 && y < 11) || (x >= 8 && x < 14 && y >= 8 && y < 16);
                ASSERT_EQ(mask.getValue(x, y), inside == value) << x << ", " << y;
            }
        }
    }
}

TEST(Template, FindsModelsBesideItsFile) {
    const test::TemporaryDirectory folder;
    const std::string path = folder / "template.xml";
    // The template names its model as plain 'digits', which can be found only relative to the
    // folder of the template file.
    test::writeFile(folder / "digits", test::glyphModel());
    test::writeText(path, R"(<OCR>
        <Recognizer name='digit' type='pca' dataFile='digits'><Map class='4'>four</Map></Recognizer>
        <Item name='it'><Subitem><Character recognizer='digit' x='9' y='9'/></Subitem></Item>
        </OCR>)");
    Template ocrTemplate;
    ASSERT_EQ(ocrTemplate.initialize(path), Template::SUCCESS);
    EXPECT_EQ(ocrTemplate.getFilename(), path);
    test::Screen screen;
    screen.write(9, 9, "4");
    // The Map entry replaces the text of class 4, so the glyph 4 comes out as a word.
    EXPECT_EQ(readItem(ocrTemplate, screen), "four");

    // A failed load also drops what an earlier one had left: items, file name and state. A reused
    // template therefore never answers with its old contents.
    EXPECT_EQ(ocrTemplate.initialize(folder / "other.xml"), Template::FILE_NOT_FOUND);
    EXPECT_FALSE(ocrTemplate.isInitialized());
    EXPECT_TRUE(ocrTemplate.getItems().empty());
    EXPECT_EQ(ocrTemplate.getFilename(), "");
}

TEST(Template, SaysWhatIsWrongWithADocument) {
    // Wraps a character in a valid recognizer, item and subitem, so that the fault under test is
    // the first one met.
    const auto item = [](const std::string& character, const std::string& attributes = "") {
        return kConstant + "<Item name='i' " + attributes + "><Subitem name='s'>" + character +
               "</Subitem></Item>";
    };
    using enum Template::StatusEnum;
    // Each row holds the content of an OCR element, the status to expect and a part of the log.
    // Values are taken strictly: the type 'PCA' fails for its case, '1.5' is no position and '2 '
    // fails for its trailing space. The last two rows succeed although they log something, because
    // incomplete or unreadable field attributes are dropped and the item is kept.
    const struct {
        std::string content;
        Template::StatusEnum status;
        std::string message;
    } cases[] = {
        {"<Item", PARSE_FAILURE, "Failed to parse buffer."},
        {"<Recognizer type='pca'/>", MISSING_ATTRIBUTE,
         "Recognizer element requires 'name' attribute."},
        {"<Recognizer name='a'/>", MISSING_ATTRIBUTE,
         "Recognizer element requires 'type' attribute."},
        {"<Recognizer name='a' type='PCA'/>", INVALID_VALUE, "Recognizer type 'PCA' is invalid."},
        {"<Recognizer name='a' type='constant'/>", RECOGNIZER_FAILURE,
         "Recognizer element requires 'constant' attribute."},
        {"<Recognizer name='a' type='pca' dataFile='missing'/>", RECOGNIZER_FAILURE,
         "Data file not found: /nowhere/missing"},
        {"<Recognizer name='a' type='pca' w='1' H='1' numClasses='1'><Data>AAAA</Data>"
         "</Recognizer>",
         RECOGNIZER_FAILURE, "Recognizer element requires 'NumPCs' attribute."},
        {"<Recognizer name='a' type='constant' constant=''><Map/></Recognizer>", MISSING_ATTRIBUTE,
         "Missing 'class' attribute in Recognizer 'a' Map subitem."},
        {"<Recognizer name='a' type='constant' constant=''><Map class='b'/></Recognizer>",
         INVALID_VALUE, "Bad integer class in Recognizer 'a' : b"},
        {"<Item/>", MISSING_ATTRIBUTE, "Item element requires 'name' attribute."},
        {"<MetaDataItem/>", MISSING_ATTRIBUTE, "MetaDataItem element requires 'Key' attribute."},
        {item("<Character/>"), MISSING_ATTRIBUTE, "Character element requires 'recognizer'"},
        {item("<Character name='n' recognizer='c' position='1'/>"), MISSING_ATTRIBUTE,
         "Neither Item 'pitch' nor Character 'x' and 'y' specified for Character 'n', Subitem 's', "
         "Item 'i'."},
        {item("<Character recognizer='c' position='1.5'/>", "pitch='6'"), INVALID_VALUE,
         "Attribute 'position' fails lexical cast"},
        {item("<Character recognizer='c' x='1' y='2 '/>"), INVALID_VALUE,
         "Attribute 'x' or 'y' fails lexical cast"},
        {item("<Character recognizer='d' x='1' y='2'/>"), INVALID_VALUE,
         "Unknown recognizer 'd' referenced by Character '', Subitem 's', Item 'i'."},
        // These are used all the same.
        {item("", "pitch='6' x='1' y='1' w='9' h='9'"), SUCCESS,
         "Some field attibutes missing from Item 'i', ignoring field attributes."},
        {item("", "pitch='6' x='1' y='1' w='9' h='9' sTrim='a' eTrim='0'"), SUCCESS,
         "Some field attibutes failed lexical cast in Item 'i', ignoring field attributes."},
    };
    for (const auto& [content, status, message] : cases) {
        // A new log for each case keeps a message of an earlier one from satisfying the search.
        const Log log;
        Template ocrTemplate;
        // The folder is where relative data files are looked for, hence the path /nowhere/missing
        // in the table.
        EXPECT_EQ(initialize(ocrTemplate, "<OCR>" + content + "</OCR>", "/nowhere"), status)
            << content;
        EXPECT_EQ(ocrTemplate.isInitialized(), status == SUCCESS);
        EXPECT_NE(log.stream.str().find(message), std::string::npos) << message << "\n"
                                                                     << log.stream.str();
    }

    const Log log;
    Template ocrTemplate;
    // Two levels below the root is too deep, while one level was accepted above.
    EXPECT_EQ(initialize(ocrTemplate, "<a><b><OCR/></b></a>"), PARSE_FAILURE);
    EXPECT_NE(log.stream.str().find("does not contain an OCR element"), std::string::npos);
    // The same template can be loaded after a failure. An unreadable threshold is logged and does
    // not make the document fail.
    EXPECT_EQ(initialize(ocrTemplate, "<OCR brightnessThreshold='high'/>"), SUCCESS);
    EXPECT_NE(log.stream.str().find("brightnessThreshold value 'high' is invalid."),
              std::string::npos);
}

TEST(Template, SurvivesDamagedDocuments) {
    // This item has a format, a complete set of field attributes and an optional cell, so that
    // damage also reaches the code that reads those.
    const std::string document = "<OCR>" + test::glyphRecognizer("d") + kConstant + R"(
        <Item name='it' xOrigin='10' yOrigin='3' pitch='6' format='%1%.%2%'
              x='0' y='0' w='60' h='8' sTrim='0' eTrim='0'>
            <Subitem xOffset='4'><Character recognizer='d' position='3'/></Subitem>
            <Subitem><Character recognizer='c' x='2' y='5' mandatory='no'/></Subitem>
        </Item></OCR>)";
    // The text of the model is left out: damage to that is tested elsewhere.
    const std::size_t end = document.find("</Data>");
    const test::Bytes tail(document.begin() + end, document.end());
    test::Mutator mutator(30);
    test::Screen screen;
    screen.write(10, 3, "0123456789");
    int read = 0;
    for (int round = 0; round < 500; ++round) {
        const test::Bytes damaged = mutator.mutate(tail);
        Template ocrTemplate;
        // Refusing a damaged document is a good outcome. Those still accepted go on to be read.
        if (initialize(ocrTemplate,
                       document.substr(0, end) + std::string(damaged.begin(), damaged.end())) !=
            Template::SUCCESS) {
            continue;
        }
        ++read;
        for (const auto& item : ocrTemplate.getItems()) {
            std::string text;
            // The result is ignored, since damage may change the text or prevent it. What counts
            // is that the call returns.
            item->recognize(text, screen, true);
        }
    }
    // Had no document been accepted, the loop would have shown nothing about recognition.
    EXPECT_GT(read, 0);
}

}  // namespace
}  // namespace quarnel::vision::ocr
