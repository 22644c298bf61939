#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "capture/tables/tdb_edit_list.h"

/// The undo history of a set of tables. It holds no lock and grows without limit.
///
/// A step is one record, or one compound edit with all that is nested in it. It is always undone
/// or redone to its end: an exception from a listener reaches the caller afterwards.
class tdb_base {
public:
    tdb_base() = default;
    tdb_base(const tdb_base&) = delete;
    tdb_base& operator=(const tdb_base&) = delete;
    virtual ~tdb_base() = default;

    /// Makes this history the edit sink of the tables, which must not be changed once it is gone.
    void attach_tables(const std::vector<tdb_table_common*>& tables);

    /// Appends a record and discards all that could be redone.
    void add_edit(std::shared_ptr<tdb_edit> edit);

    /// Takes back the newest step. Inside a compound edit it goes no further than that one's start.
    virtual void undo();
    virtual void undo_all();
    virtual void redo();

    /// Empties both stacks. Open compound edits stay open, and group the changes still to come.
    virtual void clear_history();

    /// Opens a compound edit and returns the size of the undo stack with its start marker.
    virtual std::size_t begin_compound(const std::string& name);

    /// Closes the innermost compound edit, if there is one. An empty one leaves no trace.
    virtual void end_compound(const std::string& name);

    /// Takes back, for good, all that the innermost compound edit has recorded. It stays open.
    void revert_open_compound();

    std::size_t compound_depth() const { return open_groups_.size(); }

    /// In both stacks the entry that is taken next stands last.
    const tdb_edit_list& undo_stack() const { return undo_stack_; }
    const tdb_edit_list& redo_stack() const { return redo_stack_; }

private:
    bool newest_entry_opens_group() const;
    void restore_open_markers();

    tdb_edit_list undo_stack_;
    tdb_edit_list redo_stack_;
    std::vector<std::shared_ptr<tdb_edit>> open_groups_;  ///< Their start markers.
};
