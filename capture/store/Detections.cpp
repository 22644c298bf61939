/*
 * Stores detections as one table of keys and values per frame, and reads them back from three
 * generations of files. ReadDetections picks the record type by version, and a converter turns
 * each stored record into a VBlob_V3 while Append joins the tables into one. Writing walks the
 * rows and the frames side by side, so both have to ascend by frame. ReadImageDetections reads a
 * single frame's table instead.
 */
#include "capture/store/Detections.h"

#include <cmath>

namespace Fenra::Store {
namespace {

// Pads to six digits, so frame 42 is "/Temporal/Frame_000042". The writer and the readers have to
// agree on this name.
std::string FrameGroup(FrameId frame) {
    return Vantrace::Format("/Temporal/Frame_%06d", frame.Value());
}

VBlob_V3 WithOrigin(VBlob_V3 blob, EHowWasItGenerated origin) {
    DecodeLegacyDetectionOrigin(origin, blob.DetectionMethod, blob.DetectionColor,
                                blob.LocalizationStatus);
    return blob;
}

// The old record holds half axes, so both are doubled. The angle solves tan(2a) = 2 * termXY /
// (termX - termY): moments of 3, 1 and 1 give atan(1) / 2, about 0.39 radians. Equal termX and
// termY divide to infinity, which gives a quarter of pi with the sign of termXY.
VBlob_V3 ConvertBlobV1ToV3(const VBlob_V1& old) {
    // A round one has no direction, and one that no detector made has no moments.
    const float angle =
        old.termXY == 0 ? 0 : std::atan(old.termXY * 2 / (old.termX - old.termY)) / 2;
    return WithOrigin(
        {old.x, old.y, old.width * 2, old.height * 2, angle, static_cast<float>(old.score)},
        old.HowWasItGenerated);
}

VBlob_V3 ConvertBlobV2ToV3(const VBlob_V2& old) {
    return WithOrigin(
        {old.x, old.y, old.width, old.height, old.angle, static_cast<float>(old.tor_blobness)},
        old.HowWasItGenerated);
}

// Keys and values grow in step, since they are matched by position.
template <class TBlob>
void Append(TDetections& all, const VFile& file, const std::string& group, auto convert) {
    const auto stored = VColumns<TDetectionKey, TBlob>::Read(file, group);
    if (!stored) return;
    all.m_Keys.insert(all.m_Keys.end(), stored->m_Keys.begin(), stored->m_Keys.end());
    for (const TBlob& blob : stored->m_Values) all.m_Values.push_back(convert(blob));
}

template <class TBlob>
TDetections ReadDetectionsPerFrame(const VFile& file, auto convert) {
    TDetections all;
    if (!Offers(file, "/Temporal/Frames")) return all;
    std::set<FrameId> done;
    for (const FrameId frame : ReadVector<FrameId>(file, "/Temporal/Frames")) {
        // A frame that is listed twice is read once, or its detections would be doubled.
        if (done.insert(frame).second) {
            Append<TBlob>(all, file, FrameGroup(frame) + "/Detections", convert);
        }
        // Frames could all name one large table, or tables that were never written.
        if (all.m_Keys.size() > file.GetSize()) {
            throw VStoreError("More detections than the file can hold");
        }
    }
    return all;
}

TDetections ReadDetectionsWholeTable(const VFile& file, tmv_progress& progress) {
    TDetections all;
    progress.update(0.0, "Load Detections (keys)");
    progress.update(0.3, "Load Detections (data)");
    Append<VBlob_V1>(all, file, "/Detections", ConvertBlobV1ToV3);
    return all;
}

}  // namespace

void WriteDetectionsPerFrame(const VDatabase& database, VFile& file) {
    const auto& rows = database.GetDetections().rows;
    if (database.GetSequences().empty() && rows.empty()) return;

    const std::vector<FrameId> frames = database.GetFrames().keys();
    file.CreateGroup("/Temporal");
    WriteVector(file, "/Temporal/Frames", frames);

    auto row = rows.begin();  // the rows ascend by frame too
    for (const FrameId frame : frames) {
        TDetections detections;
        // The iterator never goes back. With frames 1 and 3, the rows of a frame 2 are passed over
        // while frame 3 is filled.
        for (; row != rows.end() && row->first().Frame <= frame; ++row) {
            const TImageId& image = row->key.first;
            if (image.Frame != frame || !database.GetSensors().has_key(image.Sensor)) continue;
            detections.m_Keys.push_back(row->key);
            detections.m_Values.push_back(row->value);
        }
        // HDF5 does not create missing parents here, so the group comes before its table.
        file.CreateGroup(FrameGroup(frame));
        detections.Write(file, FrameGroup(frame) + "/Detections");
    }
}

TDetections ReadDetections(const VFile& file, VVersion version, tmv_progress progress) {
    // Version 0.6 itself is already stored by frame, and 0.12 already has today's records.
    if (version < VVersion{0, 6}) return ReadDetectionsWholeTable(file, progress);
    if (version < VVersion{0, 12}) return ReadDetectionsPerFrame<VBlob_V2>(file, ConvertBlobV2ToV3);
    return ReadDetectionsPerFrame<VBlob_V3>(file, std::identity());
}

bool ReadImageDetections(const VFile& file, FrameId frame, SensorId sensor,
                         std::map<Point2DIndex, VBlob_V3>& detections) {
    try {
        // The read comes before any change to `detections`, so a failed one leaves the map as it
        // was. An index that is already there is overwritten.
        const auto stored = TDetections::Read(file, FrameGroup(frame) + "/Detections");
        for (std::size_t i = 0; stored && i < stored->m_Keys.size(); ++i) {
            const auto& [image, index] = stored->m_Keys[i];
            if (image.Sensor == sensor) detections[index] = stored->m_Values[i];
        }
        return stored.has_value();
    } catch (const VStoreError& error) {
        VANTRACE_ERROR("Fenra", error.what());
        return false;
    }
}

}  // namespace Fenra::Store
