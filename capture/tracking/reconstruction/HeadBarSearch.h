#pragma once

#include "capture/project/Rows.h"

namespace Fenra {

class VDataManager;

/// Turns a camera to where its picture shows the head bar, however far it was knocked from where it
/// saw that in `i_Previous`. The pose in `i_Frame` stays as it is when the head bar is not found.
void AimAtHeadBar(VDataManager& i_Project, SensorId i_Sensor, FrameId i_Previous, FrameId i_Frame);

}  // namespace Fenra
