#pragma once

#include <boost/python/dict.hpp>
#include <boost/python/extract.hpp>
#include <boost/python/list.hpp>
#include <boost/python/tuple.hpp>
#include <map>
#include <optional>
#include <tuple>
#include <variant>
#include <vector>

#include "python/binding/Text.h"

namespace Binding {

namespace bp = boost::python;

template <class T, template <class...> class Template>
inline constexpr bool kIsA = false;

template <template <class...> class Template, class... Arguments>
inline constexpr bool kIsA<Template<Arguments...>, Template> = true;

/// An empty optional becomes None, a vector a list, a map a dict, and an array, pair or tuple a
/// tuple. Any other type must be known to Boost.Python.
template <class T>
bp::object ToPython(const T& value) {
    if constexpr (std::is_same_v<T, std::string>) {
        return DecodeText(value);
    } else if constexpr (kIsA<T, std::optional>) {
        return value ? ToPython(*value) : bp::object();
    } else if constexpr (kIsA<T, std::variant>) {
        return std::visit([](const auto& held) { return ToPython(held); }, value);
    } else if constexpr (kIsA<T, std::vector>) {
        bp::list list;
        for (const auto& item : value) list.append(ToPython(item));
        return list;
    } else if constexpr (kIsA<T, std::map>) {
        bp::dict dict;
        for (const auto& [key, item] : value) dict[ToPython(key)] = ToPython(item);
        return dict;
    } else if constexpr (requires { std::tuple_size<T>::value; }) {
        return std::apply([](const auto&... items) { return bp::make_tuple(ToPython(items)...); },
                          value);
    } else {
        return bp::object(value);
    }
}

/// How a native parameter of type T is received: as a `TPython`, from which `Convert` makes it.
template <class T>
struct VParameter {
    using TPython = T;
    static T Convert(T value) { return value; }
};

template <>
struct VParameter<std::string> {
    using TPython = VText;
    static std::string Convert(VText text) { return std::move(text.m_Bytes); }
};

/// Nothing for an object of another type. A value that T cannot hold raises an error.
template <class T>
std::optional<T> FromPython(const bp::object& source) {
    bp::extract<typename VParameter<T>::TPython> value(source);
    if (!value.check()) return std::nullopt;
    return VParameter<T>::Convert(value());
}

/// A list, whose items of other types are passed over.
template <class T>
struct VParameter<std::vector<T>> {
    using TPython = bp::list;
    static std::vector<T> Convert(const bp::list& list) {
        std::vector<T> items;
        for (bp::ssize_t i = 0; i < bp::len(list); ++i) {
            if (auto item = FromPython<T>(list[i])) items.push_back(std::move(*item));
        }
        return items;
    }
};

}  // namespace Binding
