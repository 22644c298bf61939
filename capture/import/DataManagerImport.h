#pragma once

#include <iosfwd>
#include <memory>
#include <string>
#include <vector>

#include "capture/data/application/AppData.h"
#include "capture/project/Database.h"
#include "capture/vesk/properties/PropertyMap.h"
#include "libs/multiview/progress/tmv_progress.h"

namespace Fenra {

/// Brings captures, head bars and X2D set-ups into a project. An import that fails logs why and
/// leaves the project as it was.
class DataManagerImport {
public:
    DataManagerImport(std::shared_ptr<VDatabase> database, std::shared_ptr<VAppData> appData);

    /// Adds one take, given as a file for each channel in any order: a sequence as long as the
    /// longest channel and a sensor for each, aligned by their burnt-in counters. The clock and the
    /// detector settings are those of the first file. All but the settings is one undo step.
    ///
    /// Channels of one take may also come one after another, and then the first import counts.
    /// Another take is added with a warning, since all steps go on working on the first's frames.
    ///
    /// Both flags are always set. `firstFileProperties` is filled once all headers have been read.
    bool ImportVeskFiles(const std::vector<std::string>& files, tmv_progress progress,
                         bool& usedBurnInNumbers, bool& lockpinsAllZero,
                         TVeskPropertyMap& firstFileProperties);

    /// As above, but it looks for dropped frames only in channels whose lock pin changes, and the
    /// sequence is as long as the shortest channel. Without lock pins or readable counters the
    /// channels are taken to be aligned already. It can be cancelled.
    ///
    /// `forceBurnInLocation` takes the counters' positions from the project's "FrameCountBurnIn"
    /// properties; otherwise these receive the positions that the files state.
    bool ImportVeskFiles(const std::vector<std::string>& files, tmv_progress progress,
                         bool& usedBurnInNumbers, bool& lockpinsAllZero, bool forceBurnInLocation);

    /// Copies the recorder's detector settings into the project's "BlobParameters" properties,
    /// passing over those that are missing or malformed.
    void ImportBlobParameters(const std::string& captureFile);
    void ImportBlobParameters(const TVeskPropertyMap& recorded);

    /// Adds a brim point for every three numbers, up to the first thing that is no number, in one
    /// undo step. False when there is no point.
    bool ImportHeadBar(const std::string& fileName);
    bool ImportHeadBar(std::istream& text);

    /// Adds the file's cameras as sensors and then a sequence of its length: two undo steps. False
    /// also when the file does not describe all its cameras.
    bool ImportX2D(const std::string& fileName);

    /// Adds the group if the project lacks it.
    MotionGroupId GetBrimMotionGroupId();

    /// In the project's first sequence; invalid where there is no such frame.
    FrameId GetFrameIdAtIndex(std::size_t index) const;

private:
    bool AddHeadBar(std::istream& text, const std::string& editName);

    std::shared_ptr<VDatabase> m_Database;
    std::shared_ptr<VAppData> m_AppData;
};

}  // namespace Fenra
