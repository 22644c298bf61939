/*
 * Turns the text of XML elements and attributes into typed fields, and hands each child element to
 * the reader that a table lists for its name.
 */
#include "core/src/gis/maps/wms/Reading.h"

#include <algorithm>
#include <clocale>
#include <cstdlib>

namespace quarnel::gis::wms {

int toInteger(const std::string& text) {
    return static_cast<int>(std::strtol(text.c_str(), nullptr, 10));
}

double toReal(const std::string& text) {
    // Created once and kept for the life of the process. Under a locale with a decimal comma,
    // plain `strtod` would read "2.5" as 2.
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(text.c_str(), nullptr, plain);
}

void assign(std::string& field, const std::string& text) {
    field = text;
}

void assign(std::vector<std::string>& field, const std::string& text) {
    field.push_back(text);
}

void assign(double& field, const std::string& text) {
    field = toReal(text);
}

void assign(std::optional<double>& field, const std::string& text) {
    field = toReal(text);
}

void assign(bool& field, const std::string& text) {
    // "true" and "1" give true; "TRUE" has no leading number, counts as 0 and gives false.
    field = text == "true" || toInteger(text) != 0;
}

void assign(unsigned int& field, const std::string& text) {
    field = std::max(toInteger(text), 0);
}

void readChild(const Element& child, const std::vector<Child>& table, const Reader& other) {
    const auto row = std::ranges::find(table, child.getName(), &Child::name);
    // An element that is not in the table is skipped when `other` is empty.
    if (const Reader& read = row != table.end() ? row->read : other) read(child);
}

void readChildren(const Element& element, const std::vector<Child>& table, const Reader& other) {
    for (const Element& child : element.getChildren()) readChild(child, table, other);
}

Reader group(std::vector<Child> table) {
    // The closure owns the table, but the fields its rows refer to must outlive the reader.
    return [table = std::move(table)](const Element& element) { readChildren(element, table); };
}

}  // namespace quarnel::gis::wms
