#include "capture/vesk/BurnIn.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <string>

#include "capture/vesk/properties/Properties.h"
#include "libs/diagnostics/Log.h"

namespace {

constexpr int kGlyphSize = 16;
constexpr int kGlyphPixels = kGlyphSize * kGlyphSize;
constexpr int kGlyphCount = 10;
constexpr int kCounterDigits = 8;
constexpr int kPictureWidth = 1280;
constexpr int kPictureHeight = 720;
constexpr int kLargestDistance = 13'000;
/// Of the best glyph's mismatch to the next one's. Strong compression gives up to 0.4, and what is
/// no digit 0.6 and more.
constexpr double kLargestClearRatio = 0.5;
constexpr std::uint8_t kMarkGrey = 128;
/// No glyph has ink in its last two columns, so these may hang over the picture's edge.
constexpr int kOverhang = 2;

/// Older firmware states the counter's position too far to the left.
constexpr std::uint64_t kFirstBundleWithTruePosition = 201210121352;
constexpr int kOldPositionError = 4;

/// A word for each row, top first; the highest bit is the leftmost pixel.
// clang-format off
constexpr std::uint16_t s_CharacterBitmaps[kGlyphCount][kGlyphSize] = {
    {0x0000, 0x0FC0, 0x1FE0, 0x1860, 0x3870, 0x3030, 0x3030, 0x3030,
     0x3030, 0x3030, 0x3030, 0x1870, 0x1860, 0x1FE0, 0x0FC0, 0x0000},
    {0x0000, 0x0300, 0x0700, 0x0F00, 0x0F00, 0x0300, 0x0300, 0x0300,
     0x0300, 0x0300, 0x0300, 0x0300, 0x0300, 0x0FC0, 0x0FC0, 0x0000},
    {0x0000, 0x0FC0, 0x1FE0, 0x3870, 0x3030, 0x0030, 0x0070, 0x00E0,
     0x01C0, 0x0380, 0x0700, 0x0E00, 0x1C00, 0x3FF0, 0x3FF0, 0x0000},
    {0x0000, 0x0FC0, 0x1FE0, 0x3830, 0x3030, 0x0030, 0x0060, 0x03C0,
     0x03C0, 0x0060, 0x0030, 0x3030, 0x3870, 0x1FE0, 0x0FC0, 0x0000},
    {0x0000, 0x3000, 0x3000, 0x3000, 0x3000, 0x3300, 0x3300, 0x3300,
     0x3300, 0x3FF0, 0x3FF0, 0x0300, 0x0300, 0x0300, 0x0300, 0x0000},
    {0x0000, 0x3FF0, 0x3FF0, 0x3000, 0x3000, 0x3F80, 0x3FC0, 0x00C0,
     0x0060, 0x0030, 0x0030, 0x3030, 0x3870, 0x1FE0, 0x0FC0, 0x0000},
    {0x0000, 0x03F0, 0x03F0, 0x0E00, 0x1C00, 0x1800, 0x3000, 0x3F80,
     0x3FE0, 0x3070, 0x3030, 0x3030, 0x1860, 0x1FE0, 0x0FC0, 0x0000},
    {0x0000, 0x3FF0, 0x3FF0, 0x0030, 0x0030, 0x0070, 0x00E0, 0x01C0,
     0x0380, 0x0700, 0x0E00, 0x1C00, 0x3800, 0x3000, 0x3000, 0x0000},
    {0x0000, 0x0FC0, 0x1FE0, 0x1860, 0x3030, 0x3030, 0x1860, 0x0FC0,
     0x0FC0, 0x1860, 0x3030, 0x3030, 0x1860, 0x1FE0, 0x0FC0, 0x0000},
    {0x0000, 0x0FC0, 0x1FE0, 0x1860, 0x3030, 0x3030, 0x1830, 0x1FF0,
     0x0FF0, 0x0030, 0x0070, 0x00E0, 0x03C0, 0x0F80, 0x0E00, 0x0000},
};
// clang-format on

/// Pixels are counted row by row.
std::uint8_t GlyphPixel(int digit, int pixel) {
    return (s_CharacterBitmaps[digit][pixel / kGlyphSize] & (0x8000 >> pixel % kGlyphSize)) ? 255
                                                                                            : 0;
}

struct VDigitMatch {
    int m_Digit;
    int m_Distance;
};

/// `cell` holds one digit, and may lack the last columns of its `cellWidth`.
VDigitMatch MatchDigit(ByteImage cell, int cellWidth, bool mark) {
    std::array<int, kGlyphCount> distances{};
    for (int digit = 0; digit < kGlyphCount; ++digit) {
        for (int row = 0; row < cell.height(); ++row) {
            for (int column = 0; column < cell.width(); ++column) {
                std::uint8_t& grey = cell(column, row);
                distances[digit] += std::abs(grey - GlyphPixel(digit, row * cellWidth + column));
                const bool onBorder =
                    row == 0 || row == kGlyphSize - 1 || column == 0 || column == kGlyphSize - 1;
                if (mark && onBorder) grey = kMarkGrey;
            }
        }
    }
    const auto best = std::ranges::min_element(distances);
    return {static_cast<int>(best - distances.begin()), *best};
}

/// From 0 for a cell that correlates fully with the glyph, to 2.
double Mismatch(const ByteImage& cell, int digit) {
    double ink = 0, inkGrey = 0, grey = 0, squares = 0;
    for (int row = 0; row < cell.height(); ++row) {
        for (int column = 0; column < cell.width(); ++column) {
            const double value = cell(column, row);
            const bool isInk = GlyphPixel(digit, row * kGlyphSize + column) != 0;
            ink += isInk;
            inkGrey += isInk * value;
            grey += value;
            squares += value * value;
        }
    }
    const double pixels = cell.width() * cell.height();
    const double spread = (pixels * squares - grey * grey) * ink * (pixels - ink);
    return spread > 0 ? 1 - (pixels * inkGrey - ink * grey) / std::sqrt(spread) : 1;
}

/// -1 when several glyphs could be meant, or none.
int ReadClearDigit(const ByteImage& cell) {
    std::array<std::pair<double, int>, kGlyphCount> matches;
    for (int digit = 0; digit < kGlyphCount; ++digit) {
        matches[digit] = {Mismatch(cell, digit), digit};
    }
    std::ranges::sort(matches);
    return matches[0].first <= kLargestClearRatio * matches[1].first ? matches[0].second : -1;
}

/// Where a number stands in a picture.
struct VDigitRow {
    int m_X;
    int m_Y;
    int m_Digits = kCounterDigits;
    int m_DigitWidth = kGlyphSize;
    int m_DigitHeight = kGlyphSize;

    bool FitsInto(const ByteImage& picture) const {
        const std::int64_t right = m_X + std::int64_t{m_DigitWidth} * m_Digits;
        return picture.in_range(m_X, m_Y) && right - kOverhang <= picture.width() &&
               m_DigitHeight <= picture.height() - m_Y;
    }

    /// Reports each broken one to the assertion handler.
    bool CheckPreconditions(const ByteImage& picture) const {
        const std::int64_t width = m_DigitWidth;
        const std::pair<bool, const char*> preconditions[] = {
            {width > 0 && width * m_DigitHeight == kGlyphPixels,
             "DigitPixels * Characters == sizeof( s_CharacterBitmaps )"},
            {m_X < picture.width(), "i_PixelPositionX < i_BitmapWidth"},
            {m_Y < picture.height(), "i_PixelPositionY < i_BitmapHeight"},
            {m_X + width * m_Digits - kOverhang <= picture.width(),
             "i_PixelPositionX + i_DigitWidth * i_Digits <= MaxX"},
            {m_Y + width <= picture.height(), "i_PixelPositionY + i_DigitWidth <= i_BitmapHeight"},
        };
        bool allHold = true;
        for (const auto& [holds, text] : preconditions) {
            if (!holds) Vantrace::CallAssertFailHandler(text, __FILE__, __LINE__);
            allHold = allHold && holds;
        }
        return allHold;
    }

    ByteImage GetCell(const ByteImage& picture, int digit) const {
        const int left = m_X + digit * m_DigitWidth;
        const int width = std::min(m_DigitWidth, picture.width() - left);
        return picture.view_if_inside(left, m_Y, width, m_DigitHeight);
    }

    int Read(const ByteImage& picture, int& maxDistance, bool mark) const {
        std::string text;
        for (int i = 0; i < m_Digits; ++i) {
            const VDigitMatch match = MatchDigit(GetCell(picture, i), m_DigitWidth, mark);
            maxDistance = std::max(maxDistance, match.m_Distance);
            text += static_cast<char>('0' + match.m_Digit);
        }
        return maxDistance > kLargestDistance ? -1 : ParseOr(text, -1);
    }
};

}  // namespace

int FenraCharacterRecogniser(std::uint8_t* image, int bytesPerPixel, int width, int height, int x,
                             int y, int digits, int digitWidth, int digitHeight, int& maxDistance,
                             bool mark) {
    const auto picture =
        ByteImage::strided(width, height, image, width * bytesPerPixel, bytesPerPixel);
    const VDigitRow row{x, y, digits, digitWidth, digitHeight};
    maxDistance = 0;
    if (!row.CheckPreconditions(picture) || !VANTRACE_CHECK(row.FitsInto(picture))) return -1;
    return row.Read(picture, maxDistance, mark);
}

int FenraCharacterRecogniser(std::uint8_t* image, int bytesPerPixel, int width, int height, int x,
                             int y, int digits, int digitWidth, int digitHeight, bool mark) {
    int maxDistance = 0;
    return FenraCharacterRecogniser(image, bytesPerPixel, width, height, x, y, digits, digitWidth,
                                    digitHeight, maxDistance, mark);
}

int FenraCharacterRecogniser(std::uint8_t* image, int bytesPerPixel, int x, int y, bool mark) {
    return FenraCharacterRecogniser(image, bytesPerPixel, kPictureWidth, kPictureHeight, x, y,
                                    kCounterDigits, kGlyphSize, kGlyphSize, mark);
}

int ReadBurnInCounter(const ByteImage& picture, int x, int y) {
    const VDigitRow row{x, y};
    if (!row.FitsInto(picture)) return -1;
    int number = 0;
    for (int i = 0; i < row.m_Digits; ++i) {
        const int digit = ReadClearDigit(row.GetCell(picture, i));
        if (digit < 0) return -1;
        number = 10 * number + digit;
    }
    return number;
}

int CorrectBurnInColumn(int x, std::string_view bundleVersion) {
    const bool isTrue = ParseOr<std::uint64_t>(bundleVersion, 0) >= kFirstBundleWithTruePosition;
    const int error = isTrue ? 0 : kOldPositionError;
    return std::min(x, std::numeric_limits<int>::max() - error) + error;
}

bool GetFrameCountBurnInPosition(const VVeskProperties& properties, int channel, int& x, int& y) {
    const std::string prefix = "hardware.fpga.framecount_burn_in." + std::to_string(channel);
    const auto setting = [&](const char* name) {
        return ParseOr(GetValueOr(properties, prefix + name), -1);
    };
    const int statedX = setting(".pos.x");
    const int statedY = setting(".pos.y");
    if (setting(".enabled") != 1 || statedX == -1 || statedY == -1) return false;

    x = CorrectBurnInColumn(statedX, GetValueOr(properties, "system.bundle.version"));
    y = statedY;
    return true;
}

bool DrawBurnInDigits(std::uint8_t* buffer, std::size_t size, int x, int y, std::string_view text) {
    constexpr std::size_t kBytesPerPixel = 3;
    if (x < 0 || y < 0) return false;

    std::size_t corner = static_cast<std::size_t>(y) * kPictureWidth + x;
    for (const char character : text) {
        const bool isDigit = character >= '0' && character <= '9';
        for (int pixel = 0; pixel < kGlyphPixels; ++pixel) {
            const std::size_t offset =
                kBytesPerPixel * (corner + pixel / kGlyphSize * kPictureWidth + pixel % kGlyphSize);
            if (offset + kBytesPerPixel > size) break;
            const std::uint8_t grey = isDigit ? GlyphPixel(character - '0', pixel) : 0;
            std::fill_n(buffer + offset, kBytesPerPixel, grey);
        }
        corner += kGlyphSize;
    }
    return true;
}
