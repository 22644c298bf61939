/*
 * Gives a project its first calibration brim from one of three built-in templates. The three entry
 * points differ only in the import they hand to InitializeBrim, which refuses a project that
 * already has brim points, runs the import and logs the outcome. Version 2.0 goes through the SVG
 * importer. Versions 1.0 and 1.1 read a point list, and then write their column of the property
 * table to the project.
 */
#include "capture/commands/InitializeDefaultHeadbarCommand.h"

#include <sstream>

#include "capture/commands/ImportCalibrationBrimSVGCommand.h"
#include "capture/data/DataManager.h"
#include "capture/import/DataManagerImport.h"
#include "capture/resources/Resources.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// One project property with its value for each of the two older templates. ImportPointList picks
// the column through a pointer to member, so another version of this kind needs a new field here
// and a value in each row.
struct VPlateProperty {
    const char* m_Name;
    TPropertyValue m_V1_0;
    TPropertyValue m_V1_1;
};

// clang-format off
const VPlateProperty kPlateProperties[] = {
    {"HeadBar.NumPointsContourBrim",       15,        21},
    {"HeadBar.Plane_A",                    0.0,       0.0},
    {"HeadBar.Plane_B",                    0.0,       0.0},
    {"HeadBar.Plane_C",                    1.0,       1.0},
    {"HeadBar.Plane_D",                    0.0,       0.0},
    {"HeadBar.Logo2RealWorldHomography00", 0.141702,  0.141694},
    {"HeadBar.Logo2RealWorldHomography01", 5.3e-05,   5.4e-05},
    {"HeadBar.Logo2RealWorldHomography02", 0.0,       0.0},
    {"HeadBar.Logo2RealWorldHomography10", 0.000921,  0.000905},
    {"HeadBar.Logo2RealWorldHomography11", -0.138276, -0.13827},
    {"HeadBar.Logo2RealWorldHomography12", 0.0,       0.0},
    {"HeadBar.Logo2RealWorldHomography20", 79.896911, 125.489478},
    {"HeadBar.Logo2RealWorldHomography21", 76.342731, 126.298468},
    {"HeadBar.Logo2RealWorldHomography22", 1.0,       1.0},
    {"HeadBar.LeftLimiter_A",              1,         21},
    {"HeadBar.LeftLimiter_B",              0,         0},
    {"HeadBar.RightLimiter_A",             8,         10},
    {"HeadBar.RightLimiter_B",             9,         11},
};
// clang-format on

std::string ReadTemplate(const std::string& name) {
    // A template that cannot be read becomes empty text, so it is left to the importer to accept
    // or refuse it.
    return ReadResourceOrFile(":/com.Pandrel.FenraPostCommands." + name).value_or("");
}

// The version argument selects the column: with m_V1_1, "HeadBar.NumPointsContourBrim" becomes 21,
// with m_V1_0 it becomes 15.
bool ImportPointList(const VDataManager& project, const std::string& templateName,
                     TPropertyValue VPlateProperty::*version) {
    std::istringstream text(ReadTemplate(templateName));
    if (!DataManagerImport(project.GetDatabase(), project.GetAppData()).ImportHeadBar(text)) {
        return false;
    }
    // Written only once the points are in, so a failed import leaves the properties as they were.
    for (const VPlateProperty& property : kPlateProperties) {
        project.GetPropertyManager()->SetValue(property.m_Name, property.*version);
    }
    return true;
}

// The import is a callable without arguments that returns whether it succeeded. It is called at
// most once, and before this function returns, which is why the callers' lambdas may capture by
// reference.
template <class Import>
bool InitializeBrim(const VDataManager& project, const std::string& version, Import addPoints) {
    const std::string title = "Initialize Default Calibration Brim " + version;
    // Without this check a second call would add another set of points to the existing brim.
    if (!project.GetHeadBarPointIds().empty()) {
        VANTRACE_ERROR("Fenra", "%s | Calibration brim already exists.", title);
        return false;
    }
    if (!addPoints()) {
        VANTRACE_ERROR("Fenra", "%s | Failed.", title);
        return false;
    }
    VANTRACE_INFO("Fenra", "%s | Succeeded.", title);
    return true;
}

}  // namespace

bool InitializeDefaultHeadbar(const std::shared_ptr<VDataManager>& project) {
    return InitializeBrim(*project, "V2.0", [&] {
        // The property table has no column for this version, so none of its values are written
        // here.
        return ImportCalibrationBrimSVGText(project, ReadTemplate("HeadbarV2_0"));
    });
}

bool InitializeDefaultHeadbarV1_0(const std::shared_ptr<VDataManager>& project) {
    return InitializeBrim(*project, "V1.0", [&] {
        return ImportPointList(*project, "HeadbarV1_0", &VPlateProperty::m_V1_0);
    });
}

bool InitializeDefaultHeadbarV1_1(const std::shared_ptr<VDataManager>& project) {
    return InitializeBrim(*project, "V1.1", [&] {
        return ImportPointList(*project, "HeadbarV1_1", &VPlateProperty::m_V1_1);
    });
}

}  // namespace Fenra
