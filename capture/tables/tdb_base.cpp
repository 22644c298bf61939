#include "capture/tables/tdb_base.h"

#include <exception>

#include "capture/tables/tdb_table_common.h"

namespace {

/// Moves whole steps between the stacks and applies them: one, and more while `goes_on`. An
/// exception from a listener waits for the end, as half a step could be neither undone nor redone.
void replay(tdb_edit_list& from, tdb_edit_list& to, void (tdb_edit::*apply)(),
            const std::function<bool()>& goes_on) {
    std::exception_ptr first_failure;
    int depth = 0;
    while (!from.empty()) {
        const std::shared_ptr<tdb_edit> edit = from.back();
        to.push_back(edit);
        from.pop_back();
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
    replay(from, to, apply, [] { return false; });
}

}  // namespace

void tdb_base::attach_tables(const std::vector<tdb_table_common*>& tables) {
    for (tdb_table_common* table : tables) {
        table->edit_sink = [this](std::shared_ptr<tdb_edit> edit) { add_edit(std::move(edit)); };
    }
}

void tdb_base::add_edit(std::shared_ptr<tdb_edit> edit) {
    if (!edit) return;
    undo_stack_.push_back(std::move(edit));
    redo_stack_.clear();
}

void tdb_base::undo() {
    if (!newest_entry_opens_group()) replay_step(undo_stack_, redo_stack_, &tdb_edit::undo);
}

void tdb_base::undo_all() {
    lift_open_markers();
    replay(undo_stack_, redo_stack_, &tdb_edit::undo, [] { return true; });
}

void tdb_base::redo() {
    replay_step(redo_stack_, undo_stack_, &tdb_edit::redo);
}

void tdb_base::clear_history() {
    lift_open_markers();
    undo_stack_ = tdb_edit_list();
    redo_stack_ = tdb_edit_list();
}

std::size_t tdb_base::begin_compound(const std::string& name) {
    undo_stack_.push_back(std::make_shared<tdb_change_base_with_name>(TDB_COMPOUND_START, name));
    open_groups_.push_back({undo_stack_.back(), true});
    return undo_stack_.size();
}

void tdb_base::end_compound(const std::string& name) {
    if (open_groups_.empty()) return;
    const open_group group = std::move(open_groups_.back());
    open_groups_.pop_back();

    if (!group.on_stack) undo_stack_.insert(undo_stack_.begin(), group.start);
    if (undo_stack_.back() == group.start) {
        undo_stack_.pop_back();
    } else {
        undo_stack_.push_back(std::make_shared<tdb_change_base_with_name>(TDB_COMPOUND_END, name));
    }
}

void tdb_base::revert_open_compound() {
    if (open_groups_.empty() || newest_entry_opens_group()) return;
    tdb_edit_list discarded;
    replay(undo_stack_, discarded, &tdb_edit::undo, [this] { return !newest_entry_opens_group(); });
}

bool tdb_base::newest_entry_opens_group() const {
    return !undo_stack_.empty() && tdb_nesting_step(*undo_stack_.back()) > 0;
}

// For emptying the undo stack under open groups: their markers return at its bottom when they end,
// so that no marker is ever left without its partner.
void tdb_base::lift_open_markers() {
    for (open_group& group : open_groups_) {
        std::erase(undo_stack_, group.start);
        group.on_stack = false;
    }
}
