#pragma once

#include <string>
#include <vector>

#include "capture/tables/tdb_edit_list.h"

/// Appends a line for each step of an undo or a redo stack; with `expand`, a line for each entry,
/// indented by four spaces for each compound edit around it.
void describe_changes(const tdb_edit_list& list, std::vector<std::string>& out, bool expand);

/// Writes an outline of the list to the standard error stream.
void dump_changes(const tdb_edit_list& list);
