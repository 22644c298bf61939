#pragma once

#include <string>
#include <string_view>

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

// Real pictures for the vision tests, and known maps to move them by. Pixel centres lie at whole
// coordinates.
namespace quarnel::test {

/// The path of a sample file of Debian's opencv-doc or python3-skimage, such as "aero1.jpg",
/// "building.jpg", "graf1.png" or "astronaut.png". Throws when neither has it.
std::string photographPath(std::string_view name);

/// Both have rows without gaps, the top one first. Colours are in the order red, green, blue.
tic_grey_image greyPhotograph(std::string_view name);
tic_colour_image colourPhotograph(std::string_view name);

/// Turns by `degrees` (clockwise on a screen) and scales about `centre`, then moves by `shift`.
tnl_matrix_3x3 similarity(double degrees, double scale, const tnl_vector_2& centre,
                          const tnl_vector_2& shift = {0, 0});
tnl_matrix_3x3 translation(double dx, double dy);
tnl_vector_2 mapPoint(const tnl_matrix_3x3& map, const tnl_vector_2& point);

/// What lies at p in `image` lies at `map` p in the result, which has rows without gaps and is
/// black where nothing lands. The interpolation is cubic, at exact positions. Without a size the
/// result is as large as `image`.
tic_grey_image warped(const tic_grey_image& image, const tnl_matrix_3x3& map, int width = 0,
                      int height = 0);
tic_colour_image warped(const tic_colour_image& image, const tnl_matrix_3x3& map, int width = 0,
                        int height = 0);

/// What H.264 leaves of a video of grey frames of 320 x 240 pixels, which follow each other without
/// gaps. The options are ffmpeg's for the encoder.
std::string compressed(std::string_view frames, int frameRate, const std::string& options);

}  // namespace quarnel::test
