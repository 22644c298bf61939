#pragma once

#include <optional>

#include "capture/project/FrameRate.h"

namespace Fenra {

class VDataManager;

/// In frames per second. For a take at a rate that `EFenraFrameRate` lacks, such as 120 Hz,
/// `systemRate` is invalid and the recorder's clock tells. Nothing without a capture file.
std::optional<double> ReadFrameRate(const VDataManager& manager, EFenraFrameRate& systemRate);

}  // namespace Fenra
