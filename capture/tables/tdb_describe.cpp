/*
 * Turns history entries into lines of text, either collected for a caller or written to standard
 * error. Both walks go from the oldest entry to the newest and keep a running nesting level, which
 * decides the indentation and, in the short form, which entries get a line.
 */
#include "capture/tables/tdb_describe.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>

#include "capture/tables/tdb_table_common.h"

namespace {

struct wording {
    tdb_event_type type;
    const char* description;
    const char* outline;
};

constexpr wording row_wordings[] = {
    {TDB_ADD_EVENT, "table : add to ", "add "},
    {TDB_EDIT_EVENT, "table : edit on ", "edit "},
    {TDB_REMOVE_EVENT, "table : remove from ", "remove "},
};

/// The text of a row record; empty for any other entry.
std::string row_text(const tdb_edit& edit, const char* wording::*form) {
    const auto* change = dynamic_cast<const tdb_change_base*>(&edit);
    if (!change || !change->table) return {};
    for (const wording& candidate : row_wordings) {
        if (candidate.type == change->type) return candidate.*form + change->table->name;
    }
    return {};
}

std::string description(const tdb_edit& edit) {
    std::string name = edit.name();
    return name.empty() ? row_text(edit, &wording::description) : name;
}

std::string outline(const tdb_edit& edit) {
    const int step = tdb_nesting_step(edit);
    if (step == 0) return row_text(edit, &wording::outline);
    return (step > 0 ? "start [" : "end [") + edit.name() + "]";
}

}  // namespace

void describe_changes(const tdb_edit_list& list, std::vector<std::string>& out, bool expand) {
    // A redo stack holds its groups end marker first, so there the level is negative.
    int level = 0;
    list.for_each([&](const tdb_edit& edit) {
        const int next_level = level + tdb_nesting_step(edit);
        if (expand) {
            // The smaller level puts both markers of a group at the depth of what surrounds it:
            // start goes 0 to 1 and gets 0, a row inside gets 1, end goes 1 to 0 and gets 0.
            const int depth = std::min(std::abs(level), std::abs(next_level));
            out.push_back(std::string(4 * depth, ' ') + description(edit));
        } else if (level == 0) {
            // Only the first entry of a group is met at level 0: the start marker in an undo
            // stack, the end marker in a redo stack.
            out.push_back(description(edit));
        }
        level = next_level;
    });
}

void dump_changes(const tdb_edit_list& list) {
    std::cerr << "changes " << std::to_string(list.size()) << std::endl;
    int level = 0;
    list.for_each([&](const tdb_edit& edit) {
        const int next_level = level + tdb_nesting_step(edit);
        // In a redo stack the levels are negative, so its groups are printed without indentation;
        // a negative count must not reach the string constructor.
        const int depth = std::max(0, std::min(level, next_level));
        std::cerr << std::string(depth, ' ') + outline(edit) << std::endl;
        level = next_level;
    });
}
