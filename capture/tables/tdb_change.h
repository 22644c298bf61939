#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>
#include <utility>

#include "capture/tables/tdb_record_form.h"

enum tdb_event_type : std::int32_t {
    TDB_ADD_EVENT,
    TDB_EDIT_EVENT,
    TDB_REMOVE_EVENT,
    TDB_LOAD_EVENT,      ///< seen by hooks only
    TDB_CLEAR_EVENT,     ///< seen by hooks only
    TDB_COMPOUND_START,  ///< a marker in the history
    TDB_COMPOUND_END,    ///< a marker in the history
};

/// Writes the enumerator's name; nothing for `TDB_CLEAR_EVENT` and for unknown values.
std::ostream& operator<<(std::ostream& out, tdb_event_type event);

/// An entry of the edit history.
class tdb_edit {
public:
    virtual ~tdb_edit() = default;

    virtual void undo() = 0;
    virtual void redo() = 0;
    virtual std::string name() const = 0;

    /// How a history packs the entry; null when it has to keep the object.
    virtual const tdb_record_form* form() const { return nullptr; }
};

/// A change of one table, which must outlive every call of `undo` and `redo`.
class tdb_change_base : public tdb_edit {
public:
    tdb_change_base(tdb_event_type event, tdb_table_common* owner) : table(owner), type(event) {}

    void undo() override;
    void redo() override;
    std::string name() const override { return {}; }

    tdb_table_common* table;  ///< null in markers
    tdb_event_type type;
};

/// The marker at either end of a compound edit. Undoing or redoing it does nothing.
class tdb_change_base_with_name : public tdb_change_base {
public:
    tdb_change_base_with_name(tdb_event_type event, std::string name)
        : tdb_change_base(event, nullptr), name_(std::move(name)) {}

    std::string name() const override { return name_; }

private:
    std::string name_;
};

/// +1 for the start marker of a compound edit, -1 for its end marker, otherwise 0.
int tdb_nesting_step(const tdb_edit& edit);

template <class K>
class tdb_change_with_key : public tdb_change_base {
public:
    using tdb_change_base::tdb_change_base;

    K key{};
};

template <class K, class V>
class tdb_change_add : public tdb_change_with_key<K> {
public:
    explicit tdb_change_add(tdb_table_common* owner)
        : tdb_change_with_key<K>(TDB_ADD_EVENT, owner) {}

    static auto fields(auto& record) { return std::tie(record.key, record.value); }
    const tdb_record_form* form() const override { return tdb_form_of<tdb_change_add, K, V>(); }

    V value{};
};

template <class K, class V>
class tdb_change_edit : public tdb_change_with_key<K> {
public:
    explicit tdb_change_edit(tdb_table_common* owner)
        : tdb_change_with_key<K>(TDB_EDIT_EVENT, owner) {}

    static auto fields(auto& record) {
        return std::tie(record.key, record.old_value, record.new_value);
    }
    const tdb_record_form* form() const override { return tdb_form_of<tdb_change_edit, K, V>(); }

    V old_value{};
    V new_value{};
};

template <class K, class V>
class tdb_change_remove : public tdb_change_with_key<K> {
public:
    explicit tdb_change_remove(tdb_table_common* owner)
        : tdb_change_with_key<K>(TDB_REMOVE_EVENT, owner) {}

    static auto fields(auto& record) { return std::tie(record.key, record.value); }
    const tdb_record_form* form() const override { return tdb_form_of<tdb_change_remove, K, V>(); }

    V value{};
};
