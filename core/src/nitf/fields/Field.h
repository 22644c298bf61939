#pragma once

#include <optional>
#include <string_view>

#include "quarnel/nitf/Parser.h"

namespace quarnel::nitf {

/// The description of a fixed-width field, made by one of the functions below and refined by its
/// members. Lists of texts are separated by '|'.
struct Field {
    enum class Kind { Text, TextOrEmpty, Choice, Number, Count, Checked, Fixed };

    /// Ties a field's presence in the record to the text of an earlier field.
    struct Condition {
        enum class Test { Always, Equal, Different, AtLeast };

        Test test = Test::Always;
        unsigned int id = 0;
        std::string_view text;
    };

    Kind kind;
    unsigned int width;
    /// The range of a number, or of a text's length.
    long long minimum = 0;
    long long maximum = 0;
    std::string_view choices;
    Parser::Validator validator = nullptr;
    /// What a file may hold; anything when empty. A choice may be blank in any case.
    std::string_view readable;
    std::string_view initial;
    /// Without it, a short text cannot be written.
    std::optional<char> padding;
    Condition condition;

private:
    // Ahead of its callers, or clang would not have it for constants.
    template <class Member, class Value>
    constexpr Field with(Member Field::*member, Value value) const {
        Field changed = *this;
        changed.*member = Member(value);
        return changed;
    }

public:
    constexpr Field initially(std::string_view text) const { return with(&Field::initial, text); }
    constexpr Field reads(std::string_view list) const { return with(&Field::readable, list); }
    constexpr Field paddedWith(char fill) const { return with(&Field::padding, fill); }
    constexpr Field when(unsigned int id, std::string_view text) const {
        return with(&Field::condition, Condition{Condition::Test::Equal, id, text});
    }
    constexpr Field unless(unsigned int id, std::string_view text) const {
        return with(&Field::condition, Condition{Condition::Test::Different, id, text});
    }
    constexpr Field whenAtLeast(unsigned int id, std::string_view digit) const {
        return with(&Field::condition, Condition{Condition::Test::AtLeast, id, digit});
    }
};

struct FieldRow {
    unsigned int id;
    Field field;
};

constexpr Field between(unsigned int shortest, unsigned int width) {
    return Field{Field::Kind::Text, width, shortest, width}.paddedWith(' ');
}

constexpr Field upTo(unsigned int width) {
    return between(0, width);
}

constexpr Field exactly(unsigned int width) {
    return {Field::Kind::Text, width, width, width};
}

constexpr Field emptyOr(unsigned int width) {
    return Field{Field::Kind::TextOrEmpty, width}.paddedWith(' ');
}

constexpr Field oneOf(unsigned int width, std::string_view choices) {
    return Field{.kind = Field::Kind::Choice, .width = width, .choices = choices}.paddedWith(' ');
}

/// The letters with which a subheader must begin.
constexpr Field marker(std::string_view text) {
    return exactly(static_cast<unsigned int>(text.size())).initially(text).reads(text);
}

/// Filled with zeros after its sign; 0 at first.
constexpr Field number(unsigned int width, long long minimum, long long maximum) {
    return {Field::Kind::Number, width, minimum, maximum};
}

/// A number on which the layout of the rest depends, so that a file must hold digits there,
/// or blanks for 0 where the range begins there.
constexpr Field count(unsigned int width, long long minimum, long long maximum) {
    return {Field::Kind::Count, width, minimum, maximum};
}

/// A row or column of the common coordinate system.
constexpr Field coordinate() {
    return number(5, -9999, 99999);
}

/// A field of an extension: it takes the first `width` characters that it is given, whatever the
/// validator says of them.
constexpr Field checked(unsigned int width, Parser::Validator validator) {
    return {.kind = Field::Kind::Checked, .width = width, .validator = validator};
}

/// A field of an extension for which only one text is supported, and which any setting gives it.
constexpr Field fixed(std::string_view text) {
    return Field{Field::Kind::Fixed, static_cast<unsigned int>(text.size())}.reads(text);
}

}  // namespace quarnel::nitf
