/*
 * Fills metadata from the texts shown in video frames, as a template describes them. `initialize`
 * makes a task for each item of the template. `convert` hands the frame to the tasks that serve
 * the kind of metadata, on the pool or on the calling thread, then collects their texts in the
 * template's order. A text may pass through a script before it goes to its field.
 */
#include "quarnel/misb/OCRConverter.h"

#include "core/src/base/text/Format.h"
#include "core/src/misb/ocr/OCRThreadTask.h"
#include "core/src/misb/ocr/fields/Fields.h"
#include "core/src/misb/ocr/scripts/OCRScriptEngine.h"
#include "quarnel/base/HardwareUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/Thread.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/ocr/Template.h"

namespace quarnel::misb {

OCRConverter::OCRConverter() = default;

OCRConverter::~OCRConverter() {
    reset();
}

bool OCRConverter::initialize(const vision::ocr::Template* ocrTemplate, unsigned int threads) {
    // Comes before the checks, so that a failed `initialize` leaves a converter whose `convert`
    // refuses frames.
    reset();
    if (!ocrTemplate || !ocrTemplate->isInitialized()) return false;
    if (!_scripts) _scripts = std::make_unique<OCRScriptEngine>();
    if (!_scripts->initialize()) return false;
    for (const ConfigurationFileElement& element : ocrTemplate->getElements()) {
        std::string script;
        if (element.getName() == "Script" && element.getValue(script)) _scripts->runScript(script);
    }

    if (threads == 0) threads = HardwareUtilities::getNumberOfProcessors();
    if (threads > 1 && !_pool.start(threads, threads)) return false;
    for (const auto& item : ocrTemplate->getItems()) {
        // The task keeps a reference to the item, which must therefore outlive it.
        _tasks.push_back(std::make_unique<OCRThreadTask>(*item));
    }
    _initialized = true;
    return true;
}

void OCRConverter::reset() {
    if (_scripts) _scripts->reset();
    // The pool gets raw pointers to the tasks from `convert`, so it is asked to stop, for about a
    // second at most, before they are destroyed.
    for (int retries = 10; !_pool.stop() && retries > 0; --retries) Thread::sleep(100);
    _tasks.clear();
    _skippedFrames = 0;
    _hasFitted = false;
    _misfits = 0;
    _initialized = false;
}

bool OCRConverter::supportsScripts() const {
    return _scripts && _scripts->isSupported();
}

OCRConverter::StatusEnum OCRConverter::convert(UASDatalinkMetadata& metadata, const Image& frame) {
    return convert(metadata, frame, ATTRIBUTE_0601_NAME);
}

OCRConverter::StatusEnum OCRConverter::convert(PredatorMetadata& metadata, const Image& frame) {
    return convert(metadata, frame, ATTRIBUTE_0104_NAME);
}

template <class Metadata>
OCRConverter::StatusEnum OCRConverter::convert(Metadata& metadata, const Image& frame,
                                               const std::string& kind) {
    if (!_initialized) return NOT_INITIALIZED;
    // With 2 frames to skip, two calls return here and the third converts, also right after
    // `reset`.
    if (_skippedFrames < _framesToSkip) {
        ++_skippedFrames;
        return FRAME_SKIPPED;
    }
    _skippedFrames = 0;

    for (const auto& task : _tasks) {
        // Must pass over the same tasks as the loop below: `collect` waits for a `run`, and would
        // wait forever for a task not started here.
        if (!task->findTarget(kind)) continue;
        task->prepare(frame, _replaceFailedCharacters);
        if (!_pool.add(task.get(), true)) task->run();  // there is no pool for one thread
    }

    std::size_t readable = 0, unreadable = 0;
    const bool useScripts = supportsScripts() && _scripts->beginFrame(kind, frame.getSize());
    for (const auto& task : _tasks) {
        const OCRThreadTask::Target* const target = task->findTarget(kind);
        std::string text;
        if (!target || !task->collect(text)) continue;
        // A script may make a wrong number of an unreadable one: `parseFloat("12?45")` is 12.
        bool isCertain = text.find('?') == std::string::npos;
        if (!text.empty()) ++(isCertain ? readable : unreadable);
        if (useScripts) {
            // Comes before the item's own script, which thus finds in `ocr` its own text and those
            // collected earlier, but none of later items.
            _scripts->setResult(task->name(), text);
            const std::string recognized = text;
            if (target->script) {
                if (!_scripts->convert(text, recognized, *target->script)) continue;
                // The item's own text may be clear while its script has used another one with a
                // '?' from `ocr`.
                isCertain = isCertain && !_scripts->hasReadDoubt();
            }
        }
        fields::setItem(metadata, target->field, text, isCertain);
    }
    checkTemplate(readable, unreadable);
    return SUCCESS;
}

void OCRConverter::checkTemplate(std::size_t readable, std::size_t unreadable) {
    constexpr unsigned int kPatience = 25;  // frames over ground that hides the text
    // 3 readable and 6 unreadable texts still fit, 3 and 7 do not; a frame without texts fits. The
    // exact comparison below logs once in a row of misfits: at the first if nothing has fitted
    // yet, else at the 25th.
    if (unreadable <= 2 * readable) {
        _hasFitted = true;
        _misfits = 0;
    } else if (++_misfits == (_hasFitted ? kPatience : 1)) {
        Logger::log("OCRConverter", "convert",
                    formatText("Only %zu of %zu items can be read, which may be wrong as well: the "
                               "template seems not to fit the video",
                               readable, readable + unreadable));
    }
}

}  // namespace quarnel::misb
