/*
 * Fetches a capabilities document and either hands over its text or has it parsed. The base class
 * handles the response first, then readDocument() copies the body and takes one of the two ways. A
 * failure there is recorded in the status, from which responseReceived() draws its result.
 */
#include "quarnel/gis/maps/wms/WMSCapabilitiesRequest.h"

namespace quarnel::gis {

// The pointers are kept as they are, so their targets must outlive the request. If text is set,
// capabilities is not used.
WMSCapabilitiesRequest::WMSCapabilitiesRequest(WMSCapabilities* capabilities, std::string* text,
                                               const std::string& host, unsigned short port,
                                               const std::string& path)
    : Request(TEXT),
      _capabilities(capabilities),
      _text(text),
      _host(host),
      _port(port),
      _path(path) {}

bool WMSCapabilitiesRequest::responseReceived(Buffer& body, const Headers& headers) {
    if (Request::responseReceived(body, headers)) readDocument(body);
    // Taken before finished(), so the result does not depend on what that call does to the
    // request.
    const bool succeeded = getStatus() == SUCCEEDED;
    finished();
    return succeeded;
}

void WMSCapabilitiesRequest::readDocument(Buffer& body) try {
    std::string document(body.getLength(), '\0');
    auto* const bytes = reinterpret_cast<unsigned char*>(document.data());
    body.read(bytes, document.size());
    // The caller gets the document as received, with its document type and without a check of its
    // form.
    if (_text) {
        *_text = std::move(document);
        return;
    }
    removeDocumentType(document);
    const auto* const remaining = reinterpret_cast<const unsigned char*>(document.data());
    // A request with neither target ends here too, with the same message as a failed parse.
    if (!_capabilities || !_capabilities->initialize(remaining, document.size())) {
        _message = "Failed to parse WMS Capabilities XML";
        setStatus(ERROR_OCCURRED);
    }
} catch (const std::bad_alloc&) {
    _message = "Failed to allocated memory for WMS Capabilities XML";
    setError(MEMORY_ERROR);
    setStatus(ERROR_OCCURRED);
}

/// With its internal subset. The parser's safety does not rest on this.
void WMSCapabilitiesRequest::removeDocumentType(std::string& document) {
    // Counts angle brackets. For a DOCTYPE with one ENTITY declaration inside, depth goes 1, 2, 1,
    // 0, and the text up to the last bracket is erased. If there is no DOCTYPE, start is npos and
    // the loop does not run; if it is not closed, the document stays whole.
    const std::size_t start = document.find("<!DOCTYPE");
    std::size_t depth = 0;
    for (std::size_t at = start; at < document.size(); ++at) {
        if (document[at] == '<') ++depth;
        if (document[at] == '>' && --depth == 0) {
            document.erase(start, at + 1 - start);
            return;
        }
    }
}

}  // namespace quarnel::gis
