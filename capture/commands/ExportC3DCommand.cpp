#include "capture/commands/ExportC3DCommand.h"

#include "capture/data/DataManager.h"
#include "capture/export/C3DGenerator.h"
#include "capture/formats/c3d/C3DFileWriter.h"
#include "libs/diagnostics/Log.h"
#include "libs/files/ReplaceFile.h"

namespace Fenra {
namespace {

constexpr char kTitle[] = "Export C3D";

struct VNullProgressCallback : IProgressCallback {
    bool Progress(std::uint32_t) override { return true; }
};

/// A failure leaves an earlier export as it was.
bool WriteFile(VC3DSource& source, const std::string& fileName) {
    const auto write = [&](std::ostream& out) {
        VNullProgressCallback progress;
        return VC3DFileWriter().Write(source, out, progress, EC3DPrefixWithSeveralSubjects);
    };
    try {
        quarnel::files::replaceFile(fileName, write);
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

}  // namespace

bool ExportC3D(const std::shared_ptr<VDataManager>& project, const std::string& fileName,
               const ExportC3DOptions& options) {
    return ExportC3D(project, fileName, project->FrameIdFromIndex(0),
                     project->FrameIdFromIndex(project->GetFrameCount() - 1), options);
}

bool ExportC3D(const std::shared_ptr<VDataManager>& project, const std::string& fileName,
               FrameId first, FrameId last, const ExportC3DOptions& options) {
    EFenraFrameRate rate = EFenraFrameRateInvalid;
    if (!project->ReadSystemFrameRate(rate)) {
        VANTRACE_ERROR("Fenra",
                       "%s | Could not determine the correct frame rate. "
                       "Check that .vesk files can be found.",
                       kTitle);
        return false;
    }
    VANTRACE_DEBUG("Fenra", "%s | Frame rate [%s] [%d].", kTitle, FrameRateToName(rate),
                   FrameRateToFps(rate));

    const auto firstIndex = project->FrameIndexFromId(first);
    const auto lastIndex = project->FrameIndexFromId(last);
    if (!firstIndex || !lastIndex || *firstIndex > *lastIndex) {
        VANTRACE_ERROR("Fenra", "%s | Could not determine the frame range to export.", kTitle);
        return false;
    }

    VC3DGenerator generator(project, static_cast<int>(*firstIndex), static_cast<int>(*lastIndex),
                            rate, options.IncludeBrimPoints, options.IncludeTimecode,
                            options.GroupLabels, options.Stabilize);
    if (!WriteFile(generator, fileName)) {
        VANTRACE_ERROR("Fenra", "%s | Saved C3D file failed", kTitle);
        return false;
    }
    VANTRACE_INFO("Fenra", "%s | Saved C3D file successfully.", kTitle);
    return true;
}

}  // namespace Fenra
