/*
 * Keeps the texts of a record's fields and applies the rules of a table to them. An id is the
 * index both into the table and into the texts. A field's presence can depend on the text of an
 * earlier one, so reading, padding and writing go through the ids in ascending order. Setting and
 * reading have separate rules: a file may hold text that a setter would refuse.
 */
#include "quarnel/nitf/FieldSet.h"

#include <cassert>
#include <cstdlib>

#include "core/src/nitf/fields/Field.h"
#include "core/src/nitf/fields/FieldStreams.h"

namespace quarnel::nitf {
namespace {

using Kind = Field::Kind;

// Compares whole entries: in "A|B|CD" the text "CD" is found and "C" is not. An empty list has one
// entry, the empty text.
bool isListed(std::string_view text, std::string_view list) {
    for (;;) {
        const std::size_t bar = list.find('|');
        if (list.substr(0, bar) == text) return true;
        if (bar == list.npos) return false;
        list.remove_prefix(bar + 1);
    }
}

bool isInRange(const Field& field, long long value) {
    return value >= field.minimum && value <= field.maximum;
}

bool isReadable(const Field& field, std::string_view text) {
    const bool isBlank = text.find_first_not_of(' ') == text.npos;
    // Some writers leave a count of 0 blank, and a choice that they have no use for.
    if (field.kind == Kind::Count) {
        // A blank count passes only where 0 is in range, and `getNumber` then gives 0 for it.
        return (isBlank && field.minimum == 0) ||
               validate(std::string(text), Parser::isBCS_N_POS_INT);
    }
    return (isBlank && field.kind == Kind::Choice) || field.readable.empty() ||
           isListed(text, field.readable);
}

}  // namespace

// The table is kept by pointer, so it must outlive the set. A number without an initial text
// becomes all zeros, such as "00000" for width 5; other texts may stay short until `resize`.
FieldSet::FieldSet(const FieldRow* table, std::size_t count) : _table(table), _texts(count) {
    for (unsigned int id = 0; id < count; ++id) {
        assert(table[id].id == id);
        _texts[id] = field(id).initial;
        if (field(id).kind == Kind::Number || field(id).kind == Kind::Count) {
            Parser::prependZerosSign(_texts[id], field(id).width);
        }
    }
}

const Field& FieldSet::field(unsigned int id) const {
    return _table[id].field;
}

int FieldSet::getNumber(unsigned int id) const {
    return std::atoi(_texts[id].c_str());
}

bool FieldSet::accepts(unsigned int id, const std::string& text) const {
    const Field& rule = field(id);
    switch (rule.kind) {
        case Kind::Text: return isInRange(rule, std::ssize(text));
        case Kind::TextOrEmpty: return text.empty() || text.size() == rule.width;
        case Kind::Choice: return isListed(text, rule.choices);
        case Kind::Checked:
            // Only the first `width` characters are judged, as `set` stores no more than these.
            return text.size() >= rule.width &&
                   validate(text.substr(0, rule.width), rule.validator);
        case Kind::Fixed: return text.starts_with(rule.readable);
        // Numbers are refused as text; they are set through the overload that checks their range.
        case Kind::Number:
        case Kind::Count: break;
    }
    return false;
}

bool FieldSet::set(unsigned int id, const std::string& text) {
    const Field& rule = field(id);
    const bool accepted = accepts(id, text);
    // The verdict and the storing are separate here. A fixed field of "ABC" given "XYZ1" stores
    // "ABC" and returns false, and a checked field stores its first `width` characters even if the
    // validator refuses them.
    if (rule.kind == Kind::Fixed) {
        if (text.size() >= rule.width) _texts[id] = rule.readable;
    } else if (accepted || (rule.kind == Kind::Checked && text.size() >= rule.width)) {
        _texts[id] = text.substr(0, rule.width);
    }
    return accepted;
}

bool FieldSet::set(unsigned int id, long long number) {
    if (!isInRange(field(id), number)) return false;
    store(id, number);
    return true;
}

void FieldSet::store(unsigned int id, long long number) {
    _texts[id] = formatInteger(number, field(id).width);
}

bool FieldSet::setLocation(unsigned int rowId, int row, int column) {
    // The column is checked before the row is stored, so a bad column leaves both as they were.
    // The column's id must follow the row's.
    return isInRange(field(rowId + 1), column) && set(rowId, row) && set(rowId + 1, column);
}

void FieldSet::getLocation(unsigned int rowId, int& row, int& column) const {
    row = getNumber(rowId);
    column = getNumber(rowId + 1);
}

std::string FieldSet::getLocation(unsigned int rowId) const {
    return _texts[rowId] + _texts[rowId + 1];
}

bool FieldSet::isPresent(unsigned int id) const {
    using Test = Field::Condition::Test;
    const Field::Condition& condition = field(id).condition;
    switch (condition.test) {
        case Test::Equal: return _texts[condition.id] == condition.text;
        case Test::Different: return _texts[condition.id] != condition.text;
        // Compares texts, not numbers, so both sides need the same number of digits: "3" is at
        // least "2", but "10" is not.
        case Test::AtLeast: return _texts[condition.id] >= condition.text;
        case Test::Always: break;
    }
    return true;
}

void FieldSet::resize() {
    for (unsigned int id = 0; id <= lastId(); ++id) {
        // Fields without padding keep their length, and `write` fails on them if it is wrong.
        // Earlier fields are padded first, so conditions see their final text.
        if (field(id).padding && isPresent(id)) {
            _texts[id].resize(field(id).width, *field(id).padding);
        }
    }
}

bool FieldSet::read(FieldReader& in, unsigned int first, unsigned int last) {
    bool allValid = true;
    for (unsigned int id = first; id <= last; ++id) {
        if (!isPresent(id)) continue;
        const std::string_view text = in.text(field(id).width);
        // Unreadable text stops the reading, while fields already taken keep their new texts. A
        // checked field that its validator refuses is stored all the same and only makes the
        // result false.
        if (!in.ok() || !isReadable(field(id), text)) return in.fail();
        _texts[id] = text;
        if (field(id).kind == Kind::Checked) allValid &= accepts(id, _texts[id]);
    }
    return allValid;
}

void FieldSet::write(FieldWriter& out, unsigned int first, unsigned int last) const {
    for (unsigned int id = first; id <= last; ++id) {
        // Skips the same absent fields as `read`, which keeps the two layouts equal. A text of the
        // wrong width fails the writer.
        if (isPresent(id)) out.text(_texts[id], field(id).width);
    }
}

}  // namespace quarnel::nitf
