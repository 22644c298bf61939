#pragma once

#include "capture/commands/Command.h"

namespace Fenra {

/// Gives a project without a brim the points of a drawing (HeadbarPointsFromSVG.h, which also says
/// what is thrown). They lie in the plane z = 0, in millimetres, with y pointing up the page.
bool ImportCalibrationBrimSVG(const std::shared_ptr<VDataManager>& project,
                              const std::string& fileName);

/// Adds the points whether or not there is a brim. The project keeps the text, even after an undo.
bool ImportCalibrationBrimSVGText(const std::shared_ptr<VDataManager>& project,
                                  const std::string& text);

}  // namespace Fenra
