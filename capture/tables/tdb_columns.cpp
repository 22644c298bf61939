/*
 * Turns keys and values into named columns, held as two parallel vectors: each `add` appends one
 * name and one value, so equal positions belong together.
 */
#include "capture/tables/tdb_columns.h"

#include <boost/core/demangle.hpp>

void tdb_columns::add(const char* name, int value) {
    names.emplace_back(name);
    values.emplace_back(value);
}

void tdb_columns::add(const char* name, double value) {
    names.emplace_back(name);
    values.emplace_back(value);
}

void tdb_columns::add(const char* name, const std::string& value) {
    names.emplace_back(name);
    values.emplace_back(value);
}

void tdb_columns::add_opaque(const std::type_info& type) {
    const std::string name = boost::core::demangle(type.name());
    add(name.c_str(), name);
}

void tdb_add_columns(const double& number, tdb_columns& columns) {
    columns.add("double", number);
}

void tdb_add_columns(const std::string& text, tdb_columns& columns) {
    columns.add("string", text);
}

void tdb_add_columns(const std::set<int>& numbers, tdb_columns& columns) {
    std::string text;
    // A space follows each number, the last one too: {3, 7} gives "3 7 ", and an empty set gives
    // an empty string.
    for (const int number : numbers) text += std::to_string(number) + ' ';
    columns.add("set<int>", text);
}
