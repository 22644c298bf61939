#pragma once

#include <string>

namespace quarnel::misb {
class PredatorMetadata;
class UASDatalinkMetadata;
}  // namespace quarnel::misb

/// Stores texts read off a video frame in metadata fields that are named in lower case, such as
/// "sensor latitude".
namespace quarnel::misb::fields {

/// False for an unknown field. A text that its field can't take changes nothing, and gives true. So
/// does one that is not certain, as it rests on unreadable characters, unless the field is a text.
bool setItem(UASDatalinkMetadata& metadata, const std::string& field, const std::string& text,
             bool isCertain = true);
bool setItem(PredatorMetadata& metadata, const std::string& field, const std::string& text,
             bool isCertain = true);

// Each of these reads the whole text, without the locale, and leaves the value alone on failure.

/// A finite number.
bool getDouble(double& value, const std::string& text);
bool getFloat(float& value, const std::string& text);
/// Decimal degrees, or "degrees:minutes:seconds" with an optional ":" and hemisphere letter.
bool getLatitude(double& degrees, const std::string& text);
bool getLongitude(double& degrees, const std::string& text);

}  // namespace quarnel::misb::fields
