#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/src/gis/maps/wms/Vocabulary.h"
#include "quarnel/base/ConfigurationFileElement.h"

// Each record of the capabilities is read by a table of names and fields.
namespace quarnel::gis::wms {

using Element = ConfigurationFileElement;
using Reader = std::function<void(const Element&)>;

/// As `atoi` and `strtod` do in the "C" locale.
int toInteger(const std::string& text);
double toReal(const std::string& text);

/// The field's type says how a text is read. An unsigned one is a count, which is never negative.
void assign(std::string& field, const std::string& text);
void assign(std::vector<std::string>& field, const std::string& text);
void assign(double& field, const std::string& text);
void assign(std::optional<double>& field, const std::string& text);
void assign(bool& field, const std::string& text);
void assign(unsigned int& field, const std::string& text);

/// False, with the field unchanged, when there is no text.
template <class Field>
bool readText(const Element& element, Field& field) {
    std::string text;
    if (!element.getValue(text)) return false;
    assign(field, text);
    return true;
}

/// False, with the field unchanged, when there is no such attribute.
template <class Field>
bool readAttribute(const Element& element, std::string_view name, Field& field) {
    bool found = false;
    for (const auto& [key, value] : element.getAttributes()) {
        if (key != name) continue;
        assign(field, value);
        found = true;
    }
    return found;
}

template <class T>
concept Record = requires(T record, const Element& element) {
    record.initialize(element);
};

/// Fills a record, appends to a list of records, or takes the text.
template <class Field>
Reader into(Field& field) {
    return [&field](const Element& element) {
        if constexpr (Record<Field>) {
            field.initialize(element);
        } else if constexpr (requires { requires Record<typename Field::value_type>; }) {
            field.emplace_back().initialize(element);
        } else {
            readText(element, field);
        }
    };
}

struct Child {
    std::string_view name;
    Reader read;
};

/// Hands an element to the row of its name, or else to `other`.
void readChild(const Element& child, const std::vector<Child>& table, const Reader& other = {});
/// The same for each child, in document order.
void readChildren(const Element& element, const std::vector<Child>& table,
                  const Reader& other = {});

/// For an element that only groups its children.
Reader group(std::vector<Child> table);

inline Child keywordList(std::vector<std::string>& keywords) {
    return {KEYWORD_LIST_ELEMENT, group({{KEYWORD_ELEMENT, into(keywords)}})};
}

}  // namespace quarnel::gis::wms
