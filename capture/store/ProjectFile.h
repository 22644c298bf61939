#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "libs/multiview/progress/tmv_progress.h"

// The project file: one HDF5 file, by convention "*.fenra". docs/project-file.md gives its layout.
// Faults are logged in "Fenra". The project must not change during either call.

namespace Fenra {
class VDatabase;
class VPropertyManager;
}  // namespace Fenra

/// Ranges of frame indices that are kept with a project. The file holds 32 bits of each index.
struct ProjectRanges {
    struct VRange {
        std::int64_t StartIndex = 0;
        std::int64_t EndIndex = 0;

        bool operator==(const VRange&) const = default;
    };

    std::optional<VRange> ActiveRange;
    std::optional<VRange> ViewRange;
};

struct ProjectLoadOptions {
    bool SkipTrackData = false;
    bool SkipDetections = false;
};

/// Replaces the file in one step, so that after a failure the old one is intact. `writtenBy` names
/// the program.
bool save_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       const ProjectRanges& ranges, const std::string& fileName,
                       const std::string& writtenBy, tmv_progress progress);
bool save_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       const std::string& fileName, const std::string& writtenBy,
                       tmv_progress progress);

/// Reads a file of any version. Each table that it holds replaces the project's; the other tables,
/// and ranges that it lacks, stay as they are. A damaged file gives false and changes nothing.
/// `properties` may be null. No step from before or during the load can be undone after it.
bool load_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       ProjectRanges& ranges, const std::string& fileName, tmv_progress progress,
                       ProjectLoadOptions options);
bool load_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       const std::string& fileName, tmv_progress progress,
                       ProjectLoadOptions options);
bool load_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::string& fileName, tmv_progress progress,
                       ProjectLoadOptions options);
