/*
 * Adds the circles of a head bar drawing to a project as brim points, after converting them from
 * the drawing's units and axes. The variant that takes a file refuses a project that already has a
 * brim and then passes the text on to the other.
 */
#include "capture/commands/ImportCalibrationBrimSVGCommand.h"

#include "capture/commands/HeadbarPointsFromSVG.h"
#include "capture/data/DataManager.h"
#include "capture/resources/Resources.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {

bool ImportCalibrationBrimSVG(const std::shared_ptr<VDataManager>& project,
                              const std::string& fileName) {
    if (!project->GetHeadBarPointIds().empty()) {
        VANTRACE_ERROR("Fenra", "%s | Headbar already exists.", "Import Calibration Brim SVG");
        return false;
    }
    // A file that cannot be read becomes an empty text, which has no svg element and so is logged
    // and refused.
    return ImportCalibrationBrimSVGText(project, ReadResourceOrFile(fileName).value_or(""));
}

bool ImportCalibrationBrimSVGText(const std::shared_ptr<VDataManager>& project,
                                  const std::string& text) {
    constexpr TVector3 kGreen{0, 1, 0};

    TDrawingPoints centres;
    // Read before the edit opens, so a bad drawing changes nothing.
    if (!HeadbarPointsFromSVG(text, centres)) return false;

    const double scale = 1 / UserUnitsPerMillimetre(text);
    const VScopedCompoundEdit edit(project, "Initialize Default Calibration Brim V2.0");
    project->GetDatabase()->SetHeadBarSVG(text);
    for (const auto& [x, y] : centres) {
        // SVG counts y downwards, hence the sign. At 2 units a millimetre, (20, 10) becomes (10,
        // -5, 0).
        project->AddHeadBarPoint({x * scale, -y * scale, 0}, kGreen);
    }
    return true;
}

}  // namespace Fenra
