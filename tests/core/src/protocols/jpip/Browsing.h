/*
 * Gives image tests a common way to compare what a client shows with what opj_decompress makes of
 * the same file. A test publishes a compressed picture under a new name, decodes it with the
 * reference decoder, and lets the client fetch it from the server. Both results become packed RGB,
 * and the largest difference between samples is held against a tolerance.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "core/src/codecs/stream/BufferBytes.h"
#include "tests/support/jpip/ImageServer.h"

namespace quarnel::test {

/// RGB, without gaps.
struct Picture {
    Size size;
    Bytes pixels;

    explicit Picture(const Image& image) : size(image.getSize()) {
        for (unsigned int y = 0; y < size.getHeight(); ++y) {
            const unsigned char* row = image.getBaseAddress() + y * image.getStride();
            // Only the 3 bytes per pixel are copied, so padding that the stride adds to a row is
            // left out.
            pixels.insert(pixels.end(), row, row + 3 * size.getWidth());
        }
    }

    /// From a PNM file with one comment, as opj_decompress writes it.
    explicit Picture(const std::string& file) {
        // The type and its line break fill the first three characters, so the next line break
        // found ends the comment, and the dimensions follow.
        std::istringstream text(file.substr(file.find('\n', 3)));
        unsigned int width = 0, height = 0;
        text >> width >> height;
        size = {width, height};
        const std::size_t copies = file[1] == '5' ? 3 : 1;
        // Counted from the end, which spares parsing the rest of the header. A grey picture of 301
        // by 217 has 65317 samples, each stored three times.
        for (const char sample : file.substr(file.size() - 3 * width * height / copies)) {
            pixels.insert(pixels.end(), copies, sample);
        }
    }

    /// The largest difference from the part of `whole` at `offset`, apart from a margin.
    int differenceFrom(const Picture& whole, const Point<unsigned int>& offset = {},
                       unsigned int margin = 0) const {
        int largest = 0;
        for (unsigned int y = margin; y + margin < size.getHeight(); ++y) {
            const std::size_t start =
                3 * ((y + offset.getY()) * whole.size.getWidth() + offset.getX());
            // The margin is added on the left, not subtracted on the right, because unsigned
            // values would wrap. A margin that covers the whole picture leaves nothing to compare
            // and gives 0.
            for (unsigned int i = 3 * margin; i + 3 * margin < 3 * size.getWidth(); ++i) {
                largest = std::max(largest, std::abs(pixels[3 * y * size.getWidth() + i] -
                                                     whole.pixels.at(start + i)));
            }
        }
        return largest;
    }
};

/// A server, a photograph to compress for it, and OpenJPEG's decoder as the judge.
class Browsing : public testing::Test, protected ImageServer {
protected:
    Browsing() { makePicture("photo.ppm", "301 217"); }

    /// Returns the name of a new target.
    std::string publish(const std::string& options, const std::string& extension = ".j2k",
                        const std::string& picture = "photo.ppm") {
        const std::string name = "image" + std::to_string(++_count) + extension;
        compress(picture, name, options);
        return name;
    }

    Picture reference(const std::string& name, const std::string& options = "") {
        const ProcessResult result = Process(words("opj_decompress -i " + path(name) + " -o " +
                                                   path("out.ppm") + " " + options))
                                         .wait();
        EXPECT_EQ(result.status, 0) << result.errors;
        // A warning counts as a failure even if the exit status is 0.
        EXPECT_EQ((result.output + result.errors).find("WARNING"), std::string::npos)
            << result.output;
        return Picture(readText(path("out.ppm")));
    }

    /// Fetches the whole image at the size of `expected`.
    void expectImage(Client& client, const Picture& expected, int tolerance = 0,
                     unsigned int layers = 0) {
        ASSERT_EQ(fetch(client, expected.size, expected.size), Client::STATUS_COMPLETE);
        Image image;
        ASSERT_TRUE(client.getImage(image, layers));
        // Must come before the comparison, which indexes both pictures by their own widths.
        ASSERT_EQ(image.getSize(), expected.size);
        EXPECT_LE(Picture(image).differenceFrom(expected), tolerance);
    }

    // Has to match the size given to makePicture() above.
    const Size kWhole{301, 217};

private:
    int _count = 0;
};

}  // namespace quarnel::test
