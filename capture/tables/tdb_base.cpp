/*
 * Moves history entries between an undo and a redo stack, one whole step at a time. Records come
 * in through the sink set on the tables and land on the undo stack. Undo, redo and revert share
 * one loop that pops an entry, hands it on and applies it, while nesting markers tell where a step
 * ends. The start markers of open compound edits are also held in a list of their own, so that
 * they can return after the undo stack has run empty.
 */
#include "capture/tables/tdb_base.h"

#include <algorithm>
#include <exception>

#include "capture/tables/tdb_table_common.h"

namespace {

using entry = std::shared_ptr<tdb_edit>;

/// Takes whole steps from a stack, applies them and hands them on: one, and more while `goes_on`.
/// An exception from a listener waits for the end, as half a step could be neither undone nor
/// redone.
void replay(tdb_edit_list& from, void (tdb_edit::*apply)(),
            const std::function<void(entry)>& hand_on, const std::function<bool()>& goes_on) {
    std::exception_ptr first_failure;
    int depth = 0;
    while (!from.empty()) {
        const entry edit = from.back();
        from.pop_back();
        hand_on(edit);
        // Undoing start, row, end meets the end first, so the depth runs -1, -1, 0; redoing them
        // runs 1, 1, 0. Either way the step is complete at 0.
        depth += tdb_nesting_step(*edit);
        try {
            ((*edit).*apply)();
        } catch (...) {
            if (!first_failure) first_failure = std::current_exception();
        }
        if (depth == 0 && !goes_on()) break;
    }
    if (first_failure) std::rethrow_exception(first_failure);
}

void replay_step(tdb_edit_list& from, tdb_edit_list& to, void (tdb_edit::*apply)()) {
    replay(
        from, apply, [&](entry edit) { to.push_back(std::move(edit)); }, [] { return false; });
}

}  // namespace

void tdb_base::attach_tables(const std::vector<tdb_table_common*>& tables) {
    for (tdb_table_common* table : tables) {
        table->edit_sink = [this](std::shared_ptr<tdb_edit> edit) { add_edit(std::move(edit)); };
    }
}

void tdb_base::add_edit(std::shared_ptr<tdb_edit> edit) {
    if (!edit) return;
    restore_open_markers();
    undo_stack_.push_back(std::move(edit));
    redo_stack_.clear();
}

void tdb_base::undo() {
    // A start marker on top has to stay: popping it would set the depth to 1 and carry the loop on
    // into older steps.
    if (!newest_entry_opens_group()) replay_step(undo_stack_, redo_stack_, &tdb_edit::undo);
}

void tdb_base::undo_all() {
    const auto keep = [this](entry edit) {
        if (std::ranges::count(open_groups_, edit) == 0) redo_stack_.push_back(std::move(edit));
    };
    replay(undo_stack_, &tdb_edit::undo, keep, [] { return true; });
}

void tdb_base::redo() {
    if (redo_stack_.empty()) return;
    restore_open_markers();
    replay_step(redo_stack_, undo_stack_, &tdb_edit::redo);
}

void tdb_base::clear_history() {
    undo_stack_.clear();
    redo_stack_.clear();
}

std::size_t tdb_base::begin_compound(const std::string& name) {
    restore_open_markers();
    open_groups_.push_back(std::make_shared<tdb_change_base_with_name>(TDB_COMPOUND_START, name));
    undo_stack_.push_back(open_groups_.back());
    return undo_stack_.size();
}

void tdb_base::end_compound(const std::string& name) {
    if (open_groups_.empty()) return;
    const entry start = std::move(open_groups_.back());
    open_groups_.pop_back();
    if (undo_stack_.empty()) return;

    // Compared by pointer, as a nested edit may bear the same name. The marker on top means that
    // nothing was recorded, or that all of it was taken back.
    if (undo_stack_.back() == start) {
        undo_stack_.pop_back();
    } else {
        undo_stack_.push_back(std::make_shared<tdb_change_base_with_name>(TDB_COMPOUND_END, name));
    }
}

void tdb_base::revert_open_compound() {
    if (open_groups_.empty() || newest_entry_opens_group()) return;
    // The loop asks for a start marker only at depth 0, so the one of a closed nested edit does
    // not end it early.
    replay(
        undo_stack_, &tdb_edit::undo, [](const entry&) {},
        [this] { return !newest_entry_opens_group(); });
}

bool tdb_base::newest_entry_opens_group() const {
    return !undo_stack_.empty() && tdb_nesting_step(*undo_stack_.back()) > 0;
}

// Whatever empties the undo stack takes these markers with it. They return with the next entry, so
// that no marker is ever left without its partner.
void tdb_base::restore_open_markers() {
    if (!undo_stack_.empty()) return;
    for (const entry& start : open_groups_) undo_stack_.push_back(start);
}
