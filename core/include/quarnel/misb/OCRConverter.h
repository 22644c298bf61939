#pragma once

#include <memory>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/ThreadPool.h"

namespace quarnel {
class Image;
}

namespace quarnel::vision::ocr {
class Template;
}

namespace quarnel::misb {

class OCRScriptEngine;
class OCRThreadTask;
class PredatorMetadata;
class UASDatalinkMetadata;

/// Reads the text that a video source burned into its frames, and stores it as metadata. Scripts
/// in the template may rewrite the text first. For one video, and one thread at a time.
class QUARNEL_API OCRConverter {
public:
    enum StatusEnum : int {
        SUCCESS = 0,  ///< The frame was read, however many fields that set.
        NOT_INITIALIZED = 1,
        FRAME_SKIPPED = 2,
    };

    /// The attributes by which a template's item names the field that it fills in each set.
    static inline const std::string ATTRIBUTE_0601_NAME = "uasDatalinkMetadataItem";
    static inline const std::string ATTRIBUTE_0104_NAME = "predatorMetadataItem";

    OCRConverter();
    OCRConverter(const OCRConverter&) = delete;
    OCRConverter& operator=(const OCRConverter&) = delete;
    ~OCRConverter();

    /// Borrows an initialised template, which converters may share, until `reset`. Its items are
    /// spread over `threads` workers; 0 takes one for each processor, and 1 reads on the caller's
    /// thread.
    bool initialize(const vision::ocr::Template* ocrTemplate, unsigned int threads);
    bool isInitialized() const { return _initialized; }
    /// Keeps the settings, and what scripts have defined.
    void reset();

    /// False before the first `initialize`.
    bool supportsScripts() const;

    /// Of each `frames` + 1 calls of `convert`, only the last one reads its frame.
    void setFramesToSkip(unsigned int frames) { _framesToSkip = frames; }
    unsigned int getFramesToSkip() const { return _framesToSkip; }
    /// Whether a character that cannot be read counts as what its cell showed last. Off at first,
    /// when it gives "?".
    void setReplaceFailedCharacters(bool replace) { _replaceFailedCharacters = replace; }
    bool getReplaceFailedCharacters() const { return _replaceFailedCharacters; }

    /// Adds to `metadata` the fields that could be read. Logs when most of them cannot be, as the
    /// template may then lie beside the text and take one number for another.
    StatusEnum convert(UASDatalinkMetadata& metadata, const Image& frame);
    StatusEnum convert(PredatorMetadata& metadata, const Image& frame);

private:
    template <class Metadata>
    StatusEnum convert(Metadata& metadata, const Image& frame, const std::string& kind);
    /// Counts the items of one frame.
    void checkTemplate(std::size_t readable, std::size_t unreadable);

    bool _initialized = false;
    std::unique_ptr<OCRScriptEngine> _scripts;
    ThreadPool _pool;
    std::vector<std::unique_ptr<OCRThreadTask>> _tasks;
    unsigned int _skippedFrames = 0;
    unsigned int _framesToSkip = 0;
    bool _replaceFailedCharacters = false;
    bool _hasFitted = false;    ///< Whether most items of any frame could be read.
    unsigned int _misfits = 0;  ///< Frames in a row of which most could not.
};

}  // namespace quarnel::misb
