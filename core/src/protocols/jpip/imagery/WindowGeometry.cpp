/*
 * Turns a view window, given in pixels of some frame size, into coordinates of the codestream.
 * locateWindow chooses the resolution and carries each axis there by itself, giving the samples to
 * show and the tiles they touch. shareOfTile then takes that result for one tile and widens it to
 * what decoding has to cover.
 */
#include "core/src/protocols/jpip/imagery/WindowGeometry.h"

#include <climits>

namespace quarnel::protocols::jpip {

namespace {

using codecs::jpeg2000::ceilShift;

// Rounds down. Both factors fit in 32 bits, so their product fits in 64; the cap keeps the next
// product in range too. A zero divisor has to be ruled out before.
std::int64_t rescale(std::uint64_t value, std::uint64_t to, std::uint64_t from) {
    return std::min<std::uint64_t>(value * to / from, UINT_MAX);
}

struct Span {
    std::int64_t start, length;

    Span rescaled(std::int64_t to, std::int64_t from) const {
        return {rescale(start, to, from), rescale(length, to, from)};
    }
    /// Moved back, and then cut, until it ends by `end`.
    Span within(std::int64_t end) const {
        // With an end of 100, a start of 90 and a length of 30 become 70 and 30; a length of 150
        // becomes 0 and 100.
        return {std::clamp<std::int64_t>(end - length, 0, start), std::min(length, end)};
    }
};

/// Along one axis, from the full size to the level, counted from the edge of the image.
Span carry(Span span, std::int64_t full, std::int64_t level, std::int64_t image,
           unsigned int reduction) {
    // When the sizes match, the span is exact already. Otherwise it goes by way of the full image:
    // 300 and 60 of 600, in an image of 1000 halved once, become 500 and 100, then 250 and 50.
    if (full != level) {
        span = span.rescaled(image, full).within(image);
        span = {ceilShift(span.start, reduction), ceilShift(span.length, reduction)};
    }
    // Rounding both up can overshoot: 1 and 5 of 6 halve to 1 and 3, which end at 4 in a level of
    // 3, so the start moves back to 0.
    return span.within(level);
}

Area enlarged(const Area& area, std::int64_t x, std::int64_t y) {
    return {area.x0 * x, area.y0 * y, area.x1 * x, area.y1 * y};
}

unsigned int mostLevels(const Header& header, unsigned int components) {
    unsigned int levels = 0;
    for (unsigned int c = 0; c < components; ++c) {
        levels = std::max(levels, header.getNumberOfDecompositionLevels(c));
    }
    return levels;
}

}  // namespace

std::optional<WindowGeometry> locateWindow(const MainHeader& main, const Size& fullSize,
                                           const ViewWindow& window) {
    const std::int64_t fullWidth = fullSize.getWidth(), fullHeight = fullSize.getHeight();
    const auto& [frame, region, offset] = window;
    const Area image = imageArea(main);
    if (fullWidth == 0 || fullHeight == 0 || frame.getWidth() == 0 || frame.getHeight() == 0 ||
        std::max(image.x1, image.y1) > INT_MAX) {
        return std::nullopt;
    }
    const Point<unsigned int> separation = main.getComponentSeparation(0);
    for (unsigned int component = 1; component < main.getNumberOfComponents(); ++component) {
        if (main.getComponentSeparation(component) != separation) return std::nullopt;
    }

    unsigned int reduction = 0;
    Area level = image;
    const unsigned int levels = mostLevels(main, main.getNumberOfComponents());
    // One side that fits is enough to stop: 4000x3000 for a full size of 1000x2000 is halved once,
    // to 2000x1500.
    for (; reduction < levels && level.width() > fullWidth && level.height() > fullHeight;
         ++reduction) {
        level = level.reduced(1);
    }

    const Span x =
        carry(Span{offset.getX(), region.getWidth()}.rescaled(fullWidth, frame.getWidth()),
              fullWidth, level.width(), image.width(), reduction);
    const Span y =
        carry(Span{offset.getY(), region.getHeight()}.rescaled(fullHeight, frame.getHeight()),
              fullHeight, level.height(), image.height(), reduction);
    const Area area = Area{0, 0, x.length, y.length}.moved(level.x0 + x.start, level.y0 + y.start);
    const Area samples = area.subsampled(separation);
    if (samples.empty()) return std::nullopt;
    const std::int64_t factor = std::int64_t{1} << reduction;
    // Enlarging can pass the edge of the image, as a side of 5 halves to 3 and doubles to 6, hence
    // the cut.
    return WindowGeometry{reduction, samples,
                          tileCells(main, enlarged(area, factor, factor) & image)};
}

Area shareOfTile(const WindowGeometry& window, const MainHeader& main, const TilePartHeader& tile) {
    const Area whole = areaOf(tile, 0);
    const std::int64_t factor = std::int64_t{1} << window.reduction;
    const Area share = enlarged(window.samples, factor, factor) & whole;
    // This has to come before the growth, which would give a share to a tile that only lies near
    // the window.
    if (share.empty()) return {};
    const unsigned int levels = mostLevels(tile, main.getNumberOfComponents());
    // A sample of the lowest resolution spans 2^levels at full size, so 5 levels add 4 * 32 = 128
    // on each side.
    return share.grown(std::int64_t{kLowestReach} << levels) & whole;
}

}  // namespace quarnel::protocols::jpip
