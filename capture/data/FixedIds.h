#pragma once

/// Ids that mean the same in every project.

#include "capture/project/Keys.h"

namespace Fenra {

/// The structure "Global", which gathers all solved cameras and points.
inline constexpr StructureId GlobalStructureId{1000};

inline constexpr MotionGroupId FaceMotionGroupId{1000};

/// The group of the head bar's points.
inline constexpr MotionGroupId BrimMotionGroupId{1001};

/// A camera pose stored under this frame holds for every frame that has none of its own.
inline constexpr FrameId StaticPoseFrameId{1000000};

}  // namespace Fenra
