#include "core/src/base/xml/Xerces.h"

#include <algorithm>
#include <mutex>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/XMLAttr.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/validators/DTD/DTDEntityDecl.hpp>

#include "libs/unicode/Unicode.h"

namespace quarnel::xml {
namespace {

using Text = std::basic_string_view<XMLCh>;

/// Xerces counts its starts, but not safely between threads.
constinit std::mutex runtimeMutex;

// A document may swell to this many characters, or by this factor if that is more.
constexpr std::size_t kLeastAllowance = 4 << 20;
constexpr std::size_t kGrowthFactor = 64;
constexpr std::size_t kNodeCost = 64;
constexpr std::size_t kShortestReference = sizeof "&a;" - 1;

/// Ends a parse from inside a callback.
struct Refusal {};

bool refersToEntity(Text value, bool isParameter) {
    static constexpr Text kHarmless[] = {u"&#", u"&amp;", u"&lt;", u"&gt;", u"&quot;", u"&apos;"};
    if (isParameter && value.find(u'%') != Text::npos) return true;
    for (auto at = value.find(u'&'); at != Text::npos; at = value.find(u'&', at + 1)) {
        const auto startsHere = [&](Text start) { return value.substr(at).starts_with(start); };
        if (std::ranges::none_of(kHarmless, startsHere)) return true;
    }
    return false;
}

}  // namespace

Runtime::Runtime() {
    const std::lock_guard lock(runtimeMutex);
    try {
        xercesc::XMLPlatformUtils::Initialize("en_US");
        _started = true;
    } catch (...) {
        _started = false;
    }
}

Runtime::~Runtime() {
    const std::lock_guard lock(runtimeMutex);
    try {
        if (_started) xercesc::XMLPlatformUtils::Terminate();
    } catch (...) {
        // Nobody is left to tell.
    }
}

std::string toUtf8(const XMLCh* text) {
    const Text units = text ? text : u"";
    return unicode::toUtf8(std::wstring(units.begin(), units.end()));
}

std::basic_string<XMLCh> fromUtf8(std::string_view text) {
    return unicode::toUtf16(unicode::toWide(text));
}

SafeParser::SafeParser(xercesc::XMLGrammarPool* grammars)
    : XercesDOMParser(nullptr, xercesc::XMLPlatformUtils::fgMemoryManager, grammars) {
    setDoNamespaces(true);
    setCreateCommentNodes(false);
    setLoadExternalDTD(false);
    setLoadSchema(false);
    setDisableDefaultEntityResolution(true);
    setSecurityManager(&_security);
}

xercesc::DOMDocument* SafeParser::read(std::span<const unsigned char> bytes,
                                       const char* identifier) {
    _depth = 0;
    _allowance = std::max(kLeastAllowance, kGrowthFactor * bytes.size());
    // Even if the document were nothing but references, they would stay within the allowance.
    _longestEntity = _allowance / (bytes.size() / kShortestReference + 1);
    try {
        xercesc::MemBufInputSource source(bytes.data(), bytes.size(), identifier);
        source.setCopyBufToStream(false);
        parse(source);
    } catch (...) {  // The exceptions of Xerces have no common base.
        return nullptr;
    }
    xercesc::DOMDocument* const document = getDocument();
    return getErrorCount() == 0 && document && document->getDocumentElement() ? document : nullptr;
}

void SafeParser::startElement(const xercesc::XMLElementDecl& element, unsigned int uri,
                              const XMLCh* prefix,
                              const xercesc::RefVectorOf<xercesc::XMLAttr>& attributes,
                              XMLSize_t attributeCount, bool isEmpty, bool isRoot) {
    // A DTD's default attributes are repeated in every element.
    std::size_t cost = kNodeCost;
    for (XMLSize_t index = 0; index < attributeCount; ++index) {
        const xercesc::XMLAttr& attribute = *attributes.elementAt(index);
        const Text name = attribute.getQName(), value = attribute.getValue();
        if (name.starts_with(u"xmlns") && value.size() > kLongestNamespace) throw Refusal();
        cost += kNodeCost + name.size() + value.size();
    }
    if (++_depth > kMaximumDepth || attributeCount > kMaximumAttributes || cost > _allowance) {
        throw Refusal();
    }
    _allowance -= cost;
    // For an empty element, this calls endElement.
    XercesDOMParser::startElement(element, uri, prefix, attributes, attributeCount, isEmpty,
                                  isRoot);
}

void SafeParser::endElement(const xercesc::XMLElementDecl& element, unsigned int uri, bool isRoot,
                            const XMLCh* prefix) {
    --_depth;
    XercesDOMParser::endElement(element, uri, isRoot, prefix);
}

void SafeParser::entityDecl(const xercesc::DTDEntityDecl& entity, bool isParameter,
                            bool isIgnored) {
    // The security manager counts only the expansions outside the DTD, and not their size.
    const Text value = entity.getValue() ? entity.getValue() : u"";
    if (value.size() > _longestEntity || refersToEntity(value, isParameter)) throw Refusal();
    XercesDOMParser::entityDecl(entity, isParameter, isIgnored);
}

}  // namespace quarnel::xml
