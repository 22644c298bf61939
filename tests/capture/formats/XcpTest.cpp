/*
 * Reads camera calibrations from XML that Python's own library writes, so that the reader is not
 * tested against a writer of the same code. The fixture runs the script once per test and leaves
 * the file at its path. One test compares sensors, cameras and threshold grids with the script's
 * values, and the other overwrites the file with damaged and deeply nested text.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "capture/formats/xcp/XcpCalibration.h"
#include "capture/formats/xcp/XcpValues.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using namespace testing;

// The first and last cameras are accepted. The second is left out for the two spaces in its
// principal point, though the same gap in a sensor size is accepted, and the third for its device
// ID.
constexpr const char* kWriter = R"(
import sys
from xml.etree.ElementTree import Element, ElementTree, SubElement
root = Element("Cameras")
def add(principal_point, **attributes):
    camera = SubElement(root, "Camera", attributes)
    SubElement(camera, "ThresholdGrid", DATA="v 1 v 1 r 3 0", GRID_SIZE="5 1", TILE_SIZE="8 8 ")
    SubElement(SubElement(camera, "KeyFrames"), "KeyFrame", FOCAL_LENGTH="900",
               PRINCIPAL_POINT=principal_point, POSITION="1 2 +3", ORIENTATION="0 0 2 2",
               PANDREL_RADIAL="1e-7 0", IMAGE_ERROR="0.2")
add("1.5 2", DEVICEID="-3", SENSOR_SIZE="640  480", TYPE="a<b")
add("1.5  2", DEVICEID="4")
add("1.5 2", DEVICEID="5x")
add("1.5 2", DEVICEID="-3", ISDV="1", DEVICEURN="ignored")
ElementTree(root).write(sys.argv[1], "utf-8", xml_declaration=True)
)";

struct XcpFile : Test {
    XcpFile() { run({python(), "-c", kWriter, path}); }

    TemporaryDirectory folder;
    std::string path = folder / "rig.xcp";
    XcpCalibration file;
};

TEST_F(XcpFile, WrittenInPythonReadsBack) {
    const LogCapture log;
    std::vector<XcpSensorInfo> sensors;
    std::vector<XcpCameraCalibration> cameras;
    std::vector<XcpThresholdGrid> grids;
    ASSERT_TRUE(read_xcp_file(path, sensors, cameras, grids));
    // With ISDV set, the ID of -3 is shown as an unsigned 32-bit number: 4294967296 - 3 =
    // 4294967293.
    ASSERT_THAT(sensors, ElementsAre(FieldsAre("qv:-3", "a<b", "", 640, 480, 0),
                                     FieldsAre("dv:4294967293", "", "Video Camera", 0, 0, 0)));
    EXPECT_THAT(log.texts(), ElementsAre(HasSubstr("[qv:4] is left out: its PRINCIPAL_POINT is"),
                                         HasSubstr("its DEVICEID is [5x]")));
    // The orientation is a quaternion that is not normalised. Equal z and w parts mean a quarter
    // turn about z, given here as a rotation vector of length pi / 2.
    EXPECT_THAT(cameras[0], FieldsAre("qv:-3", ElementsAre(0, 0, DoubleEq(std::numbers::pi / 2)),
                                      ElementsAre(1, 2, 3), ElementsAre(1.5, 2),
                                      ElementsAre(1e-7, 0), 900, 0.2));
    // Run lengths alternate and begin with zeros: no zero, two ones, three zeros, five cells in
    // all as the grid size says.
    EXPECT_THAT(grids[0],
                FieldsAre("qv:-3", ElementsAre(0, 0), ElementsAre(5, 1), ElementsAre(0, 2, 3)));
    std::size_t index = 0;
    EXPECT_TRUE(read_xcp_calibration(path, file));
    EXPECT_TRUE(file.FindIndex(-3, index));
    // Both accepted cameras carry the ID -3, and the later one is found.
    EXPECT_EQ(index, 1);
    // A run longer than 65535 is split by an empty run of the other value: 65535 + 0 + 4465 =
    // 70000.
    EXPECT_THAT(Xcp::ParseThresholdRuns("r 70000 0"), ElementsAre(65535, 0, 4465));
    EXPECT_THAT(Xcp::ParseThresholdRuns("1 r x 0"), IsEmpty());
}

TEST_F(XcpFile, SurvivesDamageAndEndlessNesting) {
    const Bytes valid = readFile(path);
    Mutator mutator(2);
    for (int round = 0; round < 2000; ++round) {
        writeFile(path, mutator.mutate(valid));
        read_xcp_calibration(path, file);
    }
    // Closing signs inside quotes, comments or a broken attribute must not hide the depth, and
    // 200,000 levels would exhaust the stack of a reader that recurses without a limit.
    for (const char* level : {"<a>", "<a b='/>'>", "<a><!-- </a> -->", "<a='>"}) {
        std::string text = "<Cameras>";
        for (int depth = 0; depth < 200'000; ++depth) text += level;
        writeText(path, text);
        EXPECT_FALSE(read_xcp_calibration(path, file)) << level;
    }
}

}  // namespace
