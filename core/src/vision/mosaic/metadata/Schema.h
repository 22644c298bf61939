#pragma once

#include <string_view>

namespace Metadata {

inline constexpr char kNamespace[] = "http://www.example.org/MetadataXML/1.0";
inline constexpr char kVersion[] = "1.0.0";

/// The XML Schema of the format.
extern const std::string_view kSchema;

}  // namespace Metadata
