#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "quarnel/Export.h"

namespace quarnel::nitf {

struct Field;
struct FieldRow;
class FieldReader;
class FieldWriter;

/// The texts of one table of fixed-width fields: the engine inside every header and extension.
/// Applications use those classes, not this one.
class QUARNEL_API FieldSet {
public:
    /// Row i of `table`, which is borrowed, describes the field with the id i.
    template <std::size_t Count>
    explicit FieldSet(const FieldRow (&table)[Count]) : FieldSet(table, Count) {}

    /// All that the field holds.
    const std::string& getBytes(unsigned int id) const { return _texts[id]; }
    /// The same up to the first zero byte.
    std::string getText(unsigned int id) const { return _texts[id].c_str(); }
    /// The number with which the field begins, or 0.
    int getNumber(unsigned int id) const;

    /// Each applies the field's rule.
    bool set(unsigned int id, const std::string& text);
    bool set(unsigned int id, long long number);
    /// Whether `set` would be true.
    bool accepts(unsigned int id, const std::string& text) const;
    /// Each bypasses the rule.
    void store(unsigned int id, const std::string& text) { _texts[id] = text; }
    void store(unsigned int id, long long number);

    /// A row and, in the field after it, a column. Both are set or neither.
    bool setLocation(unsigned int rowId, int row, int column);
    void getLocation(unsigned int rowId, int& row, int& column) const;
    std::string getLocation(unsigned int rowId) const;

    /// Pads the texts of the fields that are present.
    void resize();
    /// Reads the fields from `first` to `last` that are present. What makes the rest unreadable
    /// fails `in`; a validator's refusal is only reported.
    bool read(FieldReader& in, unsigned int first, unsigned int last);
    bool read(FieldReader& in) { return read(in, 0, lastId()); }
    /// A field that does not have its width fails `out`.
    void write(FieldWriter& out, unsigned int first, unsigned int last) const;
    void write(FieldWriter& out) const { write(out, 0, lastId()); }

private:
    FieldSet(const FieldRow* table, std::size_t count);

    const Field& field(unsigned int id) const;
    unsigned int lastId() const { return static_cast<unsigned int>(_texts.size() - 1); }
    bool isPresent(unsigned int id) const;

    const FieldRow* _table;
    std::vector<std::string> _texts;
};

}  // namespace quarnel::nitf
