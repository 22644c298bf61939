/*
 * Fetches movie frames through a cache. A kept frame is taken out when it is fetched, and goes
 * back only if the caller needs it again and the budget allows. Timestamps that gave no frame are
 * remembered, so that the movie is not searched for them twice.
 */
#include "core/src/vision/mosaic/video/rendering/FrameStore.h"

#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "libs/imagecore/ops/tic_convert.h"

namespace Tarrow {

tic_colour_image FrameStore::get(Ticks timestamp, bool neededAgain) {
    constexpr std::size_t kBudget = 128 << 20;
    tic_colour_image frame;
    if (const auto kept = _kept.extract(timestamp)) {
        frame = kept.mapped();
        _keptBytes -= frame.size();
    } else if (!_unreadable.contains(timestamp)) {
        frame = read(timestamp);
    }

    if (frame.empty()) {
        _unreadable.insert(timestamp);
    } else if (neededAgain && _keptBytes + frame.size() <= kBudget) {
        _kept[timestamp] = frame;
        _keptBytes += frame.size();
    }
    return frame;
}

tic_colour_image FrameStore::read(Ticks timestamp) {
    IImageWrapper* image = nullptr;
    Ticks found = 0;
    // A frame found at another time counts as unreadable, since the caller's homography belongs to
    // this very timestamp.
    if (!_source.getImageAtTimestamp(timestamp, image, found) || found != timestamp) return {};
    tic_colour_image frame = copyAsBGR(*image);
    tic_grey_image grey;
    copyAsGrey(*image, grey);
    if (tic_shows_two_fields(grey)) frame.deinterlace(true);
    return frame;
}

}  // namespace Tarrow
