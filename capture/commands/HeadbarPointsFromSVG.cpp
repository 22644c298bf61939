/*
 * Turns an Inkscape drawing of a head bar into a list of points and finds the scale of its units.
 * The text is parsed into a tree, the two layers are looked up by label, and the centre of each
 * circle is carried through its own transform and that of its layer. Both layers add to one list,
 * so their order decides the order of the points. The scale comes from a separate parse and is not
 * applied to the points here; the caller combines the two.
 */
#include "capture/commands/HeadbarPointsFromSVG.h"

#include <algorithm>
#include <locale>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "capture/formats/xcp/XmlDocument.h"
#include "capture/project/PropertyText.h"
#include "capture/resources/Resources.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

using Node = VXmlDocument::Node;

constexpr char kDotsLabel[] = "(EDIT) DOTS";
constexpr char kHolesLabel[] = "(KEEP) ALIGNMENT HOLES";
constexpr char kMissingLayerMessage[] = "Headbar svg file does not contain '%s' node.";

/// An affine map, lettered as in SVG 1.1, section 7.4.
struct VAffine {
    // The defaults are the identity, so a node without a transform needs no special case.
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    std::array<double, 2> operator()(const std::array<double, 2>& point) const {
        const auto [x, y] = point;
        return {a * x + c * y + e, b * x + d * y + f};
    }
};

// The view points into the parsed document and is valid only as long as that lives. A missing
// attribute differs from an empty one.
std::optional<std::string_view> Attribute(const Node& node, const char* name) {
    const auto* attribute = node.first_attribute(name);
    if (!attribute) return std::nullopt;
    return std::string_view(attribute->value(), attribute->value_size());
}

double ToNumber(std::string_view text) {
    if (const auto number = ReadPropertyText<double>(text)) return *number;
    throw std::invalid_argument("Headbar svg file has a malformed number: " + std::string(text));
}

/// The numbers of "opening1,2,...,N)", or nothing for a text of another form.
template <std::size_t N>
std::optional<std::array<double, N>> ReadCall(std::string_view text, std::string_view opening) {
    // `opening` ends with a parenthesis, so a text that passes both tests is longer than it, and
    // the size below cannot wrap round.
    if (!text.starts_with(opening) || !text.ends_with(')')) return std::nullopt;
    std::string_view list = text.substr(opening.size(), text.size() - opening.size() - 1);

    std::array<std::string_view, N> fields;
    // Cuts fields off from the right: "3,4" gives fields[1] = "4" and leaves "3". The last
    // character is left out of the search, so "3," is refused rather than giving an empty field.
    // An empty list finds no comma either. Surplus commas stay in fields[0] and go to ToNumber.
    for (std::size_t i = N - 1; i > 0; --i) {
        const std::size_t comma = list.substr(0, list.size() - 1).rfind(',');
        if (comma == std::string_view::npos || comma == 0) return std::nullopt;
        fields[i] = list.substr(comma + 1);
        list = list.substr(0, comma);
    }
    fields[0] = list;

    std::array<double, N> numbers;
    for (std::size_t i = 0; i < N; ++i) numbers[i] = ToNumber(fields[i]);
    return numbers;
}

VAffine ParseSVGTransform(std::string_view text) {
    if (const auto matrix = ReadCall<6>(text, "matrix(")) {
        const auto [a, b, c, d, e, f] = *matrix;
        return {a, b, c, d, e, f};
    }
    if (const auto shift = ReadCall<2>(text, "translate(")) {
        // The other members keep the identity, so "translate(10,20)" maps (1, 2) to (11, 22).
        return {.e = (*shift)[0], .f = (*shift)[1]};
    }
    // Also reached by "translate(5)", which SVG allows but ReadCall<2> does not match.
    VANTRACE_WARN("Fenra", "Headbar svg file has the unsupported transform '%s'. It is ignored.",
                  text);
    return {};
}

VAffine TransformOf(const Node& node) {
    const auto text = Attribute(node, "transform");
    return text ? ParseSVGTransform(*text) : VAffine();
}

/// The last one with that label, or null.
const Node* FindLayer(const Node& svg, std::string_view label) {
    const Node* layer = nullptr;
    // Looks only at groups directly below the root. A group without a label never matches, since
    // an empty optional equals no text.
    for (const Node* group = svg.first_node("g"); group; group = group->next_sibling("g")) {
        if (Attribute(*group, "inkscape:label") == label) layer = group;
    }
    return layer;
}

/// A coordinate of a circle's centre, as Inkscape wrote it before version 0.91 or since.
std::optional<std::string_view> CentreOf(const Node& node, const char* olderName,
                                         const char* name) {
    const std::string_view element(node.name(), node.name_size());
    const auto older = Attribute(node, olderName);
    // The older attribute counts on any element, as a circle could then be a path. The plain name
    // counts only on circles and ellipses; for others the empty `older` is returned.
    return older || (element != "circle" && element != "ellipse") ? older : Attribute(node, name);
}

void CollectLayerPoints(const Node& layer, TDrawingPoints& points) {
    const VAffine layerToPage = TransformOf(layer);
    for (const Node* child = layer.first_node(); child; child = child->next_sibling()) {
        // Passes over comments and text between the elements, which would otherwise cause
        // warnings.
        if (child->type() != rapidxml::node_element) continue;
        const auto x = CentreOf(*child, "sodipodi:cx", "cx");
        const auto y = CentreOf(*child, "sodipodi:cy", "cy");
        if (!x || !y) {
            VANTRACE_WARN(
                "Fenra",
                "Headbar svg file has a '%s' that is no circle among its dots. It is left "
                "out.",
                std::string(child->name(), child->name_size()));
            continue;
        }
        const VAffine childToLayer = TransformOf(*child);
        // The inner transform goes first. A centre (1, 2) with "translate(10,0)" in a layer with
        // "matrix(2,0,0,2,0,0)" becomes (11, 2) and then (22, 4). The other order would give (12,
        // 4).
        points.push_back(layerToPage(childToLayer({ToNumber(*x), ToNumber(*y)})));
    }
}

/// In user units; 0 for a drawing without a view box.
double ReadViewBoxWidth(const Node& svg) {
    std::string box(Attribute(svg, "viewBox").value_or(""));
    // The four numbers may be separated by commas or spaces: "0,0,210,297" and "0 0 210 297" both
    // give 210. A missing attribute leaves an empty text, whose reading fails and gives 0.
    std::ranges::replace(box, ',', ' ');
    std::istringstream in(box);
    // Keeps the point as decimal sign whatever the locale of the program.
    in.imbue(std::locale::classic());
    double left = 0, top = 0, width = 0;
    return in >> left >> top >> width ? width : 0;
}

/// A length such as "297mm"; nothing for one that depends on the window or the font.
std::optional<double> ToMillimetres(const std::string& length) {
    constexpr double kInch = 25.4;
    constexpr std::pair<std::string_view, double> kUnits[] = {
        {"mm", 1},         {"cm", 10},         {"in", kInch},    {"pt", kInch / 72},
        {"pc", kInch / 6}, {"px", kInch / 96}, {"", kInch / 96},
    };
    std::istringstream in(length);
    in.imbue(std::locale::classic());
    double number = 0;
    std::string name;
    if (!(in >> number)) return std::nullopt;
    in >> name;
    // A bare number leaves `name` empty and counts as pixels, 96 to the inch. "100%" finds no unit
    // and gives nothing.
    const auto* unit = std::ranges::find(kUnits, name, &std::pair<std::string_view, double>::first);
    return unit != std::end(kUnits) ? std::optional(number * unit->second) : std::nullopt;
}

}  // namespace

bool HeadbarPointsFromSVG(std::string text, TDrawingPoints& points) {
    // Owns the tree that `svg`, `dots` and `holes` point into, so it must outlive them.
    VXmlDocument document;
    if (!document.Parse(std::move(text))) {
        VANTRACE_ERROR("Fenra", "Unable to read svg file");
        return false;
    }
    const Node* svg = document.Find("svg");
    if (!svg) {
        VANTRACE_ERROR("Fenra", "svg file does not contain 'svg' tag");
        return false;
    }

    // Comes after the parse, so a text that cannot be read leaves the caller's points as they
    // were.
    points.clear();
    if (const Node* dots = FindLayer(*svg, kDotsLabel)) {
        CollectLayerPoints(*dots, points);
    } else {
        // Not the end: the holes alone can still make the result true.
        VANTRACE_ERROR("Fenra", kMissingLayerMessage, kDotsLabel);
    }
    if (const Node* holes = FindLayer(*svg, kHolesLabel)) {
        CollectLayerPoints(*holes, points);
    } else {
        VANTRACE_WARN("Fenra", kMissingLayerMessage, kHolesLabel);
    }

    if (points.empty()) {
        VANTRACE_ERROR("Fenra", "Headbar svg file does not appear to contain any points.");
    }
    return !points.empty();
}

double UserUnitsPerMillimetre(std::string text) {
    // Without a view box, the unit is the pixel of older Inkscape versions, about 1/90 inch.
    constexpr double kOlderInkscape = 3.543530764;

    VXmlDocument document;
    // A text that cannot be parsed gets the fallback without a word in the log.
    const Node* svg = document.Parse(std::move(text)) ? document.Find("svg") : nullptr;
    if (!svg) return kOlderInkscape;
    const double units = ReadViewBoxWidth(*svg);
    const auto width = ToMillimetres(std::string(Attribute(*svg, "width").value_or("")));
    // A view box 420 wide on a page of "210mm" gives 2 units a millimetre. The tests keep out zero
    // and missing sizes, so the result is always above 0 and may be divided by.
    return units > 0 && width && *width > 0 ? units / *width : kOlderInkscape;
}

bool HeadbarPointsFromSVGFile(const std::string& fileName, TDrawingPoints& points) {
    auto text = ReadResourceOrFile(fileName);
    return text && HeadbarPointsFromSVG(std::move(*text), points);
}

}  // namespace Fenra
