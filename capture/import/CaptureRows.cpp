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

void AddSequence(const std::shared_ptr<VDatabase>& database, std::size_t frameCount,
                 const std::string& editName) {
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

VSensorData DescribeSensor(const VVeskFrameHeader& frame, std::int64_t channel, std::uint32_t width,
                           std::uint32_t height) {
    return {Vantrace::Format("pandrel.vesk.%s.channel.%d", frame.GetLoggerIdText(), channel),
            kSquarePixels, width, height};
}

SensorId AddCaptureSensor(VDatabase& database, const VSensorData& sensor, const std::string& file,
                          int startFrame) {
    const SensorId id = database.GetSensors().add_next(sensor);
    database.GetImageFileSpecs().add(id, {.FileSpec = std::filesystem::absolute(file),
                                          .StartFrame = startFrame,
                                          .CaptureId = IdentifyCapture(file)});
    database.GetSensorOrientations().add_or_edit(id, kOrientationDegrees);
    return id;
}

}  // namespace Fenra
