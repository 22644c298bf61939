/*
 * Cuts event documents out of a stream of text and fills an Event from each. read() appends to
 * `_input`; decode() has takeDocument() find one document by its start and end tags, then parses
 * it. `_consumed` counts the characters at the front of `_input` that are done with, and
 * `_searched` is the offset in the pending text before which no end tag begins. A call to decode()
 * handles at most one document, so call it repeatedly after a read.
 */
#include "quarnel/codecs/cot/Decoder.h"

#include "core/src/codecs/cot/BufferText.h"
#include "core/src/codecs/cot/ValueText.h"
#include "core/src/codecs/cot/Xml.h"
#include "libs/checks/Guarded.h"

namespace quarnel::codecs::cot {
namespace {

constexpr std::string_view kDeclaration = "<?xml";
constexpr std::string_view kRoot = "<event";
constexpr std::string_view kEnd = "</event>";

Event::OperationTypeEnum readOperationType(const std::string& text) {
    if (text == "Live" || text == "live") return Event::LIVE;
    if (text == "Simulation" || text == "simulation") return Event::SIMULATION;
    if (text == "Exercise" || text == "exercise") return Event::EXERCISE;
    return Event::NONE;
}

// Setters run only for attributes that are present, so an Event used again keeps its old values
// for the others. A time that cannot be read becomes `origin`.
void readHeader(const XmlElement& root, Event& event) {
    const Timestamp origin(0, 1, 1, 0, 0, 0, 0);
    for (const auto& [name, text] : root.getAttributes()) {
        if (name == "type") event.setType(text);
        if (name == "uid") event.setUID(text);
        if (name == "how") event.setHow(text);
        if (name == "time") event.setCreationTime(readTime(text, origin));
        if (name == "start") event.setStartTime(readTime(text, origin));
        if (name == "stale") event.setStaleTime(readTime(text, origin));
        if (name == "version") event.setVersion(readNumber(text));
        if (name == "opex") event.setOperationType(readOperationType(text));
        if (name == "qos") event.setQualityOfService(text);
        if (name == "access") event.setAccessControls(text);
    }
}

void readPoint(const XmlElement& point, Event& event) {
    for (const auto& [name, text] : point.getAttributes()) {
        if (name == "lat") event.setLatitude(readNumber(text));
        if (name == "lon") event.setLongitude(readNumber(text));
        if (name == "hae") event.setHeightAboveEllipsoid(readNumber(text));
        if (name == "ce") event.setCircularArea(readNumber(text));
        if (name == "le") event.setHeightRange(readNumber(text));
    }
}

void readDetails(const XmlElement& details, Event& event) {
    for (const XmlElement& node : details.getChildren()) {
        Buffer xml;
        // Each child element is turned back into XML text, because Detail reads its content from a
        // Buffer.
        if (node.getName() == "#text" || !appendText(xml, node.toText())) continue;
        Detail detail;
        detail.setName(node.getName());
        detail.read(xml);
        event.add(detail);
    }
}

std::optional<XmlElement> parseWithinLimits(std::string_view document) {
    const auto isMarkup = [](char c) { return c == '<' || c == '='; };
    // Counting `<` and `=` bounds the number of elements and attributes before the parser spends
    // time on them. Long documents may have one such character in eight: 80,000 characters allow
    // at least 10,000.
    if (document.size() > Decoder::MAXIMUM_DOCUMENT_LENGTH ||
        std::ranges::count_if(document, isMarkup) >
            std::max<std::ptrdiff_t>(Decoder::MAXIMUM_MARKUP, document.size() / 8)) {
        return std::nullopt;
    }
    return XmlElement::parse(document);
}

/// Without a declaration, an "event" may also be an element of some other kind of document.
std::optional<XmlElement> parseEvent(std::string_view document) {
    auto root = parseWithinLimits(document);
    if (!root || root->getName() != "event") return std::nullopt;
    const auto attributes = root->getAttributes();
    const bool isOurs = document.starts_with(kDeclaration) ||
                        (attributes.contains("type") && attributes.contains("uid"));
    return isOurs ? root : std::nullopt;
}

/// Many peers leave out the declaration.
std::size_t findStart(std::string_view text) {
    if (text.starts_with(kDeclaration)) return 0;
    const std::size_t root = text.find(kRoot);
    // A declaration counts only if it precedes the first root, as a later one belongs to another
    // document. In `xx<?xml ?><event` the result is 2.
    return std::min(text.substr(0, root).find(kDeclaration), root);
}

/// Where another document begins inside one, or else 0.
std::size_t findLastStart(std::string_view document) {
    const std::size_t declaration = document.rfind(kDeclaration);
    if (declaration != document.npos && declaration != 0) return declaration;
    const std::size_t root = document.rfind(kRoot);
    return root == document.find(kRoot) ? 0 : root;
}

/// A document that was cut off runs into the next one, which should not be lost with it.
std::optional<XmlElement> parseOrRecover(std::string_view document) {
    // The whole text is tried first, so that an inner `<event` in a well-formed document is not
    // mistaken for a new start.
    if (auto root = parseEvent(document)) return root;
    const std::size_t lastStart = findLastStart(document);
    return lastStart == 0 ? std::nullopt : parseEvent(document.substr(lastStart));
}

// `event` is untouched if parsing fails, since nothing is set before a root is found.
bool readEvent(std::string_view document, Event& event) {
    const std::optional<XmlElement> root = parseOrRecover(document);
    if (!root) return false;

    readHeader(*root, event);
    for (const XmlElement& child : root->getChildren()) {
        if (child.getName() == "point") readPoint(child, event);
        if (child.getName() == "detail") readDetails(child, event);
    }
    return true;
}

/// The first place where `tag` may yet begin, once more is appended to a text that lacks it.
std::size_t earliestStart(std::string_view tag, std::string_view text) {
    // For the 8 characters of `</event>` in a text of 100, this gives 93: a tag split between two
    // inputs can have at most 7 characters here.
    return text.size() - std::min(text.size(), tag.size() - 1);
}

}  // namespace

bool Decoder::read(const unsigned char* data, unsigned int length) {
    if (!data || !makeRoom(length)) return false;
    return checks::guarded([&] { _input.append(reinterpret_cast<const char*>(data), length); });
}

bool Decoder::read(Buffer& data, unsigned int length) {
    length = std::min(length, data.getLength());
    // Checked before reading, so a refused input stays in `data`.
    if (!makeRoom(length)) return false;
    return checks::guarded([&] {
        std::string text;
        if (data.read(text, length) < 0) return false;
        _input += text;
        return true;
    });
}

// False means either that no document is complete or that one could not be read. The latter has
// already been dropped, so the next call goes on behind it.
bool Decoder::decode(Event& event) {
    const std::optional<std::string_view> document = takeDocument();
    return document && checks::guarded([&] { return readEvent(*document, event); });
}

void Decoder::reset() {
    *this = Decoder();
}

bool Decoder::makeRoom(unsigned int length) {
    // Erasing only when more is consumed than pending keeps the cost low, as fewer characters are
    // moved than removed. It invalidates views of `_input`.
    if (_consumed > pending().size()) {
        _input.erase(0, _consumed);
        _consumed = 0;
    }
    return pending().size() + length <= MAXIMUM_PENDING_LENGTH;
}

// The view holds until the next input.
std::optional<std::string_view> Decoder::takeDocument() {
    const std::size_t start = findStart(pending());
    if (start == std::string_view::npos) {
        // Keeping enough for a split `<event` also covers the shorter `<?xml`.
        drop(earliestStart(kRoot, pending()));
        return std::nullopt;
    }
    if (start != 0) drop(start);

    const std::string_view text = pending();
    if (const std::size_t end = text.find(kEnd, _searched); end != text.npos) {
        // drop() only moves offsets, so `text` still views the document afterwards.
        drop(end + kEnd.size());
        return text.substr(0, end + kEnd.size());
    }
    _searched = earliestStart(kEnd, text);
    // An overlong text without an end tag is given up, but a later document that began inside it
    // is kept if it may still end within the limit. Otherwise only a possible split tag at the end
    // remains.
    if (text.size() > MAXIMUM_DOCUMENT_LENGTH) {
        const std::size_t lastStart = findLastStart(text);
        const bool lastMayEnd = text.size() - lastStart <= MAXIMUM_DOCUMENT_LENGTH;
        drop(lastMayEnd ? lastStart : _searched);
    }
    return std::nullopt;
}

void Decoder::drop(std::size_t length) {
    _consumed += length;
    // The offset was relative to the old start of the pending text, so it is void once that start
    // moves.
    _searched = 0;
}

}  // namespace quarnel::codecs::cot
