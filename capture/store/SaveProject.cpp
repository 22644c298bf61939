/*
 * Writes a project as an HDF5 image in memory and then puts that image in place of the file on
 * disk. Compose builds the image from the tables, ranges, properties and version, using the same
 * group and attribute names that the loader looks for. The file on disk is touched only after the
 * image is complete, so an error while composing leaves it as it was. An exception from either
 * stage is logged and becomes a false result.
 */
#include "capture/project/PropertyManager.h"
#include "capture/store/Detections.h"
#include "capture/store/ProjectFile.h"
#include "libs/files/ReplaceFile.h"

namespace Fenra::Store {
namespace {

// Turns the rows into a column of keys and one of values, where equal positions belong together.
// For image files the copied value gets its FileSpec from GetPath(), and the project's own row is
// not altered.
template <class K, class V, class... Tags>
void WriteTable(const tdb_table_store<K, V, Tags...>& table, VFile& file) {
    VColumns<K, V> columns;
    for (const auto& row : table.rows) {  // One walk, which takes longer than writing does.
        columns.m_Keys.push_back(row.key);
        columns.m_Values.push_back(row.value);
        if constexpr (std::is_same_v<V, VImageFileSpec>) {
            columns.m_Values.back().FileSpec = row.value.GetPath();
        }
    }
    columns.Write(file, "/" + table.name);
}

// Stores the ids that the loader's ReadCaptureIds fetches again. They are attributes of the
// table's group, so the table itself has to be written first.
void WriteCaptureIds(const TImageFileSpecsTable& table, VFile& file) {
    for (const auto& row : table.rows) {
        file.WriteAttribute("/" + table.name, CaptureIdAttribute(row.key),
                            static_cast<int>(row.value.CaptureId));
    }
}

// An unset range writes nothing, and the loader then leaves the caller's range alone. Both ends
// are written together because the loader ignores a single one.
void WriteRange(VFile& file, const std::string& name,
                const std::optional<ProjectRanges::VRange>& range) {
    if (!range) return;
    file.WriteAttribute("/Misc", name + ".StartIndex", static_cast<int>(range->StartIndex));
    file.WriteAttribute("/Misc", name + ".EndIndex", static_cast<int>(range->EndIndex));
}

// Only properties in the project category are stored. Without a manager the list is written all
// the same, but empty.
void WriteProperties(const VPropertyManager* properties, VFile& file) {
    VPropertyManager::TTextMap texts;
    if (properties) properties->GetPropertiesInCategory(VProperty::kProjectCategory, texts);
    WriteVector(file, "/Properties", std::vector<TProperty>(texts.begin(), texts.end()));
}

// The loader refuses a file that lacks either version number. The group is created first because
// attributes need an object to hang on.
void WriteVersion(const std::string& writtenBy, VFile& file) {
    file.CreateGroup("/Global");
    file.WriteAttribute("/Global", "Version.Major", kCurrentVersion.m_Major);
    file.WriteAttribute("/Global", "Version.Minor", kCurrentVersion.m_Minor);
    file.WriteAttribute("/Global", "WrittenBy", writtenBy);
}

// The file is made in memory because HDF5 cannot close one that the disk has failed, and so that
// other threads need not wait for the disk.
VFileImage Compose(const VDatabase& database, const VPropertyManager* properties,
                   const ProjectRanges& ranges, const std::string& writtenBy,
                   tmv_progress& progress) {
    VFile file;
    progress.update(0.0, "Save");
    // The version at which a table was introduced is ignored here, since a save is in the current
    // version and holds them all.
    ForEachPlainTable(database, [&](const auto& table, VVersion) { WriteTable(table, file); });
    WriteCaptureIds(database.GetImageFileSpecs(), file);
    const TPointLabelsTable& labels = database.GetPointLabels();
    WithoutRepeats({labels.ordered_ids(), labels.values()}).Write(file, "/PointLabels");
    WriteVector(file, "TimecodeData", database.m_TimecodeData);
    // Created even when neither range is set, so the group is there but may have no attributes.
    file.CreateGroup("/Misc");
    WriteRange(file, "ActiveRange", ranges.ActiveRange);
    WriteRange(file, "ViewRange", ranges.ViewRange);

    progress.update(0.1, "Save Track Data");
    WriteTable(database.GetTrackData(), file);

    progress.update(0.4, "Save Detections");
    WriteDetectionsPerFrame(database, file);

    progress.update(0.99, "Save");
    WriteProperties(properties, file);
    WriteVersion(writtenBy, file);
    // Wrapped in a list of one, the only count that the loader accepts.
    WriteVector(file, "HeadBarSVG", std::vector{database.m_HeadBarSVG});
    return file.Close();
}

}  // namespace
}  // namespace Fenra::Store

bool save_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       const ProjectRanges& ranges, const std::string& fileName,
                       const std::string& writtenBy, tmv_progress progress) {
    using namespace Fenra::Store;
    try {
        const VFileImage file = Compose(*database, properties.get(), ranges, writtenBy, progress);
        quarnel::files::replaceFile(fileName, file.GetBytes());
        return true;
    } catch (const std::exception& error) {
        VANTRACE_ERROR("Fenra", "Failed to write file [%s]: %s", fileName, error.what());
        return false;
    }
}

bool save_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       const std::string& fileName, const std::string& writtenBy,
                       tmv_progress progress) {
    // The empty ranges mean that the file will hold neither an active nor a view range.
    return save_project_file(database, properties, {}, fileName, writtenBy, progress);
}
