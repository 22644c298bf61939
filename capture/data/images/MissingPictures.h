#pragma once

#include <cstddef>
#include <map>
#include <set>

#include "capture/project/Keys.h"

namespace Fenra {

class VDataManager;

/// Adds up the pictures that an operation asks for and cannot have, so that the log tells them in
/// one line for each camera.
class VMissingPictures {
public:
    void Count(const TImageId& image, bool isMissing);

    bool IsMissing(const TImageId& image) const;

    /// Warns of each camera without all its pictures, by its name and the first frame. False, with
    /// an error instead, when there was no picture at all, unless the recorder dropped them.
    bool Report(const VDataManager& project, const char* operation) const;

private:
    struct VCamera {
        std::size_t m_Wanted = 0;
        std::set<FrameId> m_Missing;
    };

    std::map<SensorId, VCamera> m_Cameras;
};

}  // namespace Fenra
