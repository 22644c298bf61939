#pragma once

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "core/src/vision/objects/rigid/Similarity.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision::objects {

/// How the camera has moved the picture since each of the earlier frames that an object still
/// remembers.
class CameraPath {
public:
    CameraPath() = default;
    /// Goes on from the last frame, which `from` is, by the `motion` to the next one.
    CameraPath(const CameraPath& before, const std::shared_ptr<const Image>& from,
               const Similarity& motion)
        : _last(motion) {
        for (const Part& part : before._parts) {
            if (!part.from.expired()) _parts.push_back({part.from, motion.after(part.motion)});
        }
        _parts.push_back({from, motion});
    }

    /// The motion from the last frame for one that is not known.
    Similarity since(const std::shared_ptr<const Image>& frame) const {
        const auto part =
            std::ranges::find(_parts, frame, [](const Part& p) { return p.from.lock(); });
        return part != _parts.end() ? part->motion : _last;
    }

private:
    struct Part {
        std::weak_ptr<const Image> from;
        Similarity motion;
    };

    Similarity _last;
    std::vector<Part> _parts;
};

}  // namespace quarnel::vision::objects
