/*
 * Loads a metadata file and checks it against the built-in schema. The first call compiles the
 * schema into a grammar pool, which is then locked and shared by all later calls. Each call reads
 * the file into memory, parses it with its own parser and error reporter, and has readDocument
 * copy the tree into a new document. Failures that arrive as standard exceptions end as one
 * message to the caller's handler and a null result.
 */
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/XMLGrammarPoolImpl.hpp>
#include <xercesc/sax/ErrorHandler.hpp>
#include <xercesc/sax/SAXParseException.hpp>
#include <xercesc/util/SynchronizedStringPool.hpp>
#include <xercesc/validators/schema/SchemaGrammar.hpp>

#include "core/src/base/files/File.h"
#include "core/src/base/xml/Xerces.h"
#include "core/src/vision/mosaic/metadata/DocumentReader.h"
#include "core/src/vision/mosaic/metadata/Schema.h"
#include "quarnel/base/StringUtilities.h"
#include "quarnel/vision/metadata/Metadata.h"

namespace Metadata {
namespace {

namespace xml = quarnel::xml;

// A view without a copy, so the text must outlive it.
std::span<const unsigned char> bytesOf(std::string_view text) {
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

/// Whether `name` is the format's namespace, whose host is that of whoever wrote the document.
bool isNamespace(std::u16string_view name) {
    constexpr std::u16string_view kScheme = u"http://", kPath = u"/MetadataXML/1.0";
    return name.starts_with(kScheme) && name.ends_with(kPath) &&
           name.find(u'/', kScheme.size()) == name.size() - kPath.size();
}

/// Numbers the namespaces that parsers meet. The format's has one number, whatever its host.
class NamespacePool : public xercesc::XMLSynchronizedStringPool {
public:
    using XMLSynchronizedStringPool::XMLSynchronizedStringPool;

    // Swaps in the one agreed name before the lookup, so a document written under another host
    // gets the number that the schema's elements carry. Otherwise validation would find none of
    // its elements declared.
    unsigned int addOrFind(const XMLCh* name) override {
        return XMLSynchronizedStringPool::addOrFind(isNamespace(name) ? _ours.c_str() : name);
    }

private:
    // Must equal the schema's target namespace, or the number found would not be the schema's.
    const std::u16string _ours = xml::fromUtf8(kNamespace);
};

/// When locked, it numbers new namespaces apart from the schema's, which threads read without
/// waiting.
class GrammarPool : public xercesc::XMLGrammarPoolImpl {
public:
    void lockPool() override {
        // At this point getURIStringPool still returns the base class's pool, which holds the
        // names met while the schema was compiled. The new pool is built on top of it, and from
        // here on parsers are given the new one.
        _namespaces.emplace(getURIStringPool());
        XMLGrammarPoolImpl::lockPool();
    }
    xercesc::XMLStringPool* getURIStringPool() override {
        return _namespaces ? &*_namespaces : XMLGrammarPoolImpl::getURIStringPool();
    }

private:
    std::optional<NamespacePool> _namespaces;
};

/// The schema, compiled for all threads to share. It keeps Xerces started.
class CompiledSchema {
public:
    CompiledSchema() {
        // Leaves the grammars null, which loadMetadata reports as a failed start.
        if (!_runtime.isStarted()) return;
        _grammars = std::make_unique<GrammarPool>();
        xml::SafeParser parser(_grammars.get());
        parser.setDoSchema(true);
        parser.setValidationSchemaFullChecking(true);
        const xercesc::MemBufInputSource source(bytesOf(kSchema).data(), kSchema.size(),
                                                "schema.xsd");
        // The last argument caches the grammar in the pool, where it stays after this parser is
        // gone.
        const auto* schema = static_cast<const xercesc::SchemaGrammar*>(
            parser.loadGrammar(source, xercesc::Grammar::SchemaGrammarType, true));
        // Xerces would make these at their first use, without regard to other threads.
        xercesc::RefHashTableOfEnumerator<xercesc::ComplexTypeInfo> types(
            schema->getComplexTypeRegistry());
        while (types.hasMoreElements()) {
            xercesc::ComplexTypeInfo& type = types.nextElement();
            type.getContentModel();
            type.getFormattedContentModel();  // for messages
        }
        // Comes last, since the pool must be complete before threads share it.
        _grammars->lockPool();
    }

    /// Null if Xerces did not start.
    xercesc::XMLGrammarPool* getGrammars() const { return _grammars.get(); }

private:
    // Declared before the grammars so that it is destroyed after them: they have to be released
    // while Xerces is still running.
    xml::Runtime _runtime;
    std::unique_ptr<xercesc::XMLGrammarPool> _grammars;
};

// Turns the parser's problems into text for the caller's handler, which may be null. It also
// remembers whether an error was reported, so that one failure is not told twice. Warnings do not
// count, and a later failure is still reported after them.
class DOMTreeErrorReporter : public xercesc::ErrorHandler {
public:
    explicit DOMTreeErrorReporter(IErrorHandler* handler) : _handler(handler) {}

    void warning(const xercesc::SAXParseException& problem) override {
        if (_handler) _handler->warning(describe("Warning", problem).c_str());
    }
    void error(const xercesc::SAXParseException& problem) override {
        report(describe("Error", problem));
    }
    void fatalError(const xercesc::SAXParseException& problem) override {
        report(describe("Fatal Error", problem));
    }
    // Xerces calls this when a parse begins.
    void resetErrors() override { _sawErrors = false; }

    /// Reports a failure that is not the parser's, unless that has reported one.
    void fail(const std::string& path, const std::string& message) {
        // Line and column are 0 because such a failure has no place in the document.
        if (!_sawErrors) report(describe("Fatal Error", path, 0, 0, message));
    }

    void report(const std::string& text) {
        _sawErrors = true;
        if (_handler) _handler->error(text.c_str());
    }

private:
    static std::string describe(const std::string& kind, const std::string& path, XMLFileLoc line,
                                XMLFileLoc column, const std::string& message) {
        using quarnel::StringUtilities;
        return kind + " at file \"" + StringUtilities::trim(path) + "\", line " +
               std::to_string(line) + ", column " + std::to_string(column) +
               "\n   Message: " + StringUtilities::trim(message) + '\n';
    }

    static std::string describe(const std::string& kind,
                                const xercesc::SAXParseException& problem) {
        return describe(kind, xml::toUtf8(problem.getSystemId()), problem.getLineNumber(),
                        problem.getColumnNumber(), xml::toUtf8(problem.getMessage()));
    }

    IErrorHandler* _handler;
    bool _sawErrors = false;
};

std::shared_ptr<IMetadata> parse(const std::string& path, xercesc::XMLGrammarPool& grammars,
                                 DOMTreeErrorReporter& reporter) {
    const std::optional<std::string> text = quarnel::files::readAll(path);
    if (!text) throw std::runtime_error("unable to open the file");

    xml::SafeParser parser(&grammars);
    parser.setDoSchema(true);
    // Validates even a document that names no schema; the grammar comes from the pool.
    parser.setValidationScheme(xercesc::XercesDOMParser::Val_Always);
    parser.setValidationConstraintFatal(true);
    parser.setSkipDTDValidation(true);
    parser.useCachedGrammarInParse(true);
    parser.setErrorHandler(&reporter);
    const xercesc::DOMDocument* parsed = parser.read(bytesOf(*text), path.c_str());
    if (!parsed) throw std::runtime_error("the document exceeds the parser's limits");

    std::shared_ptr<IMetadata> document = createMetadata();
    // Copies what is needed while the parser, and the tree it built, still exist.
    readDocument(*parsed->getDocumentElement(), *document);
    // Must follow readDocument, whose readers dereference what the getters return for parts that
    // do not exist yet.
    document->setCreateOnAccess(0);
    return document;
}

}  // namespace

std::shared_ptr<IMetadata> loadMetadata(const char* path, IErrorHandler* handler) {
    // Built by the first call; the language makes other threads wait until it is done.
    static const CompiledSchema schema;
    DOMTreeErrorReporter reporter(handler);
    if (!schema.getGrammars()) {
        reporter.report("Failed to initialize Xerces");
        return nullptr;
    }
    const std::string name = path ? path : "";
    try {
        return parse(name, *schema.getGrammars(), reporter);
    } catch (const std::exception& problem) {
        reporter.fail(name, problem.what());
        return nullptr;
    }
}

}  // namespace Metadata
