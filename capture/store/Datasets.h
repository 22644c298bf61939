#pragma once

#include <compare>

#include "capture/store/Layouts.h"
#include "libs/diagnostics/Log.h"

namespace Fenra::Store {

struct VVersion {
    int m_Major;
    int m_Minor;

    auto operator<=>(const VVersion&) const = default;
};

constexpr VVersion kCurrentVersion{0, 15};

/// The result points into `values` and `storage`. Padding is zero.
template <class T>
VElements Pack(std::span<const T> values, TSequenceStorage& storage) {
    constexpr std::size_t kSize = kLayout<T>.Size();
    VElements elements{kLayout<T>.Type(), std::vector<std::byte>(values.size() * kSize)};
    for (std::size_t i = 0; i < values.size(); ++i) {
        kLayout<T>.Pack(values[i], &elements.m_Bytes[i * kSize], storage);
    }
    return elements;
}

template <class T>
void WriteVector(VFile& file, const std::string& path, const std::vector<T>& values) {
    TSequenceStorage storage;
    file.Write(path, Pack<T>(values, storage));
}

/// Members that the file lacks keep their values in `blank`.
template <class T>
std::vector<T> ReadVector(const VFile& file, const std::string& path, const T& blank = T()) {
    TSequenceStorage storage;
    std::vector<T> values;
    file.Read(path, Pack<T>({&blank, 1}, storage),
              [&](const std::byte* element) { kLayout<T>.Unpack(element, values.emplace_back()); });
    return values;
}

/// Whether the file has the dataset. Its absence is logged, but is no reason to give up.
inline bool Offers(const VFile& file, const std::string& path) {
    if (file.Has(path)) return true;
    VANTRACE_ERROR("Fenra", "Could not read [%s]", path);
    return false;
}

/// A table as the file holds it: a group with the datasets "key" and "data", matched by position.
/// A table of bare keys has no "data".
template <class K, class V>
struct VColumns {
    static constexpr bool kHasData = !std::is_empty_v<V>;

    void Write(VFile& file, const std::string& group) const {
        file.CreateGroup(group);
        WriteVector(file, group + "/key", m_Keys);
        if constexpr (kHasData) WriteVector(file, group + "/data", m_Values);
    }

    /// Nothing when the file has no such table.
    static std::optional<VColumns> Read(const VFile& file, const std::string& group) {
        if (!file.Has(group) && !Offers(file, group + "/key")) return std::nullopt;
        VColumns columns{ReadVector<K>(file, group + "/key")};
        if constexpr (kHasData) {
            columns.m_Values = ReadVector<V>(file, group + "/data");
            if (columns.m_Values.size() < columns.m_Keys.size()) {
                throw VStoreError(Vantrace::Format("[%s] has fewer rows than keys", group));
            }
        }
        columns.m_Values.resize(columns.m_Keys.size());
        return columns;
    }

    std::vector<K> m_Keys;
    std::vector<V> m_Values;
};

/// Calls `visit` with each table that is stored under its own name as it is, and with the first
/// version that has it. The track data, the labels and the detections are handled apart.
void ForEachPlainTable(auto& database, auto visit) {
    constexpr VVersion kAlways{std::numeric_limits<int>::min(), 0};
    visit(database.GetFrames(), kAlways);
    visit(database.GetPoints(), kAlways);
    visit(database.GetCameraIntrinsics(), kAlways);
    visit(database.GetCaddyStructures(), kAlways);
    visit(database.GetSensorOrientations(), kAlways);
    visit(database.GetHeadBarPoints(), kAlways);
    visit(database.GetPointProperties(), kAlways);
    visit(database.GetCameraExtrinsics(), kAlways);
    visit(database.GetTransformData(), kAlways);
    visit(database.GetMotionGroupTransforms(), kAlways);
    visit(database.GetPoints3D(), kAlways);
    visit(database.GetSensors(), kAlways);
    visit(database.GetMotionGroups(), kAlways);
    visit(database.GetTransforms(), kAlways);
    visit(database.GetStructures(), kAlways);
    visit(database.GetImageFileSpecs(), kAlways);
    visit(database.GetImageSequenceDrops(), kAlways);
    visit(database.GetSequences(), kAlways);
    visit(database.GetTargetTrackKeys(), VVersion{0, 3});
    visit(database.GetTargetTrackScores(), VVersion{0, 3});
    visit(database.GetSticks(), VVersion{0, 9});
    visit(database.GetStabilizationTransforms(), VVersion{0, 15});
}

/// Of the group "ImageFileSpecs": the `CaptureId` of the sensor's row. Older files have none.
inline std::string CaptureIdAttribute(SensorId sensor) {
    return "CaptureId." + std::to_string(sensor.Value());
}

using TLabels = VColumns<PointId, std::string>;

/// A file holds each point and each label once: repeats are logged and left out.
inline TLabels WithoutRepeats(const TLabels& labels) {
    TStoredLabelsTable unique("PointLabels");
    for (std::size_t i = 0; i < labels.m_Keys.size(); ++i) {
        if (unique.add(labels.m_Keys[i], labels.m_Values[i])) continue;
        VANTRACE_WARN("Fenra", "Dropped the repeated label [%s] of point %d.", labels.m_Values[i],
                      labels.m_Keys[i]);
    }
    return {unique.keys(), unique.values()};
}

}  // namespace Fenra::Store
