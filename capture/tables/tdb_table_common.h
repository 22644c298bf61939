#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "capture/tables/tdb_change.h"
#include "capture/tables/tdb_columns.h"

/// What all tables share, whatever their key and row types.
///
/// A table holds no lock: its owner serialises all calls, and hooks run on the calling thread. A
/// refused change is logged as an error in the category "Internal" and leaves the table as it was.
class tdb_table_common {
public:
    using hook = std::function<void(tdb_event_type, tdb_table_common*)>;

    explicit tdb_table_common(std::string table_name);
    tdb_table_common(const tdb_table_common&) = delete;
    tdb_table_common& operator=(const tdb_table_common&) = delete;
    virtual ~tdb_table_common();

    /// The answer of `equality_override` where that is set, otherwise of `compare_default`.
    virtual bool is_equal(const tdb_table_common& other, bool flag = false) const;
    virtual bool compare_default(const tdb_table_common& other, bool flag = false) const;

    /// True when `other` has the same storage and exactly the same rows.
    virtual bool compare(const tdb_table_common& other, bool flag = false) const;

    virtual std::size_t size() const = 0;
    virtual bool empty() const = 0;
    std::size_t num_rows() const { return size(); }

    /// The columns of the key, then those of the value.
    virtual std::vector<std::string> field_names() const = 0;
    std::size_t num_fields() const { return field_names().size(); }

    /// All keys in ascending order, each held as the table's key type.
    virtual std::vector<std::any> keys_as_any() const = 0;

    /// One value for each of `field_names`; none when the key is absent or of another type.
    virtual std::vector<tdb_variant> row_values(const std::any& key) const = 0;

    /// Drops every row. Only the hooks hear of it: nothing is recorded and no signal fires.
    virtual void clear() = 0;

    /// Undoes or redoes a record that this table made.
    virtual void apply_edit(const tdb_change_base* change, bool undo);

    /// The brackets around refilling the table; `begin_load` clears it.
    virtual void begin_load();
    virtual void end_load();
    virtual void begin_clear();
    virtual void end_clear();

    /// Ends postal delivery of the table's signals for good, and waits for running callbacks. The
    /// owner of several tables calls it on all of them before it destroys the first.
    virtual void cancel_posted_jobs() = 0;

    void add_post_hook(hook post_hook);
    void call_pre_hooks(tdb_event_type event) { call_hooks(pre_hooks, event); }
    void call_post_hooks(tdb_event_type event) { call_hooks(post_hooks, event); }
    void call_undo_hooks(tdb_event_type event) { call_hooks(undo_hooks, event); }

    /// Hands a record to `edit_sink`, or drops it when there is none.
    void push_edit(std::shared_ptr<tdb_edit> edit);

    std::function<bool(const tdb_table_common& self, const tdb_table_common& other, bool flag)>
        equality_override;
    std::function<void(std::shared_ptr<tdb_edit>)> edit_sink;
    std::vector<hook> pre_hooks;   ///< before each change, load and clear
    std::vector<hook> post_hooks;  ///< after each change, load and clear
    std::vector<hook> undo_hooks;  ///< after each record that is undone or redone
    const std::string name;

    /// While false, changes are made and announced as usual but leave no record.
    bool recording = true;

    /// Rises with every change; compare two readings to learn whether the table has changed.
    std::uint32_t change_count = 0;

protected:
    enum class refusal { add, edit_absent, edit_taken, remove_absent, replay, load, dummy_load };

    /// Logs why an operation did nothing, and returns false for it to pass on.
    bool refuse(refusal reason) const;

    bool wants_records() const { return recording && edit_sink; }

private:
    void call_hooks(const std::vector<hook>& hooks, tdb_event_type event);
};
