#pragma once

#include "capture/commands/Command.h"

namespace Fenra {

/// Gives a project that has captures, but no lenses yet, the lenses and poses of a calibration
/// file. The file's cameras go to the sensors by position, in the order of their ids; there must
/// be as many, and each must have a key frame.
bool ImportXCP(const std::shared_ptr<VDataManager>& project, const std::string& fileName);

/// Takes only the lenses, and replaces any that the project has.
bool ImportXCPOverwriteIntrinsics(const std::shared_ptr<VDataManager>& project,
                                  const std::string& fileName);

}  // namespace Fenra
