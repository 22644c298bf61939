#pragma once

#include "capture/commands/Command.h"

namespace Fenra {

inline constexpr char kROMFrameIndexProperty[] = "InitializeFromROM.ROMFrameIndex";

/// Reads a solved range-of-motion project into the data manager's ROM database, and stores the
/// index of its first frame with face points in `kROMFrameIndexProperty`. After a failure that
/// database is empty.
bool LoadROM(const std::shared_ptr<VDataManager>& project, const std::string& fileName,
             tmv_progress_gui* progressSink);

}  // namespace Fenra
