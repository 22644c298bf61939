#pragma once

#include <xercesc/dom/DOMElement.hpp>

#include "quarnel/vision/metadata/Elements.h"

namespace Metadata {

/// Fills a new document from the root of a valid one; any root but "mdxml" gives no images. Throws
/// `std::runtime_error` for a number that its type cannot hold.
void readDocument(const xercesc::DOMElement& root, IMetadata& document);

}  // namespace Metadata
