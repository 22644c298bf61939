#pragma once

#include "capture/commands/Command.h"
#include "capture/project/Keys.h"

namespace Fenra {

struct ExportC3DOptions {
    bool IncludeBrimPoints = false;  ///< after those of the face
    bool IncludeTimecode = false;
    bool GroupLabels = true;  ///< "Face:Chin" rather than "Chin"
    bool Stabilize = true;    ///< applies each frame's stabilisation pose
};

/// Writes the points of the whole sequence, replacing the file if that succeeds. The frame rate
/// comes from the capture files, so one of them must be readable.
bool ExportC3D(const std::shared_ptr<VDataManager>& project, const std::string& fileName,
               const ExportC3DOptions& options);

/// The frames from `first` to `last`, both included, which the file numbers from 1.
bool ExportC3D(const std::shared_ptr<VDataManager>& project, const std::string& fileName,
               FrameId first, FrameId last, const ExportC3DOptions& options);

}  // namespace Fenra
