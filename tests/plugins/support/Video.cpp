/*
 * Feeds encoded video to a decoder and scores the pictures it gives against those that ffmpeg
 * makes of the same clip. `play` cuts the stream into chunks and empties the decoder after each
 * one through `takePictures`, which stores every image as packed bytes. Because no row padding is
 * left, `worstPSNR` can compare two lists of pictures byte by byte. `paintScene` makes source
 * images with known content instead.
 */
#include "tests/plugins/support/Video.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

void require(bool condition, const char* what) {
    if (!condition) throw std::runtime_error(what);
}

}  // namespace

Bytes packedPixels(const Image& image) {
    Bytes pixels;
    for (unsigned int plane = 0; plane < image.getNumberOfPlanes(); ++plane) {
        // Planes after the first count as half as wide and half as high, which fits one-plane
        // formats and 4:2:0. A YUV420 image of 6 x 4 gives 24 + 6 + 6 = 36 bytes.
        const unsigned int step = plane == 0 ? 1 : 2;
        for (unsigned int y = 0; y < image.getHeight() / step; ++y) {
            const unsigned char* row = image.getBaseAddress(plane) + y * image.getStride(plane);
            pixels.insert(pixels.end(), row,
                          row + image.getWidth() / step * image.getBytesPerPixel());
        }
    }
    return pixels;
}

Pictures referencePictures(const Clip& clip, std::size_t pictureBytes,
                           const std::string& pixelFormat) {
    const Bytes all = decodeVideo(clip.path(), pixelFormat);
    // The loop below steps by whole pictures and stops only on exactly `all.end()`, so a remainder
    // has to be refused here.
    require(!all.empty() && all.size() % pictureBytes == 0, "ffmpeg gave pictures of another size");
    Pictures pictures;
    for (auto start = all.begin(); start != all.end(); start += pictureBytes) {
        pictures.emplace_back(start, start + pictureBytes);
    }
    return pictures;
}

double worstPSNR(const Pictures& ours, const Pictures& reference) {
    // Without this, a decoder that gave no pictures would score a perfect infinity.
    if (ours.empty() || ours.size() != reference.size()) return 0;
    double worst = INFINITY;
    for (std::size_t picture = 0; picture < ours.size(); ++picture) {
        const Bytes& a = ours[picture];
        const Bytes& b = reference[picture];
        if (a.size() != b.size()) return 0;
        double squares = 0;
        for (std::size_t i = 0; i < a.size(); ++i) squares += (a[i] - b[i]) * (a[i] - b[i]);
        // The mean squared error is squares / a.size(). If 100 bytes are each off by 1, squares is
        // 100 and the result 10 * log10(65025), about 48.1 dB. Equal pictures are passed over, as
        // they would divide by zero.
        if (squares > 0) worst = std::min(worst, 10 * std::log10(255.0 * 255 * a.size() / squares));
    }
    return worst;
}

void takePictures(codecs::VideoDecoder& decoder, Pictures& pictures,
                  Image::ColorSpaceEnum colorSpace, const std::function<void()>& onPicture) {
    // One image serves for all pictures, so its pixels are copied out before the next decode.
    Image image(colorSpace, Image::TOP_LEFT);
    while (decoder.decode(image)) {
        pictures.push_back(packedPixels(image));
        if (onPicture) onPicture();
    }
}

Pictures play(codecs::VideoDecoder& decoder, std::span<const std::uint8_t> stream,
              std::size_t chunkLength, Image::ColorSpaceEnum colorSpace,
              const std::function<void()>& onPicture) {
    require(decoder.initialize(), "initialize failed");
    const bool reversed = decoder.getDirection() == codecs::DirectionEnum::REVERSE;
    Pictures pictures;
    while (!stream.empty()) {
        const std::size_t length = std::min(chunkLength, stream.size());
        // A reversed stream is taken from its end, but the bytes inside a chunk keep their order.
        // With 2500 bytes in chunks of 1000, the decoder gets 1500 to 2499, then 500 to 1499, then
        // 0 to 499.
        const auto chunk = reversed ? stream.last(length) : stream.first(length);
        stream = reversed ? stream.first(stream.size() - length) : stream.subspan(length);
        require(decoder.read(chunk.data(), length), "read was refused");
        takePictures(decoder, pictures, colorSpace, onPicture);
    }
    // Flushing releases pictures that the decoder still held back, so it is emptied once more.
    require(decoder.flush(), "flush was refused");
    takePictures(decoder, pictures, colorSpace, onPicture);
    return pictures;
}

void paintScene(Image& image, const Size& size, int index, Image::ColorSpaceEnum colorSpace,
                Image::OriginEnum origin) {
    Image scene;
    scene.setParameters(size, Image::RGB24, Image::TOP_LEFT);
    const auto wave = [](double phase) {
        // The values stay between 38 and 218, so the cast can't overflow.
        return static_cast<unsigned char>(128 + 90 * std::sin(phase));
    };
    for (unsigned int y = 0; y < size.getHeight(); ++y) {
        for (unsigned int x = 0; x < size.getWidth(); ++x) {
            // All three channels depend on x through `moved` alone, so each frame shifts the whole
            // pattern 4 pixels to the left.
            const double moved = x + 4.0 * index;
            scene.setRGB(x, y, wave(moved / 17), wave(y / 13.0 + moved / 41),
                         wave((moved + y) / 23));
        }
    }
    Image turned;
    require(scene.moveOrigin(turned, origin) && turned.convert(image, colorSpace), "cannot paint");
}

}  // namespace quarnel::test
