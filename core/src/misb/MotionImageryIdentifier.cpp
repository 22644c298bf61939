/*
 * Holds an 80-character identifier as five fields of fixed length and converts it from and to
 * text, UUIDs and times. update cuts and checks the text by kLayout, and encode joins the fields
 * again in the same order. get and set take _mutex for one field at a time, so the typed accessors
 * built on them need no lock of their own. Two further functions carry the stream UUID in a data
 * item.
 */
#include "quarnel/misb/MotionImageryIdentifier.h"

#include <cstdio>

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/misb/PredatorMetadata.h"

namespace quarnel::misb {
namespace {

constexpr klv::Key kStreamIdKey = klv::makeKey("06 0E 2B 34 01 01 01 01 0E 01 02 03 05 00 00 00");
constexpr std::size_t kTextLength = 80;
constexpr const char* kDecimal = "0123456789";
constexpr const char* kHexadecimal = "0123456789abcdefABCDEF";

struct Layout {
    std::size_t length;
    const char* alphabet;  ///< Null for any character.
};

// Indexed by Field, so the rows must keep that enum's order. The lengths add up to kTextLength: 14
// + 14 + 32 + 12 + 8 = 80.
constexpr Layout kLayout[] = {
    {14, kDecimal}, {14, kDecimal}, {32, kHexadecimal}, {12, nullptr}, {8, kHexadecimal}};

}  // namespace

bool MotionImageryIdentifier::update(const std::string& text) {
    if (text.size() != kTextLength) return false;
    Fields fields;
    std::size_t offset = 0;
    // The length of field i is added before i moves on.
    for (std::size_t i = 0; i < fields.size(); offset += kLayout[i++].length) {
        fields[i] = text.substr(offset, kLayout[i].length);
        const char* alphabet = kLayout[i].alphabet;
        if (alphabet && fields[i].find_first_not_of(alphabet) != std::string::npos) return false;
    }
    const std::lock_guard lock(_mutex);
    // Stored only once each field has passed, so a bad text changes nothing.
    _fields = fields;
    return true;
}

bool MotionImageryIdentifier::encode(std::string& text) const {
    const std::lock_guard lock(_mutex);
    text.clear();
    for (const std::string& field : _fields) text += field;
    // False while a field is missing: after clear only the 12 underscores of PLATFORM remain.
    return text.size() == kTextLength;
}

void MotionImageryIdentifier::clear() {
    const std::lock_guard lock(_mutex);
    _fields = {};
    _fields[PLATFORM].resize(kLayout[PLATFORM].length, '_');
}

bool MotionImageryIdentifier::copy(MotionImageryIdentifier& target) const {
    // scoped_lock would otherwise lock the same mutex twice.
    if (&target == this) return true;
    const std::scoped_lock lock(_mutex, target._mutex);
    target._fields = _fields;
    return true;
}

bool MotionImageryIdentifier::getMotionImageryStreamID(UUID& id) const {
    return id.set(get(STREAM));
}

bool MotionImageryIdentifier::setMotionImageryStreamID(const UUID& id) {
    std::string digits = StringUtilities::toUppercase(id.toString());
    std::erase(digits, '-');
    set(STREAM, digits);
    return true;
}

// Pads with underscores to 12 characters, so "ABC" gets nine.
bool MotionImageryIdentifier::setPlatformType(const std::string& type) {
    const std::size_t length = kLayout[PLATFORM].length;
    if (type.size() > length) return false;
    set(PLATFORM, type + std::string(length - type.size(), '_'));
    return true;
}

bool MotionImageryIdentifier::getProductionDateTime(Timestamp& time) const {
    const std::string digits = get(PRODUCTION);
    if (digits.empty()) return false;
    // Eight hexadecimal digits reach 4294967295, which a 32-bit signed integer can't hold, hence
    // stoll.
    time.setPOSIXTime(std::stoll(digits, nullptr, 16));
    return true;
}

void MotionImageryIdentifier::setProductionDateTime(const Timestamp& time) {
    // Eight digits and the closing null; %08X turns 1 into 00000001.
    char digits[9];
    std::snprintf(digits, sizeof digits, "%08X", static_cast<unsigned int>(time.getPOSIXTime()));
    set(PRODUCTION, digits);
}

bool MotionImageryIdentifier::encode(klv::DataItem& item, const UUID& id) {
    return item.set(kStreamIdKey, id.toVector());
}

bool MotionImageryIdentifier::decode(UUID& id, const klv::DataItem& item) {
    return item.getKey() == kStreamIdKey && id.set(codecs::toBytes(item.getBytes()));
}

std::string MotionImageryIdentifier::get(Field field) const {
    const std::lock_guard lock(_mutex);
    return _fields[field];
}

void MotionImageryIdentifier::set(Field field, std::string text) {
    const std::lock_guard lock(_mutex);
    _fields[field] = std::move(text);
}

bool MotionImageryIdentifier::getDateTime(Field field, Timestamp& time) const {
    const std::string digits = get(field);
    if (digits.size() != kLayout[field].length) return false;
    time = PredatorMetadata::convert(digits);
    return true;
}

void MotionImageryIdentifier::setDateTime(Field field, const Timestamp& time) {
    std::string digits = PredatorMetadata::convert(time);
    // The field takes digits only, 14 of them, so the T between date and time has to go.
    std::erase(digits, 'T');
    set(field, digits);
}

}  // namespace quarnel::misb
