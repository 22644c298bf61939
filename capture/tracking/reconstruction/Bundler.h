#pragma once

#include <memory>

#include "capture/project/Keys.h"

namespace Fenra {

class VDataManager;

/// Bundle adjustment of one frame: refines its camera poses and its face points, except predicted
/// ones, against their tracked detections. Lenses and head-bar points stay fixed.
///
/// A run that is refused or breaks down logs why, writes nothing and returns false. The edits join
/// whatever compound edit the caller has open.
namespace Bundler {

/// Moves each camera of the global structure on its own, by the points that two cameras see. One
/// that sees too few of them, as when it is covered, keeps its pose.
bool BundleFrameUnconstrained(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame);

/// Moves four cameras as two rigid pairs, and any other number as one body. All need a pose.
bool BundleFrameRigid(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame);

/// Moves each camera of the global structure that sees enough of the head bar to where that has it,
/// whatever the face shows. False, without a word, where none does.
bool BundleCamerasOnHeadBar(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame);

/// Moves each camera of a caddy on its own, within the caddy's structure.
bool BundleCaddyUnconstrained(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame,
                              StructureId i_Caddy);

/// Moves the caddy's first two cameras as one body.
bool BundleCaddyRigid(const std::shared_ptr<VDataManager>& i_DataManager, FrameId i_Frame,
                      StructureId i_Caddy);

}  // namespace Bundler
}  // namespace Fenra
