#pragma once

/// These give a project without a brim the points of a built-in template. The templates are for
/// trials and synthetic takes: they match no physical plate.

#include "capture/commands/Command.h"

namespace Fenra {

/// Version 2.0: a drawing of 22 dots and 2 alignment holes.
bool InitializeDefaultHeadbar(const std::shared_ptr<VDataManager>& project);

/// 39 points each. They also set the "HeadBar" properties, which an undo does not restore.
bool InitializeDefaultHeadbarV1_0(const std::shared_ptr<VDataManager>& project);
bool InitializeDefaultHeadbarV1_1(const std::shared_ptr<VDataManager>& project);

}  // namespace Fenra
