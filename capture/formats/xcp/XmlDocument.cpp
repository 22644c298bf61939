#include "capture/formats/xcp/XmlDocument.h"

#include <utility>

namespace {

// RapidXml recurses once for each level of elements.
constexpr int kDeepestNesting = 256;

constexpr auto npos = std::string_view::npos;

/// The '>' that ends the start tag at `start`, passing over attribute values.
std::size_t FindTagEnd(std::string_view text, std::size_t start) {
    std::size_t at = text.find_first_of(" \t\r\n>", start);  // Behind the name.
    while ((at = text.find_first_of(">=", at)) != npos && text[at] == '=') {
        at = text.find_first_not_of(" \t\r\n", at + 1);
        if (at != npos && (text[at] == '"' || text[at] == '\'')) at = text.find(text[at], at + 1);
    }
    return at;
}

/// The '>' that ends a document type declaration, passing over its bracketed subset.
std::size_t FindDoctypeEnd(std::string_view text, std::size_t start) {
    int brackets = 0;
    for (std::size_t at = start; at < text.size(); ++at) {
        if (text[at] == '[') ++brackets;
        if (text[at] == ']' && brackets > 0) --brackets;
        if (text[at] == '>' && brackets == 0) return at;
    }
    return npos;
}

/// Follows the markup as the parser will, counting the open elements.
bool NestsTooDeeply(std::string_view text) {
    int depth = 0;
    for (std::size_t at = text.find('<'); at != npos; at = text.find('<', at)) {
        const std::string_view markup = text.substr(at);
        if (markup.starts_with("<!--")) {
            at = text.find("-->", at + 4);
        } else if (markup.starts_with("<![CDATA[")) {
            at = text.find("]]>", at);
        } else if (markup.starts_with("<?")) {
            at = text.find("?>", at + 2);
        } else if (markup.starts_with("<!DOCTYPE") && markup.find_first_of(" \t\r\n", 9) == 9) {
            at = FindDoctypeEnd(text, at);
        } else if (markup.starts_with("<!") || markup.starts_with("</")) {
            depth -= markup[1] == '/';
            at = text.find('>', at);
        } else {
            at = FindTagEnd(text, at);
            if (at != npos && text[at - 1] != '/' && ++depth > kDeepestNesting) return true;
        }
    }
    return false;
}

}  // namespace

bool VXmlDocument::Parse(std::string text) {
    m_Document->clear();
    m_Text = std::move(text);
    if (NestsTooDeeply(m_Text)) return false;
    try {
        m_Document->parse<rapidxml::parse_default>(m_Text.data());
        return true;
    } catch (const rapidxml::parse_error&) {
        m_Document->clear();
        return false;
    }
}
