/*
 * Saves features to a binary file and loads them again. Both directions go through a byte buffer
 * in memory: writing fills it before opening the file, and reading loads the whole file before
 * parsing. `write_feature` and `read_feature` must agree field by field, because the records carry
 * no tags, and their sizes vary with the number of orientations.
 */
#include "libs/imagecore/features/tic_feature_file.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

// The file is little-endian: a count, and then the records as `write_feature` lays them out.
namespace {

using quarnel::bytes::LittleEndianReader;
using quarnel::bytes::LittleEndianWriter;

// The size without orientations: six doubles, two 32-bit integers and three floats, so 48 + 8 +
// 12. Each orientation adds 8 + 4 + 128 = 140 bytes. Changing the record means changing this too.
constexpr std::size_t kLeastRecordSize = 68;
/// Each record ends with a colour, which nothing uses.
constexpr float kGrey = 0.5F;

bool has_possible_count(const tic_feature& feature) {
    return feature.n_orientations >= 0 && feature.n_orientations <= tic_max_orientations;
}

void write_feature(LittleEndianWriter& writer, const tic_feature& feature) {
    writer.f64(feature.x).f64(feature.y).f64(feature.scale).i32(feature.level);
    writer.f64(feature.level_x).f64(feature.level_y).f64(feature.response);
    writer.i32(feature.n_orientations);
    for (int k = 0; k < feature.n_orientations; ++k) writer.f64(feature.orientations[k]);
    for (int k = 0; k < feature.n_orientations; ++k) {
        writer.u32(tic_descriptor_length).bytes(feature.descriptors[k]);
    }
    writer.f32(kGrey).f32(kGrey).f32(kGrey);
}

bool read_feature(LittleEndianReader& reader, tic_feature& feature) {
    for (double* field : {&feature.x, &feature.y, &feature.scale}) *field = reader.f64();
    feature.level = reader.i32();
    for (double* field : {&feature.level_x, &feature.level_y, &feature.response}) {
        *field = reader.f64();
    }
    feature.n_orientations = reader.i32();
    // Checked before the loops, which would otherwise run past the fixed arrays on a damaged
    // count.
    if (!has_possible_count(feature)) return false;
    for (int k = 0; k < feature.n_orientations; ++k) feature.orientations[k] = reader.f64();
    for (int k = 0; k < feature.n_orientations; ++k) {
        if (reader.u32() != tic_descriptor_length) return false;
        std::ranges::copy(reader.bytes(tic_descriptor_length), feature.descriptors[k].begin());
    }
    return reader.skip(3 * sizeof kGrey);
}

}  // namespace

bool tic_write_feature_file(const std::string& path, const std::vector<tic_feature>& features) {
    // Comes before the file is opened, so a refused list leaves an existing file as it was.
    if (!std::ranges::all_of(features, has_possible_count)) return false;
    std::vector<std::uint8_t> bytes;
    LittleEndianWriter writer(bytes);
    writer.u32(static_cast<std::uint32_t>(features.size()));
    for (const tic_feature& feature : features) write_feature(writer, feature);

    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    // Closing flushes what is still buffered, so a failure at that point, such as a full disk,
    // shows in `good`.
    file.close();
    return file.good();
}

bool tic_read_feature_file(const std::string& path, std::vector<tic_feature>& features) {
    features.clear();
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    // If the size is unavailable the buffer is empty, and either the read or the check of the
    // count then fails.
    std::vector<std::uint8_t> bytes(error ? 0 : size);
    std::ifstream file(path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes))) return false;
    LittleEndianReader reader(bytes);

    const std::size_t count = reader.u32();
    // Bounds the count before memory is allocated for it. With 200 bytes left, at most 200 / 68 =
    // 2 records are possible, so a count of 3 is refused.
    if (!reader.ok() || count > reader.remaining() / kLeastRecordSize) return false;
    std::vector<tic_feature> read(count);
    for (tic_feature& feature : read) {
        if (!read_feature(reader, feature)) return false;
    }
    // Bytes left over mean a count that is too low, as in a file that a crash left full of zeros.
    if (reader.remaining() != 0) return false;
    // Handed over only after complete success. Failures on the way leave the caller's list empty,
    // as cleared at the start.
    features = std::move(read);
    return true;
}
