/*
 * Turns a recognizer's element into a `ConstantRecognizer` or a `PCARecognizer`. For the latter, a
 * model embedded in the element comes first, and a file is looked for only without one. The model
 * is tried in its newer form and, when that gives null, in the older form, whose shape has to come
 * from the element's attributes. A null result tells the caller that no recognizer could be made.
 */
#include "core/src/vision/ocr/RecognizerFactories.h"

#include <optional>
#include <tuple>

#include "core/src/vision/ocr/Elements.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/vision/ocr/ConstantRecognizer.h"
#include "quarnel/vision/ocr/PCARecognizer.h"

namespace quarnel::vision::ocr {
namespace {

void log(const std::string& message) {
    Logger::log("PCARecognizerFactory", "allocate", message);
}

/// The model that the element embeds, which is empty without one; nothing when it is unreadable.
bool readEmbeddedModel(Buffer& model, const ConfigurationFileElement& element) {
    ConfigurationFileElement data;
    // A missing Data element is no failure: the model stays empty, and `allocate` takes its length
    // of 0 as the sign to look for a file.
    if (!findElement(data, element, "Data")) return true;
    std::string text;
    // A Data element that is present but unusable ends the allocation, even if a `dataFile` is
    // named as well.
    if (!data.getValue(text)) {
        log("Recognizer's Data element does not have a value.");
        return false;
    }
    if (!ConversionUtilities::convertBase64ToBinary(model, text)) {
        log("Failed to convert base 64 value of the Recognizer's Data element.");
        return false;
    }
    return true;
}

/// A name may be relative to the template's directory or, when that has no such file, to the
/// working directory. An absolute one is looked for in the template's directory as well.
std::string findModelFile(const std::string& name, const std::string& directory) {
    const std::string besideTemplate = directory.empty() ? name : directory + "/" + name;
    const bool isAbsolute = FileUtilities::isPathAbsolute(name);
    const std::string& preferred = isAbsolute ? name : besideTemplate;
    const std::string& other = isAbsolute ? besideTemplate : name;
    // The second place counts only if the first has no such file. When neither has it, the
    // preferred path is returned all the same, so the caller must check it and can name it in its
    // message.
    return !FileUtilities::fileExists(preferred) && FileUtilities::fileExists(other) ? other
                                                                                     : preferred;
}

/// Builds a recognizer from the embedded model or else from the file. `shape` is that of a model
/// in the older form.
template <class... Shape>
std::unique_ptr<PCARecognizer> makeRecognizer(Buffer& embedded, const std::string& path,
                                              Shape... shape) {
    return checks::guarded([&] {
        // With an empty `shape` this calls the constructor for the newer form; the older form puts
        // its four numbers before the model.
        return embedded.getLength() != 0 ? std::make_unique<PCARecognizer>(shape..., embedded)
                                         : std::make_unique<PCARecognizer>(shape..., path);
    });
}

std::unique_ptr<PCARecognizer> makeOlderRecognizer(Buffer& embedded, const std::string& path,
                                                   const ConfigurationFileElement& element) {
    struct Attribute {
        const char* name;
        const char* alternativeName;
        unsigned int value;
    };
    // The order matters, since the values are passed on by position: width, height, classes,
    // components.
    Attribute shape[] = {
        {"w", "W", 0}, {"h", "H", 0}, {"numClasses", "NumClasses", 0}, {"numPCs", "NumPCs", 0}};
    // Bound by reference, so that `parse` writes into `shape` itself and not into a copy.
    for (auto& [name, alternativeName, value] : shape) {
        std::string text;
        if (!Recognizer::getAttribute(element, name, alternativeName, text)) {
            log("Recognizer element requires '" + std::string(alternativeName) + "' attribute.");
            return nullptr;
        }
        if (!parse(value, text)) return nullptr;
    }
    return makeRecognizer(embedded, path, shape[0].value, shape[1].value, shape[2].value,
                          shape[3].value);
}

}  // namespace

std::unique_ptr<Recognizer> ConstantRecognizerFactory::allocate(
    const ConfigurationFileElement& element, const std::string&) const {
    std::string text;
    if (!Recognizer::getAttribute(element, "constant", "Constant", text)) {
        Logger::log("ConstantRecognizerFactory", "allocate",
                    "Recognizer element requires 'constant' attribute.");
        return nullptr;
    }
    unsigned int width = 0;
    unsigned int height = 0;
    std::string size;
    // The size is optional: a missing attribute leaves 0, and the result of `parse` is not
    // checked, so a bad number does not stop the allocation.
    if (Recognizer::getAttribute(element, "w", "W", size)) parse(width, size);
    if (Recognizer::getAttribute(element, "h", "H", size)) parse(height, size);
    return std::make_unique<ConstantRecognizer>(text, width, height);
}

std::unique_ptr<Recognizer> PCARecognizerFactory::allocate(const ConfigurationFileElement& element,
                                                           const std::string& directory) const {
    Buffer embedded(1024);
    if (!readEmbeddedModel(embedded, element)) return nullptr;
    std::string path;
    // With an embedded model `path` stays empty, which does no harm because `makeRecognizer` then
    // uses the buffer.
    if (embedded.getLength() == 0) {
        std::string name;
        if (!Recognizer::getAttribute(element, "dataFile", "DataFile", name)) {
            log("Recognizer element requires 'dataFile' attribute when data is not embedded.");
            return nullptr;
        }
        path = findModelFile(name, directory);
        if (!FileUtilities::fileExists(path)) {
            log("Data file not found: " + path);
            return nullptr;
        }
    }

    auto recognizer = makeRecognizer(embedded, path);
    // Null from the first attempt is the only sign of the older form, so a model that fails for
    // another reason also gets here and then needs the four shape attributes.
    if (!recognizer) {
        log("PCA classifer used old file format, please update!");
        // This returns before `searchRadius` is read, so the attribute has an effect on the newer
        // form only.
        return makeOlderRecognizer(embedded, path, element);
    }
    std::string text;
    // Has no value until `parse` succeeds; the `&&` below keeps it from being read before that.
    unsigned int radius;
    if (Recognizer::getAttribute(element, "searchRadius", "SearchRadius", text) &&
        parse(radius, text)) {
        recognizer->setSearchRadius(radius);
    }
    return recognizer;
}

}  // namespace quarnel::vision::ocr
