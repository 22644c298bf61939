#pragma once

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "core/src/vision/objects/rigid/Similarity.h"
#include "core/src/vision/objects/rigid/View.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// What has become of the picture since an earlier frame.
struct CameraChange {
    Similarity motion;
    Tone tone;  ///< Brings it back into the earlier light.

    CameraChange after(const CameraChange& first) const {
        return {motion.after(first.motion), first.tone.after(tone)};
    }
};

/// The same since each of the earlier frames that an object still remembers.
class CameraPath {
public:
    CameraPath() = default;
    /// Goes on from the last frame, which `from` is, by the `change` to the next one.
    CameraPath(const CameraPath& before, const std::shared_ptr<const Image>& from,
               const CameraChange& change)
        : _last(change), _slightChange(before._slightChange.after(change.tone)) {
        // In an even light, small errors would add up.
        const bool isSlight = _slightChange.strength() < kSlight;
        _last.tone = isSlight ? Tone() : std::exchange(_slightChange, {});
        for (const Part& part : before._parts) {
            if (!part.from.expired()) _parts.push_back({part.from, _last.after(part.change)});
        }
        _parts.push_back({from, _last});
    }

    /// The change from the last frame for one that is not known.
    CameraChange since(const std::shared_ptr<const Image>& frame) const {
        const auto part =
            std::ranges::find(_parts, frame, [](const Part& p) { return p.from.lock(); });
        return part != _parts.end() ? part->change : _last;
    }

private:
    struct Part {
        std::weak_ptr<const Image> from;
        CameraChange change;
    };

    /// In grey levels.
    static constexpr float kSlight = 4;

    CameraChange _last;
    Tone _slightChange;  ///< Of the light, which is too little to be seen yet.
    std::vector<Part> _parts;
};

}  // namespace quarnel::vision::objects
