#pragma once

#include <algorithm>
#include <charconv>
#include <string_view>

#include "quarnel/base/StringUtilities.h"

namespace quarnel {

/// Takes a text apart from left to right, without the locale. Once a step has failed, all later
/// ones do. The text is borrowed.
class TextScanner {
public:
    explicit TextScanner(std::string_view text) : _rest(text) {}

    bool ok() const { return _ok; }
    /// Whether no step has failed and only white space is left.
    bool isComplete() { return peek() == '\0' && _rest.empty() && _ok; }

    /// Skips white space, and gives the next character, or 0 at the end.
    char peek() {
        skip(_rest.find_first_not_of(StringUtilities::WHITE_SPACE));
        return _rest.empty() ? '\0' : _rest.front();
    }

    /// Decimal numbers, each after any white space and with an optional sign.
    template <class... Numbers>
    bool read(Numbers&... values) {
        return (readNumber(values) && ...);
    }

    /// Skips white space and then `literal`.
    bool expect(std::string_view literal) {
        peek();
        _ok = _ok && _rest.starts_with(literal);
        skip(literal.size());
        return _ok;
    }

    /// Skips white space and then a run of anything else.
    bool skipWord() {
        _ok = _ok && peek() != '\0';
        skip(_rest.find_first_of(StringUtilities::WHITE_SPACE));
        return _ok;
    }

private:
    void skip(std::size_t count) { _rest.remove_prefix(std::min(count, _rest.size())); }

    template <class Number>
    bool readNumber(Number& value) {
        if (!_ok) return false;
        if (peek() == '+' && !_rest.starts_with("+-")) skip(1);
        const auto [end, error] = std::from_chars(_rest.data(), _rest.data() + _rest.size(), value);
        skip(end - _rest.data());
        return _ok = error == std::errc();
    }

    std::string_view _rest;
    bool _ok = true;
};

}  // namespace quarnel
