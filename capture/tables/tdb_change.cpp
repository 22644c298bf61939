/*
 * Links history entries to their tables: undo and redo both pass the record to the table's
 * `apply_edit`, with a flag for the direction, and the event type tells markers from row records.
 */
#include "capture/tables/tdb_change.h"

#include <ostream>

#include "capture/tables/tdb_table_common.h"

std::ostream& operator<<(std::ostream& out, tdb_event_type event) {
    switch (event) {
        case TDB_ADD_EVENT: return out << "TDB_ADD_EVENT";
        case TDB_EDIT_EVENT: return out << "TDB_EDIT_EVENT";
        case TDB_REMOVE_EVENT: return out << "TDB_REMOVE_EVENT";
        case TDB_LOAD_EVENT: return out << "TDB_LOAD_EVENT";
        case TDB_COMPOUND_START: return out << "TDB_COMPOUND_START";
        case TDB_COMPOUND_END: return out << "TDB_COMPOUND_END";
        default: return out;
    }
}

void tdb_change_base::undo() {
    if (table) table->apply_edit(this, true);
}

void tdb_change_base::redo() {
    if (table) table->apply_edit(this, false);
}

int tdb_nesting_step(const tdb_edit& edit) {
    // An entry of a class outside this hierarchy counts as 0, so outside a compound edit it is a
    // step of its own.
    const auto* change = dynamic_cast<const tdb_change_base*>(&edit);
    if (!change) return 0;
    if (change->type == TDB_COMPOUND_START) return 1;
    return change->type == TDB_COMPOUND_END ? -1 : 0;
}
