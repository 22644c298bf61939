#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <xercesc/dom/DOM.hpp>
#include <xercesc/parsers/XercesDOMParser.hpp>
#include <xercesc/util/SecurityManager.hpp>

// The one way into Xerces-C for the whole library.
namespace quarnel::xml {

/// Keeps Xerces started while it lives. It must outlive every Xerces object, so declare it first.
/// Any thread may create, copy and destroy one.
class Runtime {
public:
    Runtime();
    Runtime(const Runtime&) : Runtime() {}
    Runtime& operator=(const Runtime&) { return *this; }
    ~Runtime();

    /// When false, nothing of Xerces may be used.
    bool isStarted() const { return _started; }

private:
    bool _started = false;
};

/// Neither conversion needs a `Runtime` or depends on the locale. Null gives an empty text, and
/// what is ill-formed becomes U+FFFD.
std::string toUtf8(const XMLCh* text);
std::basic_string<XMLCh> fromUtf8(std::string_view text);

/// A namespace-aware DOM parser for documents from strangers. It drops comments and accepts a
/// DOCTYPE, but opens nothing that a document names. It rejects a document that exceeds a limit
/// below, uses an external entity, defines one entity by another, or swells far beyond its own
/// size.
class SafeParser : public xercesc::XercesDOMParser {
public:
    static constexpr unsigned int kMaximumDepth = 256;
    /// Of one element; Xerces takes quadratic time to store them.
    static constexpr unsigned int kMaximumAttributes = 1024;
    /// In characters. Each element that uses a namespace costs the length of its name again.
    static constexpr unsigned int kLongestNamespace = 512;

    /// Needs a started `Runtime`. `grammars` is borrowed.
    explicit SafeParser(xercesc::XMLGrammarPool* grammars = nullptr);

    /// The document, which has a root element and belongs to the parser; null on any error.
    /// `identifier` names it in the reports to an error handler.
    xercesc::DOMDocument* read(std::span<const unsigned char> bytes, const char* identifier);

private:
    void startElement(const xercesc::XMLElementDecl& element, unsigned int uri, const XMLCh* prefix,
                      const xercesc::RefVectorOf<xercesc::XMLAttr>& attributes,
                      XMLSize_t attributeCount, bool isEmpty, bool isRoot) override;
    void endElement(const xercesc::XMLElementDecl& element, unsigned int uri, bool isRoot,
                    const XMLCh* prefix) override;
    void entityDecl(const xercesc::DTDEntityDecl& entity, bool isParameter,
                    bool isIgnored) override;

    xercesc::SecurityManager _security;
    unsigned int _depth = 0;
    std::size_t _longestEntity = 0;  ///< In characters.
    std::size_t _allowance = 0;      ///< What elements and attributes may still take up.
};

}  // namespace quarnel::xml
