#pragma once

/// Keys and rows as named plain values, for reading rather than for storing.
///
/// A type lists its columns once, in an overload of `tdb_add_columns` that is declared beside it.

#include <set>
#include <string>
#include <tuple>
#include <typeinfo>
#include <utility>
#include <variant>
#include <vector>

namespace zelm {

/// The value of a row that consists of its key alone.
struct dummy {
    auto operator<=>(const dummy&) const = default;
};

}  // namespace zelm

using tdb_variant = std::variant<int, double, std::string>;

struct tdb_columns {
    std::vector<std::string> names;
    std::vector<tdb_variant> values;

    void add(const char* name, int value);
    void add(const char* name, double value);
    void add(const char* name, const std::string& value);

    /// One column whose name and value are both the name of the type.
    void add_opaque(const std::type_info& type);
};

inline void tdb_add_columns(const zelm::dummy&, tdb_columns&) {}
void tdb_add_columns(const double& number, tdb_columns& columns);
void tdb_add_columns(const std::string& text, tdb_columns& columns);
void tdb_add_columns(const std::set<int>& numbers, tdb_columns& columns);

/// For every type without an overload of its own.
template <class T>
void tdb_add_columns(const T&, tdb_columns& columns) {
    columns.add_opaque(typeid(T));
}

template <class First, class Second>
void tdb_add_columns(const std::pair<First, Second>& pair, tdb_columns& columns) {
    tdb_add_columns(pair.first, columns);
    tdb_add_columns(pair.second, columns);
}

template <class... Parts>
void tdb_add_columns(const std::tuple<Parts...>& tuple, tdb_columns& columns) {
    std::apply([&](const Parts&... parts) { (tdb_add_columns(parts, columns), ...); }, tuple);
}

template <class T>
void tdb_append_variant(const T& value, std::vector<tdb_variant>& out) {
    tdb_columns columns;
    tdb_add_columns(value, columns);
    out.insert(out.end(), columns.values.begin(), columns.values.end());
}

template <class T>
void tdb_append_field_names(std::vector<std::string>& out) {
    tdb_columns columns;
    tdb_add_columns(T{}, columns);
    out.insert(out.end(), columns.names.begin(), columns.names.end());
}
