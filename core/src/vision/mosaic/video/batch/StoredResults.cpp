// The intermediate files of the batch mosaicker.

#include <fstream>

#include "core/src/vision/mosaic/video/batch/MetadataFile.h"
#include "core/src/vision/mosaic/video/batch/Stages.h"
#include "core/src/vision/mosaic/video/layout/GraphUtils.h"
#include "core/src/vision/mosaic/video/support/FileForms.h"

namespace quarnel::vision {

using namespace BatchVideoMosaickerSupplement;
using ResultEnum = BatchVideoMosaicker::ResultEnum;

namespace {

/// Whether `matching` is `tracking` with more edges between the same key frames.
bool extends(const Tarrow::ITrackingData& matching, const Tarrow::ITrackingData& tracking) {
    const auto& whole = dynamic_cast<const Tarrow::VTrackingData&>(matching);
    const auto& start = dynamic_cast<const Tarrow::VTrackingData&>(tracking);
    // The tracking entries have to be the start of the matching ones: [a, b] against [a, b, c]
    // runs to the end of the first list, [a, b] against [a, c] does not. Equal vertex counts then
    // mean that the further pairs bring in no new key frame.
    return std::ranges::mismatch(start.getEntries(), whole.getEntries()).in1 ==
               start.getEntries().end() &&
           BuildMatchGraph(whole).GetVertexCount() == BuildMatchGraph(start).GetVertexCount();
}

}  // namespace

template <class Value>
ResultEnum BatchVideoMosaicker::Stages::save(const Value& value, const std::string& file,
                                             const std::string& subject) {
    // A file that breaks off between two pairs could not be told from a complete one.
    files::Replacement stored(_settings.directory + file);
    TarrowBinaryOutputStream stream(stored.stagedPath());
    // Closing counts as part of the writing and comes before the commit. When serializing or
    // closing fails, `commit` is not called.
    const bool written = Tarrow::serialize(value, stream) == Tarrow::ESuccess && stream.close();
    if (written && stored.commit()) return SUCCESS;
    return report(OUTPUT_FILE_ERROR, "Error serializing " + subject + '.');
}

template <class Value>
ResultEnum BatchVideoMosaicker::Stages::load(Value& value, const std::string& file,
                                             const std::string& subject) {
    TarrowBinaryInputStream stream(_settings.directory + file);
    // Read into a local value first, so that a damaged file leaves the member as it was.
    Value stored;
    // A short read can look like the end of the data, so the stream is asked as well.
    if (Tarrow::deserialize(stored, stream) != Tarrow::ESuccess || stream.hasFailed()) {
        return report(ERROR_OCCURRED, "Error deserializing " + subject + '.');
    }
    value = std::move(stored);
    return SUCCESS;
}

ResultEnum BatchVideoMosaicker::Stages::saveAreaAndMask() {
    const ResultEnum result = save(_activeArea, _settings.roiFile, "ROI");
    return result == SUCCESS ? save(_mask, _settings.maskFile, "mask") : result;
}

ResultEnum BatchVideoMosaicker::Stages::savePairs(const Tarrow::ITrackingData& pairs,
                                                  const std::string& file,
                                                  const std::string& subject) {
    return save(pairs, file, subject);
}

ResultEnum BatchVideoMosaicker::Stages::loadROI() {
    return load(_activeArea, _settings.roiFile, "ROI");
}

ResultEnum BatchVideoMosaicker::Stages::loadMask() {
    Tarrow::Owned<Tarrow::IImageWrapper> mask;
    if (const ResultEnum result = load(mask, _settings.maskFile, "mask")) return result;
    // The loaded image is copied into `_mask` and released when this method ends. A copy that
    // fails gives the same message as a damaged file.
    return takeMask(*mask) ? SUCCESS : report(ERROR_OCCURRED, "Error deserializing mask.");
}

ResultEnum BatchVideoMosaicker::Stages::loadTrackingData() {
    const ResultEnum result = load(_trackingData, _settings.trackingFile, "tracking data");
    // The frames recorded by `trackMotion` belong to the pairs of that run, which the loaded ones
    // replace.
    if (result == SUCCESS) _tracked.clear();
    // Matching data made from other pairs would otherwise win in `layOut`. When it extends the
    // loaded pairs it stays, so tracking data can also be loaded after matching data.
    if (result == SUCCESS && _matchingData && !extends(*_matchingData, *_trackingData)) {
        _matchingData.reset();
    }
    return result;
}

ResultEnum BatchVideoMosaicker::Stages::loadMatchingData() {
    const ResultEnum result = load(_matchingData, _settings.matchingFile, "matching data");
    if (result == SUCCESS) _tracked.clear();
    return result;
}

ResultEnum BatchVideoMosaicker::Stages::setMetadata(const MetadataList* metadata, bool save) {
    _metadata.reset();
    // Null clears the metadata and writes no file, even when `save` is true.
    if (!metadata) return SUCCESS;
    TarrowMetadataDB database;
    for (const auto& [camera, timestamp] : *metadata) {
        database.add(toCornerRecord(camera, timestamp));
    }
    // An empty list leaves `_metadata` without a value, so the layout is planar. This comes before
    // the file is written, so a failed save does not undo it.
    if (database.getCount() > 0) _metadata = std::move(database);
    if (!save) return SUCCESS;

    files::Replacement file(_settings.directory + _settings.metadataFile);
    if (!file.isOpen()) return report(OUTPUT_FILE_ERROR, "Error opening output file for metadata.");
    std::string lines = MetadataFile::header();
    for (const auto& [camera, timestamp] : *metadata) {
        lines += MetadataFile::format(toCornerRecord(camera, timestamp));
    }
    if (file.stage(lines) && file.commit()) return SUCCESS;
    return report(OUTPUT_FILE_ERROR, "Error serializing metadata.");
}

ResultEnum BatchVideoMosaicker::Stages::loadMetadata() {
    constexpr const char* kDamaged = "Error deserializing metadata.";
    std::ifstream file(_settings.directory + _settings.metadataFile, std::ios::binary);
    if (!file) return report(METADATA_ERROR, "Error opening metadata input file.");
    std::string line;
    // Only the number of fields in the first line is checked, not its words.
    if (!std::getline(file, line) || !MetadataFile::hasNineFields(line)) {
        return report(METADATA_ERROR, kDamaged);
    }

    _metadata.emplace();
    // A last line without its end may have been cut short within a number.
    while (std::getline(file, line).good()) {
        if (_abortSwitch.isRequested()) return ABORTED;
        // A wrong number of fields gives METADATA_ERROR, while nine fields of which one is not a
        // number give ERROR_OCCURRED below.
        if (!MetadataFile::hasNineFields(line)) return report(METADATA_ERROR, kDamaged);
        const auto record = MetadataFile::parse(line);
        if (!record) return report(ERROR_OCCURRED, kDamaged);
        _metadata->add(*record);
    }
    // The loop also ends on a read error, which `bad` tells from the end of the file.
    return file.bad() ? report(METADATA_ERROR, kDamaged) : SUCCESS;
}

}  // namespace quarnel::vision
