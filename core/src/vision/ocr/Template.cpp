/*
 * Loads an OCR template from a file, a buffer or a parsed element, and answers questions about it.
 * The overloads that take a file or bytes parse a document and hand its root to the element
 * overload, which finds the template element and lets a `TemplateReader` build the items. The
 * template owns the items in one list and walks them through a second list of borrowed pointers.
 * Each `initialize` starts with a reset, so a template that was loaded earlier is gone even if the
 * new one fails.
 */
#include "quarnel/vision/ocr/Template.h"

#include <algorithm>
#include <new>
#include <vector>

#include "core/src/vision/ocr/Elements.h"
#include "core/src/vision/ocr/TemplateReader.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/base/ConfigurationFile.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision::ocr {
namespace {

Template::StatusEnum fail(Template::StatusEnum status, const std::string& message) {
    Logger::log("Template", "initialize", message);
    return status;
}

}  // namespace

Template::Template() = default;
Template::~Template() = default;

Template::StatusEnum Template::initialize(const std::string& filename) {
    reset();
    if (!FileUtilities::fileExists(filename)) {
        return fail(FILE_NOT_FOUND, "File not found: " + filename);
    }
    ConfigurationFile document;
    if (!document.read(filename)) {
        return fail(PARSE_FAILURE, "Failed to parse file: " + filename);
    }
    const std::size_t slash = filename.find_last_of("/\\");
    // Keeps the slash when it is the first character: "/a.xml" gives "/", "t/a.xml" gives "t", and
    // a bare "a.xml" gives an empty directory.
    const std::string directory =
        slash == std::string::npos ? "" : filename.substr(0, std::max<std::size_t>(slash, 1));
    const StatusEnum status = initialize(document.getRootElement(), directory);
    // Set last, because the overload called above resets the template and would clear the name
    // again.
    if (status == SUCCESS) _filename = filename;
    return status;
}

Template::StatusEnum Template::initialize(Buffer& buffer, unsigned int length,
                                          const std::string& directory) {
    // The element overload resets too, but a parse failure returns before reaching it.
    reset();
    ConfigurationFile document;
    if (!document.read(buffer, length)) return fail(PARSE_FAILURE, "Failed to parse Buffer.");
    return initialize(document.getRootElement(), directory);
}

Template::StatusEnum Template::initialize(const unsigned char* data, unsigned int length,
                                          const std::string& directory) {
    reset();
    ConfigurationFile document;
    if (!document.read(data, length)) return fail(PARSE_FAILURE, "Failed to parse buffer.");
    return initialize(document.getRootElement(), directory);
}

Template::StatusEnum Template::initialize(const ConfigurationFileElement& root,
                                          const std::string& directory) {
    reset();
    const auto& children = root.getChildren();
    // Looks at direct children only, and the first match wins. The root itself takes precedence
    // over them.
    const auto child = std::ranges::find_if(children, &TemplateReader::isTemplate);
    if (!TemplateReader::isTemplate(root) && child == children.end()) {
        return fail(PARSE_FAILURE,
                    "Root element is not an OCR and does not contain an OCR element at a depth of "
                    "1.");
    }
    try {
        // `child` is dereferenced only if the root is no template, and the check above has then
        // ensured that it is not the end.
        const ConfigurationFileElement& element = TemplateReader::isTemplate(root) ? root : *child;
        // A refusal is thrown before the assignment, so no half-read list of items is ever stored.
        _ownedItems = TemplateReader(element, directory).read();
        _items = borrow(_ownedItems);
        _root = element;
    } catch (const TemplateReader::Refusal& refusal) {
        return fail(refusal.status, refusal.message);
    } catch (const std::bad_alloc&) {
        return fail(ALLOCATION_FAILURE, "Memory allocation failed.");
    }
    // Reached only when everything above has succeeded; `getMask` relies on this flag.
    _initialized = true;
    return SUCCESS;
}

void Template::reset() {
    _initialized = false;
    _filename.clear();
    _root.reset();
    // The borrowed pointers go before the items they point to.
    _items.clear();
    _ownedItems.clear();
}

std::string Template::getName() const {
    std::string name;
    // Leaves the name empty when the template has neither attribute.
    Recognizer::getAttribute(_root, "name", "Name", name);
    return name;
}

bool Template::getAttribute(std::string& value, const std::string& name) const {
    return findAttribute(value, _root, name);
}

bool Template::getElement(ConfigurationFileElement& element, const std::string& name) const {
    return findElement(element, _root, name);
}

bool Template::getMask(Mask& mask, bool value) const {
    if (!_initialized) return false;
    std::vector<Rectangle> cells;
    for (const Item* const item : _items) {
        for (const Subitem* const subitem : item->getSubitems()) {
            for (const Character* const character : subitem->getCharacters()) {
                cells.emplace_back(static_cast<int>(character->getX()),
                                   static_cast<int>(character->getY()),
                                   Size(character->getWidth(), character->getHeight()));
            }
        }
    }
    mask.clear();
    // The background gets the opposite of `value`, so that the character cells set below stand out
    // from it in either case.
    if (!value) mask.reverse();
    mask.set(cells, value);
    return true;
}

}  // namespace quarnel::vision::ocr
