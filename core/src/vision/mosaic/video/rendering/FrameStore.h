#pragma once

#include <map>
#include <set>

#include "core/src/vision/mosaic/video/interfaces/Data.h"
#include "libs/imagecore/tic_image.h"

namespace Tarrow {

/// Reads frames back from a movie, as BGR, and interlaced ones as one field. Those that a later
/// tile needs too are kept, as far as a fixed amount of memory goes.
class FrameStore {
public:
    explicit FrameStore(IMovieSource& source) : _source(source) {}

    /// Empty for a frame that cannot be read at that very time.
    tic_colour_image get(Ticks timestamp, bool neededAgain);

private:
    tic_colour_image read(Ticks timestamp);

    IMovieSource& _source;
    std::map<Ticks, tic_colour_image> _kept;
    std::size_t _keptBytes = 0;
    std::set<Ticks> _unreadable;
};

}  // namespace Tarrow
