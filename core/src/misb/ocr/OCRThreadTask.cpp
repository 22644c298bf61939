/*
 * Reads one template item on the thread that calls `run`, while the converter waits in `collect`.
 * The semaphore starts at 0, `run` raises it and `collect` takes it down again, so `prepare`,
 * `run` and `collect` must follow one another for each frame. The field and script for each kind
 * of metadata are looked up once, in the constructor.
 */
#include "core/src/misb/ocr/OCRThreadTask.h"

#include <utility>

#include "quarnel/base/StringUtilities.h"
#include "quarnel/misb/OCRConverter.h"
#include "quarnel/vision/ocr/Item.h"

namespace quarnel::misb {
namespace {

/// The first script that serves a kind of metadata. One without an associate serves every kind.
std::optional<std::string> findScript(const vision::ocr::Item& item, const std::string& kind) {
    for (const ConfigurationFileElement& element : item.getElements()) {
        std::string script, associate;
        if (element.getName() == "Script" && element.getValue(script) &&
            (!element.getAttributeValue(associate, "associate") || associate == kind)) {
            return script;
        }
    }
    return std::nullopt;
}

}  // namespace

OCRThreadTask::OCRThreadTask(vision::ocr::Item& item) : _item(item), _name(item.getName()) {
    for (const std::string& kind :
         {OCRConverter::ATTRIBUTE_0601_NAME, OCRConverter::ATTRIBUTE_0104_NAME}) {
        std::string field;
        if (!item.getAttribute(field, kind)) continue;
        // Lower case, since `fields::setItem` compares names exactly.
        _targets[kind] = {StringUtilities::toLowercase(field), findScript(item, kind)};
    }
}

const OCRThreadTask::Target* OCRThreadTask::findTarget(const std::string& kind) const {
    const auto target = _targets.find(kind);
    return target == _targets.end() ? nullptr : &target->second;
}

void OCRThreadTask::prepare(const Image& frame, bool replaceFailedCharacters) {
    // Only the address is kept, so the frame must live until `collect` returns.
    _frame = &frame;
    _replaceFailedCharacters = replaceFailedCharacters;
}

void OCRThreadTask::run() {
    _succeeded = _item.recognize(_text, *_frame, _replaceFailedCharacters, _lastTexts);
    // Comes last, so that `collect` finds both the text and the result complete.
    _done.unlock();
}

bool OCRThreadTask::collect(std::string& text) {
    _done.lock();
    text = std::move(_text);
    return _succeeded;
}

}  // namespace quarnel::misb
