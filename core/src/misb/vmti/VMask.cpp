/*
 * Keeps a mask as runs, pairs of a first pixel number and a length, and converts them from and to
 * raster masks. Pixels are numbered from 1, row by row, across the whole frame. findRuns turns a
 * raster into runs for setBitMask; the getters go the other way through draw, which checks no
 * bounds, so fitsFrame or findBounds must pass the runs first. The polygon and the runs are the
 * two structured items that update, encode and copy handle through Definition::members.
 */
#include "quarnel/misb/vmti/VMask.h"

#include "core/src/misb/vmti/Members.h"
#include "quarnel/image/Mask.h"

namespace quarnel::misb {

using namespace items;

namespace {

using Run = VMask::Run;
using Runs = VMask::Runs;

/// Adds nothing to a number from outside, which could wrap.
bool fitsFrame(const Run& run, const Size& frame) {
    const auto& [start, length] = run;
    const std::uint64_t pixels = std::uint64_t{frame.getWidth()} * frame.getHeight();
    // The second test keeps the subtraction in the third from wrapping. In a 4 by 3 frame, run
    // (12, 1) fits as 1 <= 12 - 11, and (12, 2) does not.
    return start > 0 && start - 1 <= pixels && length <= pixels - (start - 1);
}

std::optional<Rectangle> findBounds(const Runs& runs, const Size& frame) {
    const std::uint64_t width = frame.getWidth();
    std::uint64_t left = width, right = 0, top = frame.getHeight(), bottom = 0;
    for (const Run& run : runs) {
        // An empty run covers no pixel, and its last pixel would fall before its first. With
        // number 0 it is not skipped but refused below.
        if (run.first > 0 && run.second == 0) continue;
        if (!fitsFrame(run, frame)) return std::nullopt;
        const std::uint64_t first = run.first - 1, last = first + run.second - 1;
        // A run that passes the end of a row touches the last column and the first, so it spans
        // the full width. In a frame 10 wide, (8, 5) covers pixels 7 to 11 and gives columns 0 to
        // 10 and rows 0 to 2, ends excluded.
        const bool crossesRows = first / width != last / width;
        left = std::min(left, crossesRows ? 0 : first % width);
        right = std::max(right, crossesRows ? width : last % width + 1);
        top = std::min(top, first / width);
        bottom = std::max(bottom, last / width + 1);
    }
    // Still zero only if no run covered a pixel, as the first that does makes it at least 1.
    if (right == 0) return std::nullopt;
    const Size size(static_cast<unsigned int>(right - left),
                    static_cast<unsigned int>(bottom - top));
    return Rectangle(static_cast<int>(left), static_cast<int>(top), size);
}

/// Draws runs that lie inside `region` of a frame. In sorted order no pixel is drawn twice, however
/// the runs overlap.
void draw(Runs runs, std::uint64_t frameWidth, const Rectangle& region, vision::Mask& mask) {
    const auto left = static_cast<unsigned int>(region.getX());
    const auto top = static_cast<unsigned int>(region.getY());
    std::ranges::sort(runs);
    std::uint64_t pixel = 0;
    for (const auto& [start, length] : runs) {
        const std::uint64_t end = start - 1 + length;
        // Starts where the previous run ended if this one overlaps it: after (1, 5), run (3, 6)
        // draws just pixels 5 to 7.
        pixel = std::max<std::uint64_t>(pixel, start - 1);
        while (pixel < end) {
            const std::uint64_t row = pixel / frameWidth, column = pixel % frameWidth;
            // Stops at the end of the row, since the next row begins a stride further on in the
            // mask.
            const std::uint64_t count = std::min(end - pixel, frameWidth - column);
            std::fill_n(mask.getBaseAddress() + (row - top) * mask.getStride() + (column - left),
                        count, 255);
            pixel += count;
        }
    }
}

Runs findRuns(const vision::Mask& mask) {
    Runs runs;
    if (mask.getImage().getColorSpace() != Image::GREYSCALE) return runs;
    unsigned long long number = 1;
    for (unsigned int y = 0; y < mask.getHeight(); ++y) {
        for (unsigned int x = 0; x < mask.getWidth(); ++x, ++number) {
            if (!mask.getValue(x, y)) continue;
            // Numbers go on across row ends, so in a mask 4 wide the last pixel of row 0 and the
            // first of row 1 form one run, (4, 2).
            const bool continuesRun =
                !runs.empty() && runs.back().first + runs.back().second == number;
            if (!continuesRun) runs.emplace_back(number, 0);
            ++runs.back().second;
        }
    }
    return runs;
}

}  // namespace

struct VMask::Definition {
    static constexpr Item kItems[] = {{POLYGON, structured()}, {BIT_MASK, structured()}};

    static constexpr Format kFormat{
        .items = kItems,
        .localKey = std::to_array(LOCAL_SET_KEY),
    };

    static auto members(auto& mask) {
        return std::tuple(Member{POLYGON, mask._polygon}, Member{BIT_MASK, mask._runs});
    }
};

VMask::VMask() : VMTISet(Definition::kFormat) {}

void VMask::getDefaultLocalSetKey(unsigned char key[16]) {
    std::ranges::copy(LOCAL_SET_KEY, key);
}

bool VMask::update(const klv::LocalSet& set) {
    const Lock lock(_mutex);
    if (set.getKey() != _localKey) return false;
    readItems(_values, Definition::members(*this), set);
    return true;
}

bool VMask::encode(klv::LocalSet& set) const {
    const Lock lock(_mutex);
    return set.set(_localKey) && writeItems(_values, Definition::members(*this), set);
}

bool VMask::copy(VMask& target) const {
    return copyTo(target, [&] {
        copyMembers(_values, Definition::members(*this), Definition::members(target));
    });
}

bool VMask::setBitMask(const vision::Mask& mask) {
    return setMember(BIT_MASK, _runs, findRuns(mask));
}

bool VMask::getBitMask(vision::Mask& mask) const {
    const Size frame = mask.getSize();
    if (frame.getWidth() == 0 || frame.getHeight() == 0) return false;
    mask.clear();
    Runs runs;
    if (!getBitMask(runs)) return false;
    // The runs before the first misfit are drawn all the same; the result is then false with a
    // partly filled mask.
    const auto outlier =
        std::ranges::find_if_not(runs, [&](const Run& run) { return fitsFrame(run, frame); });
    draw({runs.begin(), outlier}, frame.getWidth(), Rectangle(0, 0, frame), mask);
    return outlier == runs.end();
}

bool VMask::getBitMaskROI(Rectangle& region, const Size& frame) const {
    const Lock lock(_mutex);
    const auto bounds = _values.has(BIT_MASK) ? findBounds(_runs, frame) : std::nullopt;
    if (bounds) region = *bounds;
    return bounds.has_value();
}

bool VMask::getBitMask(vision::Mask& mask, Rectangle& region, const Size& frame) const {
    Runs runs;
    const auto bounds = getBitMask(runs) ? findBounds(runs, frame) : std::nullopt;
    if (!bounds) return false;
    region = *bounds;
    if (mask.getSize() != region.getSize() && !mask.setSize(region.getSize())) return false;
    mask.clear();
    draw(std::move(runs), frame.getWidth(), region, mask);
    return true;
}

}  // namespace quarnel::misb
