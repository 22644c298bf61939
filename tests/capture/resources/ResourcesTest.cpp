/*
 * Checks that a resource reads the same through either prefix as its source file does by path, and
 * that other forms yield nothing.
 */
#include "capture/resources/Resources.h"

#include <gtest/gtest.h>

#include "tests/support/Files.h"

namespace Fenra {

TEST(Resources, AreTheirFilesByteForByte) {
    const std::string path = quarnel::test::sourcePath("capture/detection/models/forest_black.csv");
    const std::string name = "com.Pandrel.PyFenraBase.RandomForest_BlackBlobs.csv";
    for (const std::string& form : {":" + name, ":/" + name, path}) {
        EXPECT_TRUE(ReadResourceOrFile(form) == quarnel::test::readText(path)) << form;
    }
    // /dev/zero never ends, so reading it to the end would hang.
    for (const std::string& form : {name, ":" + path, std::string(":"), std::string("/dev/zero")}) {
        EXPECT_FALSE(ReadResourceOrFile(form)) << form;
    }
}

}  // namespace Fenra
