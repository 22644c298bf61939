/*
 * Checks that writing and reading a TIFF through Image leaves alone two process-wide settings of
 * the host program, libtiff's warning handler and OpenCV's thread count.
 */
#include <gtest/gtest.h>
#include <tiffio.h>

#include <opencv2/core/utility.hpp>

#include "quarnel/base/Buffer.h"
#include "quarnel/image/Image.h"

namespace quarnel {
namespace {

int hostsMessages = 0;

void hostsHandler(const char*, const char*, va_list) {
    ++hostsMessages;
}

TEST(Guest, ImagesLeaveTheHostsSettingsAlone) {
    cv::setNumThreads(3);
    const TIFFErrorHandler usual = TIFFSetWarningHandler(&hostsHandler);

    Image image;
    ASSERT_TRUE(image.setParameters(Size(64, 48), Image::BGR24, Image::TOP_LEFT));
    Buffer file;
    testing::internal::CaptureStderr();
    EXPECT_TRUE(image.writeTIFF(file, Image::LZW));
    EXPECT_TRUE(image.readTIFF(file));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(hostsMessages, 0);
    // Setting a handler returns the one it replaces, so this restores the usual handler and also
    // shows that the test's own was still installed.
    EXPECT_EQ(TIFFSetWarningHandler(usual), &hostsHandler);
    EXPECT_EQ(cv::getNumThreads(), 3);
}

}  // namespace
}  // namespace quarnel
