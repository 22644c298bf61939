/*
 * Reads heights straight from tile files, without keeping their samples in memory. A look-up turns
 * a position into rows and columns and fetches the samples through read, which hides the layout
 * and number format of the file. Where a sample is a void, readHeight estimates it from its
 * neighbours.
 */
#include "core/src/gis/elevation/Tile.h"

#include <unistd.h>

#include <algorithm>
#include <array>

#include "core/src/gis/elevation/Voids.h"
#include "libs/bytes/Endian.h"

namespace quarnel::gis {
namespace {

constexpr std::size_t kSampleSize = 2;
/// The longest record of any format: a row of an Antarctic GTOPO30 tile.
constexpr std::size_t kMostRecordSamples = 7200;

short decode(const std::uint8_t* stored, const TileFormat& format) {
    constexpr short kDeepest = -16000;  // deeper than any trench
    const auto value = bytes::load<std::int16_t>(stored);
    if (!format.signAndMagnitude || value >= 0) return value;
    // Some writers store two's complements all the same, which then look far too deep.
    const auto height = static_cast<short>(-(value & 0x7FFF));
    // As sign and magnitude, 0x8005 is -5. A two's complement -5, 0xFFFB, would come out as
    // -32763, so the plain value is returned instead. The void value is exempt, or it could turn
    // into a height.
    return height < kDeepest && height != format.voidValue ? value : height;
}

}  // namespace

files::File openTileFile(const std::string& path) {
    return files::length(path) ? files::open(path, "rb") : nullptr;
}

std::size_t readAt(const files::File& file, std::size_t offset, std::span<std::byte> bytes) {
    // An error counts as 0 bytes, like the end of the file, so read reports both as missing
    // samples.
    const ssize_t count =
        ::pread(::fileno(file.get()), bytes.data(), bytes.size(), static_cast<off_t>(offset));
    return count > 0 ? static_cast<std::size_t>(count) : 0;
}

bool TileStruct::read(IndexRange rows, IndexRange columns, short* target, std::ptrdiff_t rowStep,
                      std::ptrdiff_t columnStep, bool voidAsZero) const {
    IndexRange records = rows, points = columns;
    std::ptrdiff_t recordStep = rowStep, pointStep = columnStep;
    std::size_t pointsPerRecord = lattice.columns;
    if (format.recordsAreMeridians) {
        records = columns;
        // Points count from the south but rows from the north: of 1201 rows, rows 0 to 1 are
        // points 1199 to 1200. The target therefore starts at the window's last row and steps
        // backwards.
        points = {lattice.rows - 1 - rows.last, lattice.rows - 1 - rows.first};
        recordStep = columnStep;
        pointStep = -rowStep;
        pointsPerRecord = lattice.rows;
        target += (rows.size() - 1) * rowStep;
    }
    const std::size_t recordLength = pointsPerRecord * kSampleSize + format.recordOverhead;
    const std::size_t start = format.headerLength + points.first * kSampleSize;

    // A window must not take more points of a record than fit here, so a format with longer
    // records needs a larger kMostRecordSamples.
    std::array<std::uint8_t, kMostRecordSamples * kSampleSize> buffer;
    const auto stored =
        std::as_writable_bytes(std::span(buffer)).first(points.size() * kSampleSize);
    for (int record = 0; record < records.size(); ++record) {
        // Without header or overhead, row 2 and column 3 of a tile 1201 samples wide start at byte
        // 2 * 2402 + 3 * 2 = 4810.
        const std::size_t length =
            readAt(file, start + (records.first + record) * recordLength, stored);
        for (std::ptrdiff_t point = 0; point < std::ptrdiff_t(length / kSampleSize); ++point) {
            const short sample = decode(&buffer[point * kSampleSize], format);
            target[record * recordStep + point * pointStep] =
                voidAsZero && sample == format.voidValue ? 0 : sample;
        }
        // The whole samples before the end are already stored. The rest of the target keeps what
        // it held, which is why readMosaic fills its grid with voids first.
        if (length < stored.size()) return false;
    }
    return true;
}

std::optional<double> TileStruct::readElevation(double latitude, double longitude,
                                                bool interpolated) const {
    const double y = (lattice.north - latitude) * lattice.rowsPerDegree;
    const double x = (longitude - lattice.west) * lattice.columnsPerDegree;

    // Where samples are the centres of squares, a tile reaches half a spacing past its last ones.
    const bool isPastLastSample = y > lattice.rows - 1 || x > lattice.columns - 1;
    if (!interpolated || isPastLastSample) {
        // Truncation after adding a half picks the nearest sample: 3.6 gives 4.
        const double rounding = interpolated ? 0 : 0.5;
        return readHeight(std::min(static_cast<int>(y + rounding), lattice.rows - 1),
                          std::min(static_cast<int>(x + rounding), lattice.columns - 1));
    }

    // A point on the last row still needs a row below, so it uses the pair that ends there: with
    // 1201 rows, y = 1200 gives row 1199 and a weight of 1 for the lower row.
    const int row = std::min(static_cast<int>(y), lattice.rows - 2);
    const int column = std::min(static_cast<int>(x), lattice.columns - 2);
    short samples[4];
    if (!read({row, row + 1}, {column, column + 1}, samples, 2, 1, format.voidIsOcean)) return {};
    std::optional<double> heights[2][2];
    for (const int i : {0, 1, 2, 3}) {
        auto& height = heights[i / 2][i % 2] = samples[i];
        if (samples[i] == format.voidValue) height = readHeight(row + i / 2, column + i % 2);
        if (!height) return std::nullopt;
    }
    return interpolate(heights, y - row, x - column);
}

std::optional<double> TileStruct::readHeight(int row, int column) const {
    const auto heightAt = [this](int i, int j) -> std::optional<double> {
        short sample = 0;
        const bool isKnown =
            read({i, i}, {j, j}, &sample, 1, 1, format.voidIsOcean) && sample != format.voidValue;
        return isKnown ? std::optional<double>(sample) : std::nullopt;
    };
    if (const auto height = heightAt(row, column)) return height;
    // The search stays within this tile and reads the file for each sample it tries. Heights of
    // 100 one step north and 130 two steps south, with none to the west or east, give (100 + 65) /
    // 1.5 = 110.
    return fillVoid(row, column, lattice.rows, lattice.columns, heightAt);
}

}  // namespace quarnel::gis
