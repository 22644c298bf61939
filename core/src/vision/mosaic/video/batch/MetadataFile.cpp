/*
 * Writes corner records as lines of comma-separated text and reads such lines back. A corner that
 * is not set is written as two values of -1, and a pair holding -1 is skipped on reading, so the
 * corner comes back unset. `parse` does not count the fields, so a caller that needs exactly nine
 * asks `hasNineFields` first.
 */
#include "core/src/vision/mosaic/video/batch/MetadataFile.h"

#include <algorithm>
#include <sstream>

#include "core/src/base/text/Format.h"
#include "libs/text/Number.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::vision::BatchVideoMosaickerSupplement::MetadataFile {
namespace {

using Tarrow::FrameCornerRecord;

constexpr double kUnset = -1;

template <class Number>
std::optional<Number> readField(std::istream& line) {
    std::string field;
    std::getline(line, field, ',');
    return parseNumber<Number>(StringUtilities::trim(field));
}

}  // namespace

std::string header() {
    std::string line = "timestamp";
    for (const char* corner : {"TL", "TR", "BR", "BL"}) {
        line += formatText(", CornerLat%s, CornerLon%s", corner, corner);
    }
    return line + '\n';
}

std::string format(const FrameCornerRecord& record) {
    std::string line = std::to_string(record.getTimestamp());
    for (const auto corner : FrameCornerRecord::kCorners) {
        double latitude = kUnset, longitude = kUnset;
        record.getCorner(corner, latitude, longitude);
        // Twenty significant digits are more than the 17 that a double needs to come back
        // unchanged.
        line += formatText(", %.20g, %.20g", latitude, longitude);
    }
    return line + '\n';
}

bool hasNineFields(const std::string& line) {
    // Eight commas part nine fields, the timestamp and two values for each of four corners. The
    // line from `header` passes too.
    return std::ranges::count(line, ',') == 8;
}

std::optional<FrameCornerRecord> parse(const std::string& line) {
    std::istringstream fields(line);
    const auto timestamp = readField<Tarrow::Ticks>(fields);
    if (!timestamp) return std::nullopt;

    FrameCornerRecord record;
    record.setTimestamp(*timestamp);
    for (const auto corner : FrameCornerRecord::kCorners) {
        // Two statements, since both read from the same stream and the latitude comes first.
        const auto latitude = readField<double>(fields);
        const auto longitude = readField<double>(fields);
        if (!latitude || !longitude) return std::nullopt;
        if (latitude != kUnset && longitude != kUnset) {
            record.setCorner(corner, *latitude, *longitude);
        }
    }
    return record;
}

}  // namespace quarnel::vision::BatchVideoMosaickerSupplement::MetadataFile
