#pragma once

#include <map>
#include <optional>
#include <string>

#include "quarnel/base/Semaphore.h"
#include "quarnel/base/ThreadTask.h"
#include "quarnel/vision/ocr/Character.h"

namespace quarnel {
class Image;
}

namespace quarnel::vision::ocr {
class Item;
}

namespace quarnel::misb {

/// Reads one item of a template, frame after frame, on any thread.
class OCRThreadTask : public ThreadTask {
public:
    /// What becomes of the text in one kind of metadata.
    struct Target {
        std::string field;  ///< In lower case.
        std::optional<std::string> script;
    };

    explicit OCRThreadTask(vision::ocr::Item& item);

    const std::string& name() const { return _name; }
    /// `kind` is the attribute that names the field; null when the item has no such attribute.
    const Target* findTarget(const std::string& kind) const;

    /// Each `run` takes a `prepare` before it and a `collect` after it.
    void prepare(const Image& frame, bool replaceFailedCharacters);
    void run() override;
    /// Waits for the text; false when the item could not be read.
    bool collect(std::string& text);

private:
    vision::ocr::Item& _item;
    const std::string _name;
    std::map<std::string, Target> _targets;

    const Image* _frame = nullptr;
    bool _replaceFailedCharacters = false;
    vision::ocr::Character::LastTexts _lastTexts;
    std::string _text;
    bool _succeeded = false;
    Semaphore _done{0, 1};
};

}  // namespace quarnel::misb
