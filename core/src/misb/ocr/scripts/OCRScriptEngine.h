#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "quarnel/base/Size.h"

namespace quarnel::misb {

/// Runs the JavaScript (ECMAScript 5) that turns the texts read off a frame into those of metadata
/// fields. Scripts reach no file and no network, and one that takes too much time or memory fails.
///
/// All scripts of an engine share one global scope, which keeps what they define there. When that
/// has taken most of the memory, it starts afresh with what `runScript` was given. Failures are
/// logged. One thread at a time may use an engine; engines don't wait for each other.
class OCRScriptEngine {
public:
    OCRScriptEngine();
    ~OCRScriptEngine();

    /// Makes the global scope, with the functions `log(message, level)` and
    /// `convertMGRS(reference)`. Later calls do nothing.
    bool initialize();
    bool isInitialized() const { return _context != nullptr; }
    bool isSupported() const { return true; }
    /// Does nothing: what scripts have defined outlives the template that brought them.
    void reset() {}

    /// Sets the globals `image` (`width` and `height`), `associate` (the `kind` of metadata that is
    /// filled) and `ocr`, which starts empty.
    bool beginFrame(const std::string& kind, const Size& size);
    /// Adds the text of an item to `ocr`.
    bool setResult(const std::string& item, const std::string& text);

    bool runScript(const std::string& source);
    /// Runs a script on the global `value`. The output is the value of its last expression if that
    /// is a string, and empty otherwise.
    bool convert(std::string& output, const std::string& value, const std::string& source);
    /// Whether the last script read from `ocr` a text with a "?", for an unreadable character.
    bool hasReadDoubt() const;

private:
    class Context;

    bool restartIfFull();

    std::unique_ptr<Context> _context;

    // What a new context has to be told.
    std::vector<std::string> _sharedScripts;
    std::string _kind;
    Size _size;
    std::vector<std::pair<std::string, std::string>> _results;  ///< Items and their texts.
};

}  // namespace quarnel::misb
