#pragma once

#include <functional>
#include <string>
#include <vector>

#include "quarnel/codecs/VideoDecoder.h"
#include "quarnel/image/Image.h"
#include "tests/support/media/Clip.h"

// Driving the video plug-ins, and comparing their pictures.
namespace quarnel::test {

/// Pictures with their planes tightly packed.
using Pictures = std::vector<Bytes>;

Bytes packedPixels(const Image& image);
/// What ffmpeg decodes; `pictureBytes` is the length of one picture.
Pictures referencePictures(const Clip& clip, std::size_t pictureBytes,
                           const std::string& pixelFormat = "yuv420p");
/// In decibels, of the worst picture; 0 when the counts or lengths differ.
double worstPSNR(const Pictures& ours, const Pictures& reference);

/// Appends what the decoder has ready, and calls `onPicture` for each.
void takePictures(codecs::VideoDecoder& decoder, Pictures& pictures,
                  Image::ColorSpaceEnum colorSpace = Image::YUV420,
                  const std::function<void()>& onPicture = {});
/// Plays a whole stream, in the decoder's direction and in chunks of `chunkLength`.
Pictures play(codecs::VideoDecoder& decoder, std::span<const std::uint8_t> stream,
              std::size_t chunkLength = 1000, Image::ColorSpaceEnum colorSpace = Image::YUV420,
              const std::function<void()>& onPicture = {});

/// Frame `index` of a smooth, moving, coloured pattern with no symmetry.
void paintScene(Image& image, const Size& size, int index, Image::ColorSpaceEnum colorSpace,
                Image::OriginEnum origin = Image::TOP_LEFT);

}  // namespace quarnel::test
