/*
 * Measures how well a template reads numbers burned into photographs, with the frames, their texts
 * and the template produced by a script. The script has to run first, because everything else is
 * loaded from its folder. Each frame is read once from RGB and once from YUV 4:2:0, and the
 * results are judged by totals, not one by one.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "quarnel/image/Image.h"
#include "quarnel/vision/ocr/Template.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/photos/Photographs.h"

namespace quarnel::vision::ocr {
namespace {

TEST(Item, ReadsStronglyCodedTextWithoutAnOutline) {
    const test::TemporaryDirectory folder;
    test::runPython("tests/core/src/vision/ocr/burn_numbers.py",
                    {folder.path(), test::photographPath("aero1.jpg"),
                     "/usr/share/fonts/truetype/liberation/LiberationMono-Bold.ttf"});
    Template ocrTemplate;
    ASSERT_EQ(ocrTemplate.initialize(folder / "template.xml"), Template::SUCCESS);
    test::Bytes video = test::readFile(folder / "frames");
    const Size size(320, 240);

    for (const auto space : {Image::RGB24, Image::YUV420}) {
        // The texts hold one line for each item of each frame, in reading order, so they are
        // reopened for the second colour space.
        std::istringstream texts(test::readText(folder / "texts"));
        int read = 0, misread = 0;
        for (std::size_t start = 0; start < video.size(); start += 320 * 240 * 3) {
            Image coded, frame;
            coded.assignReference(video.data() + start, size, Image::RGB24, Image::TOP_LEFT);
            ASSERT_TRUE(coded.convert(frame, space));
            for (const auto& item : ocrTemplate.getItems()) {
                std::string shown, text;
                ASSERT_TRUE(std::getline(texts, shown));
                EXPECT_TRUE(item->recognize(text, frame, false));
                read += text == shown;
                // A wrong text counts as misread only if it has no question mark; one that leaves
                // a character open counts neither as read nor as misread.
                misread += text != shown && text.find('?') == std::string::npos;
            }
        }
        EXPECT_GT(read, 110) << "of 168, in frames of kind " << space;
        EXPECT_LE(misread, 1) << "a 3 that passes for an 8";
    }
}

}  // namespace
}  // namespace quarnel::vision::ocr
