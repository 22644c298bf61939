/*
 * Exports the tracked points of a project to a C3D file. The frame rate and the range of frames
 * are settled first, and a VC3DGenerator is built from them. That generator is the one source for
 * what follows: it is searched for positions, checked for repeated labels and then handed to the
 * writer. Nothing touches the target file until these checks have passed. Missing positions in
 * some frames, shared labels and further takes only cause warnings, while the other problems end
 * the export with false.
 */
#include "capture/commands/ExportC3DCommand.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "capture/data/DataManager.h"
#include "capture/data/FrameRateReading.h"
#include "capture/export/C3DGenerator.h"
#include "capture/formats/c3d/C3DFileWriter.h"
#include "libs/diagnostics/Log.h"
#include "libs/files/ReplaceFile.h"

namespace Fenra {
namespace {

constexpr char kTitle[] = "Export C3D";

// Write asks for a callback, and nobody watches the progress here.
struct VNullProgressCallback : IProgressCallback {
    bool Progress(std::uint32_t) override { return true; }
};

/// Whether there is anything to export. Frames without any position are warned of.
bool HasPositions(VC3DSource& source) {
    VC3DSource::Frame first = 0, last = 0;
    source.GetFrameRange(first, last);
    // Stops at the first point that has a position, so full frames cost little. A source without
    // points makes every frame empty.
    const auto isEmpty = [&](VC3DSource::Frame frame) {
        VC3DPosition position;
        double residual = 0;
        for (VC3DSource::Index point = 0; point < source.GetPointCount(); ++point) {
            if (source.GetPointPosition(frame, point, position, residual)) return false;
        }
        return true;
    };
    // `last` belongs to the range, hence the + 1.
    const auto frames = std::views::iota(first, last + 1);
    const auto empty = std::ranges::count_if(frames, isEmpty);
    // Also true for a range without frames, where both sides are 0.
    if (empty == std::ssize(frames)) {
        VANTRACE_ERROR("Fenra", "%s | There are no points to export. Has the take been tracked?",
                       kTitle);
        return false;
    }
    if (empty > 0) {
        // The second search always finds a frame, since `empty` is above 0 here.
        VANTRACE_WARN("Fenra", "%s | [%d] of [%d] frames have no points, the first of them [%d].",
                      kTitle, empty, std::ssize(frames),
                      *std::ranges::find_if(frames, isEmpty) - 1);
    }
    return true;
}

/// Who reads the file finds only one of the markers that have the same label.
void WarnOfSharedLabels(VC3DSource& source) {
    std::set<std::string> labels;
    std::vector<std::string> shared;
    for (VC3DSource::Index point = 0; point < source.GetPointCount(); ++point) {
        VC3DLabelInfo info;
        source.GetPointInfo(point, info);
        // The first marker with a label goes into the set, and only the later ones count: three
        // markers called "Chin" give two entries.
        if (!labels.insert(info.m_Label).second) shared.push_back(info.m_Label);
    }
    if (shared.empty()) return;
    VANTRACE_WARN("Fenra",
                  "%s | [%d] markers have the label of another, the first of them [%s]. Was the "
                  "take initialized twice?",
                  kTitle, shared.size(), shared.front());
}

/// A failure leaves an earlier export as it was.
bool WriteFile(VC3DSource& source, const std::string& fileName) {
    // Hands the writing to replaceFile as a function, so that replaceFile decides which stream it
    // goes to.
    const auto write = [&](std::ostream& out) {
        VNullProgressCallback progress;
        return VC3DFileWriter().Write(source, out, progress, EC3DPrefixWithSeveralSubjects);
    };
    try {
        quarnel::files::replaceFile(fileName, write);
        // Only a std::system_error is turned into false below. Any other exception passes on to
        // the caller.
        return true;
    } catch (const std::system_error& error) {
        VANTRACE_ERROR("Fenra", "%s | Failed to write file [%s]: %s", kTitle, fileName,
                       error.what());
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
    EFenraFrameRate systemRate = EFenraFrameRateInvalid;
    // Gives the rate in two forms: the number goes to the generator, while `systemRate`, which is
    // filled in by reference, is only logged.
    const std::optional<double> rate = ReadFrameRate(*project, systemRate);
    if (!rate) {
        VANTRACE_ERROR("Fenra",
                       "%s | Could not determine the correct frame rate. "
                       "Check that .vesk files can be found.",
                       kTitle);
        return false;
    }
    VANTRACE_DEBUG("Fenra", "%s | Frame rate [%s] [%d].", kTitle, FrameRateToName(systemRate),
                   *rate);

    // The ids are compared by their place in the project, not by their own values. An unknown id
    // or a reversed range is refused, while first == last exports a single frame.
    const auto firstIndex = project->FrameIndexFromId(first);
    const auto lastIndex = project->FrameIndexFromId(last);
    if (!firstIndex || !lastIndex || *firstIndex > *lastIndex) {
        VANTRACE_ERROR("Fenra", "%s | Could not determine the frame range to export.", kTitle);
        return false;
    }

    VC3DGenerator generator(project, static_cast<int>(*firstIndex), static_cast<int>(*lastIndex),
                            *rate, options.IncludeBrimPoints, options.IncludeTimecode,
                            options.GroupLabels, options.Stabilize);
    // Must come before WriteFile, so that a take without points does not replace an earlier
    // export.
    if (!HasPositions(generator)) return false;
    WarnOfSharedLabels(generator);
    if (const std::size_t takes = project->GetDatabase()->GetSequences().size(); takes > 1) {
        VANTRACE_WARN("Fenra", "%s | The project has [%d] takes. Only the first is exported.",
                      kTitle, takes);
    }
    if (!WriteFile(generator, fileName)) {
        // For a system error WriteFile has already logged the cause, so this line follows a more
        // exact one.
        VANTRACE_ERROR("Fenra", "%s | Saved C3D file failed", kTitle);
        return false;
    }
    VANTRACE_INFO("Fenra", "%s | Saved C3D file successfully.", kTitle);
    return true;
}

}  // namespace Fenra
