/*
 * Tests the converter that turns text burned into video frames into UAS Datalink and Predator
 * metadata. The first test goes the whole way: a script burns text into a photograph, a template
 * learns to read it, converters fill both sets, and a separate reader checks the packets. The
 * others build small templates from XML strings, partly with recognizers that return a constant,
 * to examine scripts, unreadable and replaced characters, the log and skipped frames. A converter
 * must be given an initialized template before it can convert.
 */
#include "quarnel/misb/OCRConverter.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>
#include <tuple>

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/image/Image.h"
#include "quarnel/misb/PredatorMetadata.h"
#include "quarnel/misb/UASDatalinkMetadata.h"
#include "quarnel/vision/ocr/Template.h"
#include "tests/core/src/vision/ocr/Glyphs.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/media/Probe.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::misb {
namespace {

namespace klv = codecs::klv;
using vision::ocr::Template;

/// A video with twelve items of text burned into it, and the template that reads them. The training
/// of its model takes seconds.
class Overlay {
public:
    // The script draws this many frames, and forEachFrame divides by the same number to find the
    // size of one, so both have to agree.
    static constexpr unsigned int FRAMES = 50;

    Overlay() {
        const std::string font = "/usr/share/fonts/truetype/liberation/LiberationMono-Bold.ttf";
        // Leaves template.xml, texts and frames in the folder. Everything below reads them, so
        // this has to run first.
        test::runPython(
            "tests/core/src/misb/ocr/converter/burn_text.py",
            {folder.path(), test::photographPath("aero1.jpg"), font, std::to_string(FRAMES)});
        // The fatal assertions of GoogleTest cannot be used in a constructor, so a failure is
        // recorded and the construction goes on.
        EXPECT_EQ(layout.initialize(folder / "template.xml"), Template::SUCCESS);
        std::istringstream lines(test::readText(folder / "texts"));
        for (std::string line; std::getline(lines, line);) {
            // A line holds the texts of one frame, separated by tabs, in the order of the
            // template's items. The score relies on that order.
            texts.push_back(StringUtilities::split(line, "\t"));
        }
        pictures = test::readFile(folder / "frames");
    }

    /// Calls `visit` with each frame and its number.
    template <class Visit>
    static void forEachFrame(test::Bytes& pictures, Image::ColorSpaceEnum colorSpace, Visit visit) {
        // The pictures have no headers. A frame takes 640 * 480 * 3 = 921,600 bytes in RGB24 and
        // 460,800 in YUV420, and the division finds either.
        const std::size_t size = pictures.size() / FRAMES;
        for (unsigned int i = 0; i < FRAMES; ++i) {
            // Refers to the caller's pixels, so visit must not keep it beyond the life of the
            // pictures.
            Image frame;
            unsigned char* const data = pictures.data() + i * size;
            if (colorSpace == Image::YUV420) {
                // The first plane has 307,200 bytes and the next a quarter of that, so the third
                // starts at 384,000.
                unsigned char* const planes[] = {data, data + 640 * 480, data + 640 * 480 * 5 / 4};
                frame.assignReference(planes, Size(640, 480), colorSpace, Image::TOP_LEFT, 3);
            } else {
                frame.assignReference(data, Size(640, 480), colorSpace, Image::TOP_LEFT);
            }
            visit(frame, i);
        }
    }

    /// The share of the characters that are read as they were burned in.
    double score(test::Bytes& pictures, Image::ColorSpaceEnum colorSpace) const {
        double right = 0, all = 0;
        forEachFrame(pictures, colorSpace, [&](const Image& frame, unsigned int i) {
            // Moves along with the items of the layout, one text for each.
            auto expected = texts[i].begin();
            for (const auto& item : layout.getItems()) {
                std::string text;
                item->recognize(text, frame, false);
                // Counted even when the lengths differ. Then no character is compared, since they
                // may have shifted: seven characters read for eight expected score 0 of 8.
                all += expected->size();
                for (std::size_t k = 0; text.size() == expected->size() && k < text.size(); ++k) {
                    right += text[k] == (*expected)[k];
                }
                ++expected;
            }
        });
        return right / all;
    }

    /// The frames with noise, as a receiver of H.264 sees them.
    test::Bytes broadcast() const {
        const std::string video = folder / "video.ts";
        // Raw video says nothing about itself, so format, size and rate are given here. The fixed
        // seed and the single thread keep the result the same from run to run.
        test::run(test::words("ffmpeg -v error -f rawvideo -pix_fmt rgb24 -s 640x480 -r 25 -i " +
                              folder / "frames" +
                              " -vf noise=alls=12:allf=t:all_seed=1 -pix_fmt yuv420p -c:v libx264 "
                              "-b:v 2M -maxrate 2M -bufsize 1M -threads 1 " +
                              video));
        return test::decodeVideo(video);
    }

    test::TemporaryDirectory folder;
    Template layout;
    std::vector<std::list<std::string>> texts;  ///< Of each frame, in the order of the items.
    test::Bytes pictures;
};

// The carrier is a local set for Datalink and a universal set for Predator. Hexadecimal text suits
// both the comparison of packets and the input of the reader script.
template <class Carrier, class Metadata>
std::string toPacket(const Metadata& metadata) {
    Carrier carrier;
    EXPECT_TRUE(metadata.encode(carrier));
    return test::toHex(klv::makePacket(carrier.getKey(), carrier.getBytes()));
}

/// Checks what an independent reader finds in a packet, by tag.
void expectItems(const std::string& packet, const std::map<int, double>& numbers,
                 const std::map<int, std::string>& texts) {
    std::istringstream lines(test::runPython("tests/support/klv_reader.py", {}, packet));
    std::size_t found = 0;
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        int tag = 0;
        std::string kind, value;
        double step = 0;
        // The reader prints tag, kind, value and step, separated by spaces. Texts arrive as
        // hexadecimal digits, so a space within one does not break the line.
        words >> tag >> kind >> value >> step;
        if (numbers.contains(tag)) {
            // A number may be off by one step of its encoding; the small addition covers the
            // rounding of the printed decimals.
            EXPECT_NEAR(std::stod(value), numbers.at(tag), step + 1e-6) << "tag " << tag;
        } else if (texts.contains(tag)) {
            const test::Bytes bytes = test::fromHex(value);
            EXPECT_EQ(std::string(bytes.begin(), bytes.end()), texts.at(tag)) << "tag " << tag;
        } else {
            // Tags that the caller did not name are ignored and not counted.
            continue;
        }
        ++found;
    }
    // Catches expected tags that never appeared, which the loop alone would pass over.
    EXPECT_EQ(found, numbers.size() + texts.size());
}

TEST(OCRConverter, ReadsTheTextBurnedIntoAPhotograph) {
    Overlay overlay;
    EXPECT_EQ(overlay.score(overlay.pictures, Image::RGB24), 1);
    // Noise and compression cost some characters, so one in a hundred may be wrong here, while the
    // clean frames must be read perfectly.
    test::Bytes broadcast = overlay.broadcast();
    EXPECT_GE(overlay.score(broadcast, Image::YUV420), 0.99);

    // Initialized with 1 and 4, they have to produce identical packets for every frame.
    OCRConverter single, pooled;
    ASSERT_TRUE(single.initialize(&overlay.layout, 1));
    ASSERT_TRUE(pooled.initialize(&overlay.layout, 4));

    std::string datalink, predator;  // of the first frame
    Overlay::forEachFrame(overlay.pictures, Image::RGB24, [&](const Image& frame, unsigned int) {
        const auto convert = [&](OCRConverter& converter) {
            UASDatalinkMetadata uas;
            PredatorMetadata esd;
            EXPECT_EQ(converter.convert(uas, frame), OCRConverter::SUCCESS);
            EXPECT_EQ(converter.convert(esd, frame), OCRConverter::SUCCESS);
            return std::pair(toPacket<klv::LocalSet>(uas), toPacket<klv::UniversalSet>(esd));
        };
        const auto packets = convert(single);
        EXPECT_EQ(packets, convert(pooled));
        // Keeps the packets of the first frame only, whose burned-in values are spelled out below.
        if (datalink.empty()) std::tie(datalink, predator) = packets;
    });

    constexpr double kTime = 1330905552e6;  // 2012-03-04T23:59:12
    // From degrees, minutes and seconds: 51 30 12.5 is about 51.50347, and 7 39.2 west is about
    // -0.12756.
    constexpr double kLatitude = 51 + 30 / 60.0 + 12.5 / 3600;
    constexpr double kLongitude = -(7 / 60.0 + 39.2 / 3600);
    double latitude, longitude;
    // The target is given as a grid reference, and an independent tool turns it into degrees.
    std::istringstream(test::run({"GeoConvert", "-n", "-p", "3"}, "30UXC9931010163")) >> latitude >>
        longitude;
    expectItems(datalink,
                {{2, kTime},
                 {5, 359},
                 {6, -1},
                 {13, kLatitude},
                 {14, kLongitude},
                 {15, 1234.5},
                 {21, 97},
                 {22, 640},
                 {23, latitude},
                 {24, longitude}},
                {{3, "ORBIT-07"}, {11, "IR-NARROW"}});
    // The same twelve values under the tags of the other set; 1234.5, for example, moves from 15
    // to 26.
    expectItems(predator,
                {{1, latitude},
                 {2, longitude},
                 {5, 640},
                 {8, kTime},
                 {17, 97},
                 {22, -1},
                 {23, 359},
                 {26, 1234.5},
                 {27, kLatitude},
                 {28, kLongitude}},
                {{29, "IR-NARROW"}, {30, "ORBIT-07"}});
}

TEST(OCRConverter, AFailingScriptCostsOnlyItsItem) {
    // Every item writes to the same Predator field, so the last one in the document decides what
    // is found there.
    const auto item = [](const std::string& name, const std::string& field,
                         const std::string& script) {
        return "<Item name='" + name + "' uasDatalinkMetadataItem='" + field +
               "' predatorMetadataItem='Episode Number'><Subitem>"
               "<Character recognizer='text' x='0' y='0'/></Subitem>" +
               script + "</Item>";
    };
    // The recognizer yields 12.5 without looking at the picture, so only the scripts matter. One
    // shared script is not valid and must not take the function mark down with it. Among the items
    // are a field name in unusual case, a script that throws, one that does not parse and a field
    // that does not exist.
    const std::string document =
        "<OCR><Recognizer name='text' type='constant' constant='12.5'/>"
        "<Script>function mark(text) { return '&lt;' + text + '&gt;'; }</Script>"
        "<Script>this is no script</Script>" +
        item("range", "SLANT Range", "") +
        item("throws", "Target Width", "<Script>throw 'no'</Script>") +
        item("broken", "Sensor Latitude", "<Script>value +</Script>") +
        item("other", "No Such Field", "") +
        item("tail", "Platform Tail Number",
             "<Script associate='predatorMetadataItem'>'episode'</Script>"
             "<Script>mark(ocr.range + associate + image.width)</Script>") +
        item("mission", "Mission ID", "<Script associate='predatorMetadataItem'>'last'</Script>") +
        "</OCR>";
    Template layout;
    OCRConverter converter;
    EXPECT_FALSE(converter.initialize(nullptr, 1));
    // The template is still empty here; it has to be initialized before the converter accepts it.
    EXPECT_FALSE(converter.initialize(&layout, 1));
    ASSERT_EQ(layout.initialize(reinterpret_cast<const unsigned char*>(document.data()),
                                document.size(), ""),
              Template::SUCCESS);
    Image frame;
    frame.setParameters(Size(64, 48), Image::GREYSCALE, Image::TOP_LEFT);

    UASDatalinkMetadata uas;
    PredatorMetadata esd;
    // The template is ready by now, but the converter has not been initialized with it.
    EXPECT_FALSE(converter.supportsScripts());
    EXPECT_EQ(converter.convert(uas, frame), OCRConverter::NOT_INITIALIZED);
    ASSERT_TRUE(converter.initialize(&layout, 2));
    EXPECT_EQ(converter.convert(uas, frame), OCRConverter::SUCCESS);
    EXPECT_EQ(converter.convert(esd, frame), OCRConverter::SUCCESS);

    double number = 0;
    std::string text;
    EXPECT_TRUE(uas.getSlantRange(number));
    // Not compared for equality, because the set stores the range in steps.
    EXPECT_TRUE(number > 12);
    // The script threw, so the field stays unset instead of receiving the unscripted 12.5.
    EXPECT_FALSE(uas.getTargetWidth(number));
    EXPECT_NE(uas.getSensorLatitude(number), UASDatalinkMetadata::VALID);
    EXPECT_TRUE(uas.getPlatformTailNumber(text));
    // Joins the text of another item, the name of the attribute being served and the width of the
    // picture. The brackets come from the shared function.
    EXPECT_EQ(text, "<12.5uasDatalinkMetadataItem64>");
    EXPECT_TRUE(uas.getMissionID(text));
    EXPECT_EQ(text, "12.5") << "its script is for the other set";
    EXPECT_TRUE(esd.getEpisodeNumber(text));
    // Written by the mission item, the last in the document, whose script applies to this set
    // only.
    EXPECT_EQ(text, "last");
}

TEST(OCRConverter, MakesNoNumberOfUnreadableCharacters) {
    // The readable 12345 becomes 3762.8. From 12?45, parseFloat would take the leading 12 and
    // produce a believable 3.7, so the converter must refuse that item.
    const std::string feet = "<Script>(parseFloat(value) * 0.3048).toFixed(1)</Script>";
    // Depends on the item named half. As that one reads as a question mark, the script would
    // silently choose north.
    const std::string signedAngle = "<Script>(ocr.half == 'S' ? '-' : '') + value</Script>";
    const auto item = [](const std::string& text, const std::string& attributes,
                         const std::string& script = "") {
        return "<Item " + attributes + "><Subitem><Character recognizer='" + text +
               "' x='0' y='0'/></Subitem>" + script + "</Item>";
    };
    const std::string document =
        "<OCR><Recognizer name='whole' type='constant' constant='12345'/>"
        "<Recognizer name='part' type='constant' constant='12?45'/>"
        "<Recognizer name='angle' type='constant' constant='51.5'/>"
        "<Recognizer name='doubt' type='constant' constant='?'/>" +
        item("whole", "name='a' uasDatalinkMetadataItem='Slant Range'", feet) +
        item("part", "name='b' uasDatalinkMetadataItem='Sensor True Altitude'", feet) +
        item("angle", "name='c' uasDatalinkMetadataItem='Sensor Longitude'") +
        item("doubt", "name='half' uasDatalinkMetadataItem='Mission ID'") +
        item("angle", "name='d' uasDatalinkMetadataItem='Sensor Latitude'", signedAngle) + "</OCR>";
    Template layout;
    ASSERT_EQ(test::initialize(layout, document), Template::SUCCESS);
    OCRConverter converter;
    ASSERT_TRUE(converter.initialize(&layout, 1));
    UASDatalinkMetadata metadata;
    EXPECT_EQ(converter.convert(metadata, test::Screen()), OCRConverter::SUCCESS);

    double number = 0;
    std::string text;
    EXPECT_TRUE(metadata.getSlantRange(number));
    EXPECT_FALSE(metadata.getSensorTrueAltitude(number));
    // The same 51.5 as in the refused latitude, but without a script that leans on a doubtful
    // item.
    EXPECT_EQ(metadata.getSensorLongitude(number), UASDatalinkMetadata::VALID);
    EXPECT_NE(metadata.getSensorLatitude(number), UASDatalinkMetadata::VALID) << "north or south?";
    EXPECT_TRUE(metadata.getMissionID(text));
    // A text field may keep an unreadable character, as nobody takes it for a number.
    EXPECT_EQ(text, "?");
}

TEST(OCRConverter, RepeatsOnlyWhatItsOwnVideoShowed) {
    Template layout;
    ASSERT_EQ(test::initialize(layout, "<OCR>" + test::glyphRecognizer("digit") +
                                           "<Item name='altitude' pitch='6' "
                                           "uasDatalinkMetadataItem='Mission ID'><Subitem>"
                                           "<Character recognizer='digit' position='1'/>"
                                           "<Character recognizer='digit' position='2'/>"
                                           "</Subitem></Item></OCR>"),
              Template::SUCCESS);
    // Both share one template, so remembered characters have to be kept apart by converter.
    OCRConverter converters[2];
    for (const std::string text : {" 28", " 75", " 2 ", "  5"}) {
        // The texts ending in 5 go to the second converter. It has seen 75 and completes the lone
        // 5 to 75, while the first completes the lone 2 to 28.
        const bool isSecond = text.back() == '5';
        OCRConverter& converter = converters[isSecond];
        // Done once per converter, at its first frame, so that the second frame finds what the
        // first one left.
        if (!converter.isInitialized()) {
            ASSERT_TRUE(converter.initialize(&layout, 1));
            converter.setReplaceFailedCharacters(true);
        }
        test::Screen screen;
        screen.write(0, 0, text);
        UASDatalinkMetadata metadata;
        EXPECT_EQ(converter.convert(metadata, screen), OCRConverter::SUCCESS);
        std::string read;
        EXPECT_TRUE(metadata.getMissionID(read));
        EXPECT_EQ(read, isSecond ? "75" : "28");
    }
}

TEST(OCRConverter, SaysWhenTheTemplateLiesBesideTheText) {
    // Four items, one digit each, at the heights 0, 8, 16 and 24, so the number of lines drawn
    // decides how many can be read.
    std::string document = "<OCR>" + test::glyphRecognizer("digit");
    for (const char* line : {"0", "8", "16", "24"}) {
        document += std::string("<Item name='") + line + "' yOrigin='" + line +
                    "' uasDatalinkMetadataItem='Slant Range'><Subitem>"
                    "<Character recognizer='digit' x='6' y='0'/></Subitem></Item>";
    }
    Template layout;
    ASSERT_EQ(test::initialize(layout, document + "</OCR>"), Template::SUCCESS);
    const auto logOf = [&](unsigned int firstLine) {
        std::ostringstream log;
        // The stream is shared by the whole program, so it must be taken back before the local log
        // is destroyed.
        Logger::setStream(&log);
        OCRConverter converter;
        EXPECT_TRUE(converter.initialize(&layout, 1));
        test::Screen screen;
        // Starting at 0 fills all four items and nothing is logged. Starting at 24 fills only the
        // last, hence 1 of 4.
        for (unsigned int y = firstLine; y <= 24; y += 8) screen.write(6, y, "2");
        UASDatalinkMetadata metadata;
        EXPECT_EQ(converter.convert(metadata, screen), OCRConverter::SUCCESS);
        Logger::setStream(nullptr);
        return log.str();
    };
    EXPECT_EQ(logOf(0), "");
    EXPECT_NE(logOf(24).find("1 of 4 items can be read"), std::string::npos);
}

TEST(OCRConverter, SkipsFrames) {
    // A template without items is enough, and even an empty image then converts.
    const std::string document = "<OCR/>";
    Template layout;
    layout.initialize(reinterpret_cast<const unsigned char*>(document.data()), document.size(), "");
    OCRConverter converter;
    ASSERT_TRUE(converter.initialize(&layout, 1));
    converter.setFramesToSkip(2);
    std::string statuses;
    for (int call = 0; call < 7; ++call) {
        UASDatalinkMetadata metadata;
        statuses += std::to_string(converter.convert(metadata, Image()));
    }
    // Two calls are skipped with status 2 before each one that does the work and returns 0, so the
    // first result comes with the third call.
    EXPECT_EQ(statuses, "2202202");
}

}  // namespace
}  // namespace quarnel::misb
