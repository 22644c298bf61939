#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/protocol/Annotation.h"
#include "quarnel/strell/query/QueryRunner.h"

namespace quarnel::strell::tools {

/// Three ready-made annotation payloads: binary data, a text, and a symbol with a size.
class QUARNEL_API SampleAnnotationUtilities {
public:
    /// Each is false for an annotation without a payload buffer. A setter replaces the payload; a
    /// getter leaves it to be read again.
    static bool getBinary(Annotation* annotation, Buffer& data);
    /// Takes the unread bytes out of `data`.
    static bool setBinary(Annotation* annotation, Buffer& data);
    static bool getText(Annotation* annotation, std::string& text);
    static bool setText(Annotation* annotation, const std::string& text);
    static bool getSymbol(Annotation* annotation, unsigned int& symbolID, unsigned int& width,
                          unsigned int& height);
    static bool setSymbol(Annotation* annotation, unsigned int symbolID, unsigned int width,
                          unsigned int height);

    /// Each finds up to 100 annotations, at the offsets of their creation, through a `Client`
    /// whose server names its action table "AnnotationAction". The caller frees the results' data.
    static bool queryTextAnnotation(const std::string& text, bool exact,
                                    const std::string& textTable, QueryRunner* client,
                                    std::list<QueryResult>& results);
    static bool querySymbolAnnotation(const std::list<unsigned int>& symbolIDs,
                                      const std::string& symbolTable, QueryRunner* client,
                                      std::list<QueryResult>& results);
};

}  // namespace quarnel::strell::tools
