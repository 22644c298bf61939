/*
 * Decodes telemetry records carried in closed-caption bytes into typed fields keyed by two-letter
 * codes. scan strips parity and control codes and gathers characters until an end mark; parse then
 * looks up each code in the record and stores the values that pass their limits. _state lives
 * across calls: it keeps a record that is cut off by the end of a buffer, a control byte still
 * waiting for its partner, and the last known dates. update clears only the fields, so buffers
 * must be given in stream order.
 */
#include "quarnel/misb/PredatorESD.h"

#include <algorithm>
#include <utility>

#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/misb/items/Coding.h"
#include "libs/text/Number.h"

namespace quarnel::misb {
namespace {

using std::optional;
using std::string_view;

constexpr unsigned int kLongestInput = 4096;
constexpr std::size_t kLongestRecord = 512;
constexpr char kEscape = 0x1B;
constexpr string_view kCollectionDate = "Cd";

struct Field {
    string_view code;
    items::Range range;
};

// A number outside its limits is left out of the fields, not clamped.
constexpr Field kNumbers[] = {
    {"Tw", {0, 99999}},  {"Sr", {0, 99999}},      {"Sp", {0, 360}},    {"Se", {-180, 180}},
    {"Fv", {0, 180}},    {"Sl", {-99999, 99999}}, {"Ip", {-180, 180}}, {"Ir", {-180, 180}},
    {"Ih", {0, 360}},    {"As", {0, 999}},        {"Ai", {0, 999}},    {"Vv", {0, 180}},
    {"Az", {0, 359.99}}, {"De", {-180, 180}},     {"Ro", {0, 360}},    {"Te", {-99999, 99999}},
    {"Ra", {-90, 90}},   {"Rb", {-180, 180}},     {"Rc", {-90, 90}},   {"Rd", {-180, 180}},
    {"Re", {-90, 90}},   {"Rf", {-180, 180}},     {"Rg", {-90, 90}},   {"Rh", {-180, 180}},
    {"Wd", {0, 359}},    {"Ws", {0, 99}},         {"Ps", {0, 99.99}},  {"Da", {-99999, 99999}},
    {"At", {-99, 99}},   {"Gv", {0, 999}},        {"Gr", {0, 18}},     {"Fr", {0, 99999}},
    {"Mh", {0, 359.99}},
};

// Lc stands twice because it may have three or four digits. A number fits one row at most; 999
// fits neither.
constexpr Field kIntegers[] = {
    {"Ic", {0, 2}}, {"Pc", {0, 99}},    {"Iv", {0, 999}},     {"Pt", {0, 3}},
    {"Id", {0, 2}}, {"Lc", {111, 888}}, {"Lc", {1111, 8888}},
};

/// The ranges limit the length.
constexpr Field kTexts[] = {{"Mn", {1, 7}}, {"Cs", {1, 9}}};

constexpr std::pair<string_view, std::size_t> kAnglesAndDegreeDigits[] = {
    {"Ta", 2}, {"To", 3}, {"Sa", 2}, {"So", 3}};

// Indexed by SARPointEnum, so the second point reads Rc here and Rd below.
constexpr string_view kSarLatitudes[] = {"Ra", "Rc", "Re", "Rg"};
constexpr string_view kSarLongitudes[] = {"Rb", "Rd", "Rf", "Rh"};

constexpr const char* kSensorNames[] = {
    "EO Nose",
    "EO Zoom (DLTV)",
    "EO Spotter",
    "IR Mitsubishi PtSi Model 500",
    "IR Mitsubishi PtSi Model 600",
    "IR InSb Amber Model TBD",
};

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

bool isLetter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

/// All that follows the first occurrence of `code`.
string_view valueOf(string_view record, string_view code) {
    // Text can't imitate a code, because its letters arrive with a backslash before each: AB comes
    // as \A\B.
    const std::size_t position = record.find(code);
    return position == string_view::npos ? string_view() : record.substr(position + code.size());
}

optional<unsigned int> readDigits(string_view text, std::size_t count) {
    if (text.size() < count || !std::ranges::all_of(text.substr(0, count), isDigit)) return {};
    return parseLeadingNumber<unsigned int>(text.substr(0, count));
}

/// A sign, degrees, minutes, seconds and tenths of a second.
optional<double> readAngle(string_view text, std::size_t degreeDigits) {
    // A sign, the degrees and five more digits make degreeDigits + 6. For two degree digits,
    // +3515305 is 35 degrees 15 minutes 30.5 seconds, or about 35.2585.
    if (text.size() < degreeDigits + 6 || (text[0] != '+' && text[0] != '-')) return {};
    const auto degrees = parseLeadingNumber<int>(text.substr(1, degreeDigits));
    const auto minutes = parseLeadingNumber<int>(text.substr(degreeDigits + 1, 2));
    const auto seconds = parseLeadingNumber<int>(text.substr(degreeDigits + 3, 2));
    const auto tenths = parseLeadingNumber<int>(text.substr(degreeDigits + 5, 1));
    if (!degrees || !minutes || !seconds || !tenths) return {};
    const double angle = *degrees + *minutes / 60.0 + (*seconds + *tenths * 0.1) / 3600;
    // The sign applies to the whole sum, so -0030000 with two degree digits gives -0.5 and not
    // 0.5.
    return text[0] == '-' ? -angle : angle;
}

/// Letters arrive escaped, so that the next code ends the text. Empty for a bad escape.
std::string readText(string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\' && i + 1 < text.size()) {
            ++i;
            if (!isLetter(text[i]) && !isDigit(text[i])) return {};
        } else if (!isDigit(text[i])) {
            break;
        }
        result += text[i];
    }
    return result;
}

optional<unsigned int> readClassification(const std::string& text) {
    if (text.starts_with('0')) return PredatorESD::CLASSIFICATION_U;
    if (text.starts_with('1')) return PredatorESD::CLASSIFICATION_R;
    // The position of the letter is the result, so C gives 3, and the string must keep the order
    // of the enum. The digits 0 and 1 are settled above, as 1 means R while position 1 is O.
    const std::size_t level =
        text.empty() ? string_view::npos : string_view("UORCST").find(text[0]);
    if (level == string_view::npos) return {};
    return static_cast<unsigned int>(level);
}

optional<Timestamp> readDate(string_view text) {
    // Missing digits become 0 and fail on the year; 20240315 splits into 2024, 3 and 15.
    const unsigned int date = readDigits(text, 8).value_or(0);
    const unsigned int year = date / 10000, month = date / 100 % 100, day = date % 100;
    if (year == 0 || month < 1 || month > 12 || day < 1 || day > 31) return {};
    return Timestamp(year, month, day, 0, 0, 0, 0);
}

optional<Timestamp> readTime(string_view text, const Timestamp& date) {
    const auto time = readDigits(text, 6);
    if (!time) return {};
    const unsigned int hour = *time / 10000, minute = *time / 100 % 100, second = *time % 100;
    if (hour > 23 || minute > 59 || second > 59) return {};
    return Timestamp(date.getYear(), date.getMonth(), date.getDay(), hour, minute, second, 0);
}

// Takes the raw bytes with their top bit, which scan therefore must not strip before storing the
// first.
bool endsRecord(unsigned char first, unsigned char second) {
    return (first == 0x94 && second == 0xAB) || (first == 0x80 && second == 0x80);
}

}  // namespace

bool PredatorESD::update(Buffer& data) {
    const std::lock_guard lock(_mutex);
    // Fields are from the latest buffer only, so they go even if the buffer is then refused as too
    // long.
    _state.fields.clear();
    if (data.getLength() > kLongestInput) return false;
    parse(scan(data));
    return !_state.fields.empty();
}

void PredatorESD::clear() {
    const std::lock_guard lock(_mutex);
    _state.fields.clear();
    _state.lastDates.clear();
}

bool PredatorESD::copy(PredatorESD& target) const {
    if (&target == this) return true;
    const std::scoped_lock lock(_mutex, target._mutex);
    target._state = _state;
    return true;
}

bool PredatorESD::getSARLatitude(SARPointEnum point, double& value) const {
    return point <= SAR_POINT_4 && get(kSarLatitudes[point], value);
}

bool PredatorESD::getSARLongitude(SARPointEnum point, double& value) const {
    return point <= SAR_POINT_4 && get(kSarLongitudes[point], value);
}

// The data ride in closed captions: the top bit is parity, and control codes come in pairs.
std::string PredatorESD::scan(Buffer& data) {
    // Returns the last record that ended in this buffer; an earlier one is overwritten, and
    // characters after the end stay in unfinishedRecord.
    std::string record;
    std::string& unfinished = _state.unfinishedRecord;
    bool isFirstByte = true;
    for (const unsigned char byte : codecs::storedBytes(data)) {
        const auto character = static_cast<char>(byte & 0x7F);
        // Taken and cleared at once, so a control byte pairs with the very next byte or with none.
        const auto first = std::exchange(_state.unpairedControlByte, std::nullopt);
        const bool spansBuffers = std::exchange(isFirstByte, false);
        if (first && endsRecord(*first, byte)) {
            // Repeated end marks, such as a run of 0x80, find nothing unfinished and so don't wipe
            // a record already found.
            if (!unfinished.empty()) record = std::exchange(unfinished, {});
        } else if (first && !spansBuffers) {
            continue;  // only the end of a record pairs up across two buffers
        } else if (character >= ' ') {
            unfinished += character;
        } else if (character == kEscape) {
            // readText looks for a backslash before letters.
            unfinished += '\\';
        } else {
            _state.unpairedControlByte = byte;
        }
    }
    data.clear();
    // Keeps a stream without end marks from growing the state without bound.
    if (unfinished.size() > kLongestRecord) unfinished.clear();
    return record;
}

void PredatorESD::parse(string_view record) {
    auto& fields = _state.fields;
    for (const auto& [code, range] : kNumbers) {
        const auto number = parseLeadingNumber<double>(valueOf(record, code));
        if (number && range.contains(*number)) fields[code] = *number;
    }
    for (const auto& [code, range] : kIntegers) {
        const auto number = parseLeadingNumber<unsigned int>(valueOf(record, code));
        if (number && range.contains(*number)) fields[code] = *number;
    }
    for (const auto& [code, range] : kTexts) {
        const std::string text = readText(valueOf(record, code));
        // A bad escape yields an empty text, whose length 0 lies below the minimum of 1.
        if (range.contains(static_cast<double>(text.size()))) fields[code] = text;
    }
    for (const auto& [code, degreeDigits] : kAnglesAndDegreeDigits) {
        if (const auto angle = readAngle(valueOf(record, code), degreeDigits)) {
            fields[code] = *angle;
        }
    }

    const auto sensor = parseLeadingNumber<unsigned int>(valueOf(record, "Sn"));
    if (sensor && *sensor < std::size(kSensorNames)) {
        fields["Sn"] = std::string(kSensorNames[*sensor]);
    }
    if (const auto level = readClassification(readText(valueOf(record, "Cl")))) {
        fields["Cl"] = *level;
    }
    const std::string viewName = readText(valueOf(record, "Vn"));
    const auto view = viewName.size() == 2 ? readDigits(viewName, 2) : std::nullopt;
    if (view && *view < FIELD_OF_VIEW_NAME_UNKNOWN) fields["Vn"] = *view;

    parseTimestamp(record, kCollectionDate, "Ct");
    parseTimestamp(record, "Md", "Mt");
}

void PredatorESD::parseTimestamp(string_view record, string_view dateCode, string_view timeCode) {
    if (record.find(dateCode) != string_view::npos) {
        const auto date = readDate(valueOf(record, dateCode));
        if (!date) return;
        // Stored before the time is read, so a later record with only a time still has its date.
        _state.lastDates.insert_or_assign(dateCode, *date);
    }
    const auto last = _state.lastDates.find(dateCode);
    if (last == _state.lastDates.end()) return;
    auto time = readTime(valueOf(record, timeCode), last->second);
    if (!time) return;
    // Past midnight, a time may come before its date does.
    constexpr long long kDay = 24 * 60 * 60;
    const long long seconds = time->getPOSIXTime();
    // With 23:59:50 stored and 00:00:05 read for the same date, the gap is 86385 seconds, more
    // than half a day, so a day is added. When the record brings its own date, the stored value is
    // midnight and the gap is never positive.
    if (dateCode == kCollectionDate && last->second.getPOSIXTime() - seconds > kDay / 2) {
        time->setPOSIXTime(seconds + kDay);
    }
    // The full time replaces the date, so the next record is compared with this one.
    last->second = *time;
    _state.fields[dateCode] = *time;
}

}  // namespace quarnel::misb
