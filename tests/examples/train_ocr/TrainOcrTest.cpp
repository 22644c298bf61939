/*
 * Runs the training script with bad arguments or bad label files and checks that it fails with a
 * message a user can act on. The model file exists beforehand, and since all cases share it, one
 * comparison at the end shows that none of them touched it.
 */
#include <gmock/gmock.h>

#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {
namespace {

TEST(TrainOcr, SaysWhatIsWrongAndKeepsTheModel) {
    const TemporaryDirectory folder;
    writeText(folder / "model", "an earlier one");
    writeText(folder / "none", "");
    writeText(folder / "short", "frame.png 16 44\n");
    // The trailing slash lets a case name its label file by appending to this string.
    const std::string labels = "--cell 12x20 --samples " + folder.path() + '/';
    for (const auto& [arguments, complaint] :
         {std::pair(std::string("--cell 12 --samples x"), "--cell"),
          {"--cell 12x20 --font x --size 0", "--size"},
          {"--cell 12x20 --font /no/such.ttf", "/no/such.ttf: not a font file"},
          {labels + "missing", "No such file"},
          {labels + "none", "There are no characters to learn."},
          {labels + "short", "Not a picture, two numbers and a text: frame.png 16 44"}}) {
        // The case's arguments go last, after the interpreter, the script and the model path.
        std::vector<std::string> command = words(arguments);
        command.insert(command.begin(),
                       {python(), sourcePath("examples/train_ocr.py"), folder / "model"});
        const ProcessResult result = Process(command).wait();
        EXPECT_NE(result.status, 0);
        EXPECT_THAT(result.errors, testing::HasSubstr(complaint));
        EXPECT_THAT(result.errors, testing::Not(testing::HasSubstr("Traceback")));
    }
    EXPECT_EQ(readText(folder / "model"), "an earlier one");
}

}  // namespace
}  // namespace quarnel::test
