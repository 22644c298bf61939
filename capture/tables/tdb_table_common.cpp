#include "capture/tables/tdb_table_common.h"

#include "libs/diagnostics/Log.h"

tdb_table_common::tdb_table_common(std::string table_name) : name(std::move(table_name)) {}

tdb_table_common::~tdb_table_common() = default;

bool tdb_table_common::is_equal(const tdb_table_common& other, bool flag) const {
    return equality_override ? equality_override(*this, other, flag) : compare_default(other, flag);
}

bool tdb_table_common::compare_default(const tdb_table_common& other, bool flag) const {
    return compare(other, flag);
}

bool tdb_table_common::compare(const tdb_table_common&, bool) const {
    return false;
}

void tdb_table_common::apply_edit(const tdb_change_base*, bool) {
    ++change_count;
}

void tdb_table_common::begin_load() {
    call_pre_hooks(TDB_LOAD_EVENT);
    clear();
}

void tdb_table_common::end_load() {
    ++change_count;
    call_post_hooks(TDB_LOAD_EVENT);
}

void tdb_table_common::begin_clear() {
    call_pre_hooks(TDB_CLEAR_EVENT);
}

void tdb_table_common::end_clear() {
    ++change_count;
    call_post_hooks(TDB_CLEAR_EVENT);
}

void tdb_table_common::add_post_hook(hook post_hook) {
    post_hooks.push_back(std::move(post_hook));
}

void tdb_table_common::push_edit(std::shared_ptr<tdb_edit> edit) {
    if (edit_sink) edit_sink(std::move(edit));
}

bool tdb_table_common::refuse(refusal reason) const {
    const auto format = [reason] {
        switch (reason) {
            case refusal::add: return "failed to add to table [%s]";
            case refusal::edit_absent: return "attempt to edit non-existent key in table [%s]";
            case refusal::edit_taken: return "attempt to repeat a unique value in table [%s]";
            case refusal::remove_absent: return "attempt to remove non-existent key in table [%s]";
            case refusal::replay: return "skipped a change that no longer fits table [%s]";
            case refusal::load: return "fewer values than keys to load into table [%s]";
            case refusal::dummy_load: break;
        }
        return "Dummy load";
    };
    VANTRACE_ERROR("Internal", format(), name);
    return false;
}

void tdb_table_common::call_hooks(const std::vector<hook>& hooks, tdb_event_type event) {
    // By position and on a copy: a hook may append to the list, which moves its entries.
    for (std::size_t i = 0; i < hooks.size(); ++i) {
        const hook current = hooks[i];
        current(event, this);
    }
}
