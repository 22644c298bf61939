/*
 * Writes the rows of an imported take to the project: frames and a sequence of them, then for a
 * camera a sensor with its image file and orientation under one id. AddSequence opens its own
 * compound edit but AddSensor opens none, so its caller holds one where the rows should be undone
 * together. IsFirstTake counts sequences, so it tells something about a new take only after
 * AddSequence.
 */
#include "capture/import/CaptureRows.h"

#include <filesystem>

#include "capture/data/CaptureFileInfo.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr double kSquarePixels = 1.0;
/// The head cameras are mounted on their sides.
constexpr double kOrientationDegrees = 90.0;

}  // namespace

std::string VRecordedChannel::GetSensorName() const {
    return Vantrace::Format("pandrel.vesk.%s.channel.%d", m_FirstFrame.GetLoggerIdText(),
                            m_Channel);
}

std::uint64_t VRecordedChannel::GetRecorderVersion() const {
    return ParseOr<std::uint64_t>(GetValueOr(m_Properties, "system.bundle.version"), 0);
}

void AddSequence(const std::shared_ptr<VDatabase>& database, std::size_t frameCount,
                 const std::string& editName) {
    // This only warns. The sequence is added all the same, and IsFirstTake is false from then on.
    if (!database->GetSequences().empty()) {
        VANTRACE_WARN("Fenra",
                      "The project has a take already, on which all steps go on working. Import "
                      "another take into a project of its own.");
    }
    const VScopedCompoundEdit edit(database, editName);
    std::vector<FrameId> frames(frameCount);
    for (FrameId& frame : frames) frame = database->GetFrames().add();
    database->GetSequences().add_next(frames);
}

bool IsFirstTake(const VDatabase& database) {
    return database.GetSequences().size() == 1;
}

SensorId AddSensor(VDatabase& database, const VRecordedChannel& file) {
    const SensorId id = database.GetSensors().add_next(
        {file.GetSensorName(), kSquarePixels, file.m_Width, file.m_Height});
    // A relative name means nothing without the working folder of the import, so that is stored
    // beside it.
    const bool isRelative = std::filesystem::path(file.m_Name).is_relative();
    database.GetImageFileSpecs().add(
        id, {.FileSpec = file.m_Name,
             .StartFrame = file.m_StartOffset,
             .CaptureId = IdentifyCapture(file.m_Name),
             .Folder = isRelative ? std::filesystem::current_path().string() : ""});
    database.GetSensorOrientations().add_or_edit(id, kOrientationDegrees);
    return id;
}

}  // namespace Fenra
