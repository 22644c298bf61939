#pragma once

/// The recorder can burn its frame counter into every picture: eight digits of 16 by 16 pixels,
/// white on black. Positions are those of the first digit's top-left pixel.

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "libs/imagecore/tic_image.h"

class VVeskProperties;

/// Reads a number from an image whose rows follow without padding, by the first byte of each pixel.
///
/// `maxDistance` is how far the worst digit is from its glyph, as a sum of absolute differences.
/// The result is -1 when that is too far; a black area is not, and reads as ones. Digits that do
/// not fit the font or the image give -1 too, and are reported to the assertion handler. `mark`
/// paints the borders of the digits' cells grey.
int FenraCharacterRecogniser(std::uint8_t* image, int bytesPerPixel, int width, int height, int x,
                             int y, int digits, int digitWidth, int digitHeight, int& maxDistance,
                             bool mark);
int FenraCharacterRecogniser(std::uint8_t* image, int bytesPerPixel, int width, int height, int x,
                             int y, int digits, int digitWidth, int digitHeight, bool mark);
/// For the recorder's counter in a picture of 1280 by 720.
int FenraCharacterRecogniser(std::uint8_t* image, int bytesPerPixel, int x, int y, bool mark);

/// Reads the recorder's counter from the first plane of a picture of any size and layout, whatever
/// its contrast and the brightness behind it. Gives -1 unless every digit is clearly one and no
/// other. The position may come from a file, and lie outside the picture.
int ReadBurnInCounter(const ByteImage& picture, int x, int y);

/// Where the counter begins when a recorder with that "system.bundle.version" states `x`.
int CorrectBurnInColumn(int x, std::string_view bundleVersion);

/// False, with `x` and `y` untouched, unless the channel's counter is switched on and placed.
bool GetFrameCountBurnInPosition(const VVeskProperties& properties, int channel, int& x, int& y);

/// Draws into a picture of 1280 pixels a row and 3 bytes a pixel, as far as the buffer goes. Any
/// character but a digit is a blank. False for a negative position.
bool DrawBurnInDigits(std::uint8_t* buffer, std::size_t size, int x, int y, std::string_view text);
