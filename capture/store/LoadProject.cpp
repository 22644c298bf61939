/*
 * Loads a project in two phases: VLoader reads the whole file and queues each replacement as a
 * closure, then load_project_file runs the queue. The version is read before anything else,
 * because it decides which tables and fields are looked for. The file is checked for changes and
 * closed before the queue runs, so the closures own the data they bring and refer only to the
 * project, the ranges and the properties. They run in the order in which they were queued, which
 * the start frame correction relies on.
 */
#include <cerrno>
#include <fstream>
#include <system_error>

#include "capture/project/PropertyManager.h"
#include "capture/store/Detections.h"
#include "capture/store/ProjectFile.h"

namespace Fenra::Store {
namespace {

using TChanges = std::vector<std::function<void()>>;

// Runs after the file could not be opened as HDF5, to tell a system error from bad contents. errno
// is cleared first because calls that succeed leave an old value in place. One character is read
// as well, since some failures show only then: a directory can open and fail on the read.
std::string WhyUnreadable(const std::string& fileName) {
    errno = 0;
    std::ifstream(fileName).get();
    return errno ? std::generic_category().message(errno) : "It is not an intact HDF5 file";
}

// Both parts of the version are required. A missing one throws, which ends the load before any
// change is queued, while a missing writer only leaves an empty name in the log. Older and newer
// versions are accepted with a warning.
VVersion ReadProjectVersion(const VFile& file) {
    const std::optional<int> major = file.ReadIntAttribute("/Global", "Version.Major");
    const std::optional<int> minor = file.ReadIntAttribute("/Global", "Version.Minor");
    if (!major || !minor) throw VStoreError("Could not read [/Global]");

    const VVersion version{*major, *minor};
    const std::string writtenBy = file.ReadTextAttribute("/Global", "WrittenBy").value_or("");
    if (version < kCurrentVersion) {
        VANTRACE_WARN("Fenra",
                      "Reading older file [version %d.%d] written by [%s]. Some functionality may "
                      "be missing.",
                      *major, *minor, writtenBy);
    } else if (version > kCurrentVersion) {
        VANTRACE_WARN("Fenra", "Reading newer file [version %d.%d] written by [%s].", *major,
                      *minor, writtenBy);
        VANTRACE_WARN("Fenra",
                      "Current file version is [version %d.%d]. Some functionality may be missing.",
                      kCurrentVersion.m_Major, kCurrentVersion.m_Minor);
    }
    return version;
}

// Moves the start frame of each image file back by two, so 10 becomes 8. The subtraction is done
// in 64 bits because taking 2 from the lowest 32-bit value would overflow a signed integer.
void CorrectStartFrames(const std::shared_ptr<VDatabase>& database) {
    const VScopedCompoundEdit edit(database, "Correct two frame image offset");
    TImageFileSpecsTable& table = database->GetImageFileSpecs();
    for (const SensorId sensor : table.keys()) {
        VImageFileSpec spec = table.rows.find(sensor)->value;
        spec.StartFrame = static_cast<std::int32_t>(std::int64_t{spec.StartFrame} - 2);
        table.edit(sensor, spec);
    }
}

/// Turns a file into a list of changes. None is made until all of the file has been read, so a
/// damaged one cannot leave a project half replaced.
class VLoader {
public:
    // Keeps only a reference to the file, which must therefore outlive the loader.
    VLoader(const VFile& file, std::shared_ptr<VDatabase> database)
        : m_File(file), m_Version(ReadProjectVersion(file)), m_Database(std::move(database)) {}

    // Only queues changes; the caller has to run them. The tables, `ranges` and `properties` are
    // captured by reference and must live until that is done.
    TChanges Read(VPropertyManager* properties, ProjectRanges& ranges, tmv_progress& progress,
                  ProjectLoadOptions options) {
        // `since` is the first version whose files are searched for the table. For an older file
        // nothing is queued and the project's table stays.
        ForEachPlainTable(*m_Database, [&](auto& table, VVersion since) {
            if (m_Version >= since) ReadTable(table);
        });
        if (IsFrom(0, 8)) ReadLabels();

        progress.update(0.1, "Load Track Data");
        // Skipping does not empty the table: the project keeps the track data it has. The same
        // holds for detections below.
        if (!options.SkipTrackData) ReadTable(m_Database->GetTrackData());

        if (!options.SkipDetections) {
            progress.update(0.4, "Load Detections");
            Replace(m_Database->GetDetections(),
                    ReadDetections(m_File, m_Version, progress.sub_progress(0.4, 0.99)));
        }

        progress.update(0.99, "Load");
        if (properties) ReadProperties(*properties);
        if (IsFrom(0, 4)) ReadHeadBarSVG();
        if (IsFrom(0, 5)) ReadTimecodeData();
        if (IsFrom(0, 10)) ReadRange("ActiveRange", ranges.ActiveRange);
        if (IsFrom(0, 14)) ReadRange("ViewRange", ranges.ViewRange);
        // Queued after the plain tables because it edits the image file rows that they bring. A
        // file of version 0.10 is corrected; one of 0.11 or 1.0 is not.
        if (m_Version.m_Major == 0 && !IsFrom(0, 11)) {
            m_Changes.push_back([database = m_Database] { CorrectStartFrames(database); });
        }
        // A plain return would copy the member, and with it all the data that the closures hold.
        return std::move(m_Changes);
    }

private:
    bool IsFrom(int major, int minor) const { return m_Version >= VVersion{major, minor}; }

    // T is deduced from the target alone, so that a value can convert to it, as a VRange does to
    // the optional that receives it.
    template <class T>
    void Assign(T& target, std::type_identity_t<T> value) {
        m_Changes.push_back([&target, value = std::move(value)] { target = value; });
    }

    template <class K, class V>
    void Replace(tdb_table_common_with_key<K, V>& table, VColumns<K, V> columns) {
        m_Changes.push_back([&table, columns = std::move(columns)] {
            table.load(columns.m_Keys, columns.m_Values);
        });
    }

    // A table that the file lacks queues nothing. Capture ids are stored apart from the columns,
    // so they must be filled in before the columns are moved into the closure.
    template <class K, class V>
    void ReadTable(tdb_table_common_with_key<K, V>& table) {
        auto columns = VColumns<K, V>::Read(m_File, "/" + table.name);
        if (!columns) return;
        if constexpr (std::is_same_v<V, VImageFileSpec>) ReadCaptureIds("/" + table.name, *columns);
        Replace(table, std::move(*columns));
    }

    // Each id is an attribute of the table's group, named by way of the sensor's key. Where it is
    // absent the id becomes 0.
    void ReadCaptureIds(const std::string& group, VColumns<SensorId, VImageFileSpec>& files) {
        for (std::size_t i = 0; i < files.m_Keys.size(); ++i) {
            files.m_Values[i].CaptureId =
                m_File.ReadIntAttribute(group, CaptureIdAttribute(files.m_Keys[i])).value_or(0);
        }
    }

    // Repeats are removed while the closure is made, not when it runs. The rows are then added one
    // by one, which keeps their stored order.
    void ReadLabels() {
        const std::optional<TLabels> stored = TLabels::Read(m_File, "/PointLabels");
        if (!stored) return;
        m_Changes.push_back(
            [&table = m_Database->GetPointLabels(), labels = WithoutRepeats(*stored)] {
                table.clear();
                for (std::size_t i = 0; i < labels.m_Keys.size(); ++i) {
                    table.push_back(labels.m_Keys[i], labels.m_Values[i]);
                }
            });
    }

    // A missing list is only logged, and the load goes on. The map is built now, so that a fault
    // in reading the pairs shows before the project is touched.
    void ReadProperties(VPropertyManager& properties) {
        if (!Offers(m_File, "/Properties")) {
            VANTRACE_WARN("Fenra", "Unable to read Properties from fenra file");
            return;
        }
        const auto pairs = ReadVector<TProperty>(m_File, "/Properties");
        const VPropertyManager::TTextMap texts(pairs.begin(), pairs.end());
        m_Changes.push_back([&properties, texts] { properties.SetProperties(texts); });
    }

    // The text is stored as a list of one. With any other count the project keeps the text it has.
    void ReadHeadBarSVG() {
        if (!Offers(m_File, "HeadBarSVG")) return;
        const auto texts = ReadVector<std::string>(m_File, "HeadBarSVG");
        if (texts.size() == 1) Assign(m_Database->m_HeadBarSVG, texts.front());
    }

    void ReadTimecodeData() {
        if (!Offers(m_File, "TimecodeData")) return;
        const VTimecodeData blank{.SystemFrameRate = static_cast<EFenraFrameRate>(-1)};
        const auto records = ReadVector(m_File, "TimecodeData", blank);
        if (!records.empty()) Assign(m_Database->m_TimecodeData, records);
    }

    // A range counts only when both of its ends are stored; with one end missing, the caller's
    // range is left alone.
    void ReadRange(const std::string& name, std::optional<ProjectRanges::VRange>& range) {
        const std::optional<int> start = m_File.ReadIntAttribute("/Misc", name + ".StartIndex");
        const std::optional<int> end = m_File.ReadIntAttribute("/Misc", name + ".EndIndex");
        if (start && end) Assign(range, ProjectRanges::VRange{*start, *end});
    }

    const VFile& m_File;
    VVersion m_Version;
    std::shared_ptr<VDatabase> m_Database;
    TChanges m_Changes;
};

}  // namespace
}  // namespace Fenra::Store

bool load_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       ProjectRanges& ranges, const std::string& fileName, tmv_progress progress,
                       ProjectLoadOptions options) {
    using namespace Fenra::Store;
    // Opening has a try block of its own, so that a file that cannot be opened is logged with a
    // reason, apart from one whose contents fail later.
    std::optional<VFile> file;
    try {
        file.emplace(fileName);
    } catch (const VStoreError&) {
        VANTRACE_ERROR("Fenra", "Failed to read file [%s].", fileName);
        VANTRACE_ERROR("Fenra", "%s.", WhyUnreadable(fileName));
        return false;
    }

    try {
        progress.update(0.0, "Load");
        const TChanges changes =
            VLoader(*file, database).Read(properties.get(), ranges, progress, options);
        // This has to come after the last read and before the first change, because values read
        // during a write may not belong together.
        if (file->HasChanged()) throw VStoreError("The file was written to while it was read");
        file.reset();
        for (const auto& change : changes) change();
        // Comes last, so that the steps recorded by the changes themselves, such as the start
        // frame edit, are forgotten too.
        database->ClearHistory();
        progress.update(1.0);
        return true;
    } catch (const std::exception& error) {
        VANTRACE_ERROR("Fenra", error.what());
        VANTRACE_ERROR("Fenra", "Unable to load .fenra file. Possibly corrupted.");
        return false;
    }
}

bool load_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::shared_ptr<Fenra::VPropertyManager>& properties,
                       const std::string& fileName, tmv_progress progress,
                       ProjectLoadOptions options) {
    // The file's ranges are still read, but into a local that is dropped.
    ProjectRanges ignored;
    return load_project_file(database, properties, ignored, fileName, progress, options);
}

bool load_project_file(const std::shared_ptr<Fenra::VDatabase>& database,
                       const std::string& fileName, tmv_progress progress,
                       ProjectLoadOptions options) {
    // A null manager makes Read pass over the properties, without the warning for a missing list.
    return load_project_file(database, nullptr, fileName, progress, options);
}
