/*
 * Reads head bars from text and camera set-ups from X2D files, and adds them to the project that
 * the class shares with its callers. The input is read and checked in full before a compound edit
 * is opened, so a failed import returns false with the project unchanged. Both ways into the head
 * bar import meet in AddHeadBar and differ in the name of the undo step.
 */
#include "capture/import/DataManagerImport.h"

#include <fstream>
#include <locale>

#include "capture/data/DataManagerBase.h"
#include "capture/formats/x2d/X2DImport.h"
#include "capture/import/CaptureRows.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr TVector3 kGreen{0.0, 1.0, 0.0};

// Fills one point over and over, choosing the coordinate by `numbers % 3`, and stores it at each
// third number. From "1 2 3 4 5" comes the point (1, 2, 3); the two numbers left over bring the
// warning, as does a word after the last point.
std::vector<TVector3> ReadPoints(std::istream& text) {
    // The classic locale reads a dot as the decimal sign whatever the user's settings are. The
    // stream may belong to the caller, so its own locale is put back afterwards.
    const std::locale callersLocale = text.imbue(std::locale::classic());
    std::vector<TVector3> points;
    std::size_t numbers = 0;
    TVector3 point;
    for (; text >> point[numbers % 3]; ++numbers) {
        if (numbers % 3 == 2) points.push_back(point);
    }
    text.imbue(callersLocale);
    if (!points.empty() && (!text.eof() || numbers % 3 != 0)) {
        VANTRACE_WARN("Fenra",
                      "The head bar ends with its point [%d]. What follows is not three numbers.",
                      points.size());
    }
    return points;
}

}  // namespace

DataManagerImport::DataManagerImport(std::shared_ptr<VDatabase> database,
                                     std::shared_ptr<VAppData> appData)
    : m_Database(std::move(database)), m_AppData(std::move(appData)) {}

bool DataManagerImport::ImportHeadBar(const std::string& fileName) {
    std::ifstream text(fileName);
    if (!text) {
        VANTRACE_ERROR("Fenra", "ImportHeadBar failed : Could not open [%1%].", fileName);
        return false;
    }
    return AddHeadBar(text, "Add head bar");
}

bool DataManagerImport::ImportHeadBar(std::istream& text) {
    return AddHeadBar(text, "Add headbar");
}

bool DataManagerImport::AddHeadBar(std::istream& text, const std::string& editName) {
    const std::vector<TVector3> positions = ReadPoints(text);
    if (positions.empty()) {
        VANTRACE_ERROR("Fenra", "ImportHeadBar failed : check format of file");
        return false;
    }
    const VScopedCompoundEdit edit(m_Database, editName);
    VDataManagerBase project(m_Database);
    for (const TVector3& position : positions) project.AddHeadBarPoint(position, kGreen);
    VANTRACE_INFO("Fenra", "ImportHeadBar succeeded");
    return true;
}

bool DataManagerImport::ImportX2D(const std::string& fileName) {
    VX2DImport reader;
    VCameraInfoList info;
    const bool isOpen = reader.Open(fileName.c_str(), true);
    if (isOpen) reader.GetCameraInfo(info);
    // The loop below indexes `m_Cameras` up to the reader's count, so a shorter list has to be
    // refused here.
    if (!isOpen || info.m_Cameras.size() < reader.GetNumberOfCameras()) {
        VANTRACE_ERROR("Fenra", "X2D import failed");
        return false;
    }
    VANTRACE_INFO("Fenra", "X2D Import :  [%d] Sensors, [%d] Frames", reader.GetNumberOfCameras(),
                  reader.GetNumberOfFrames());
    {
        // The block closes this edit before AddSequence opens its own, which keeps the two undo
        // steps apart.
        const VScopedCompoundEdit edit(m_Database, "Add sensors");
        for (std::uint32_t index = 0; index < reader.GetNumberOfCameras(); ++index) {
            const VCameraInfo& camera = info.m_Cameras[index];
            m_Database->GetSensors().add_next({reader.GetCameraName(index), camera.m_AspectRatio,
                                               camera.m_Width, camera.m_Height});
        }
    }
    AddSequence(m_Database, reader.GetNumberOfFrames(), "Add sequence");
    return true;
}

MotionGroupId DataManagerImport::GetBrimMotionGroupId() {
    return VDataManagerBase(m_Database).GetBrimMotionGroup();
}

FrameId DataManagerImport::GetFrameIdAtIndex(std::size_t index) const {
    return VDataManagerBase(m_Database).FrameIdFromIndex(index);
}

}  // namespace Fenra
