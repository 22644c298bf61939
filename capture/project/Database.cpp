/*
 * Ties a set of tables, two values beside them and the undo history to one change notifier.
 * SetImpl installs the tables, and their hooks then report each change through OnTableChanged. The
 * two values change through edits that swap old and new, so they share the tables' history. Undo
 * and redo go through Replay, which notifies whatever the outcome. The constructor calls SetImpl,
 * so the other methods can rely on a non-null m_Impl.
 */
#include "capture/project/Database.h"

#include "capture/project/DatabaseImpl.h"
#include "capture/tables/tdb_describe.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

/// The step by which a value beside the tables takes another's place.
template <class T>
class VExchange : public tdb_edit {
public:
    VExchange(std::string name, T& place, T value)
        : m_Name(std::move(name)), m_Place(place), m_Other(std::move(value)) {
        // Constructing the step already makes the change. If the place holds "a" and the value is
        // "b", the place now holds "b" and m_Other "a"; since undo and redo are the same swap,
        // they must alternate.
        redo();
    }

    void undo() override { std::swap(m_Place, m_Other); }
    void redo() override { std::swap(m_Place, m_Other); }
    std::string name() const override { return m_Name; }

private:
    const std::string m_Name;
    // Refers to a member of the database, so a swap may run only while the database lives.
    T& m_Place;
    T m_Other;
};

}  // namespace

VDatabase::VDatabase() {
    SetImpl(std::make_shared<VImpl>(), true);
}

VDatabase::~VDatabase() {
    m_ChangedNotifier.CancelPostedJobs();
    DetachTables();
}

Zelm::IMultiCallbackPostal<void()>& VDatabase::GetChangedNotifier() {
    return m_ChangedNotifier;
}

void VDatabase::NotifyChanged(bool force) {
    // Inside a compound edit this stays silent, and end_compound makes up for it once the depth is
    // back at 0.
    if (force || compound_depth() == 0) m_ChangedNotifier();
}

void VDatabase::undo() {
    Replay([this] { tdb_base::undo(); });
}

void VDatabase::undo_all() {
    Replay([this] { tdb_base::undo_all(); });
}

void VDatabase::redo() {
    Replay([this] { tdb_base::redo(); });
}

void VDatabase::Replay(const std::function<void()>& steps) {
    try {
        steps();
    } catch (...) {
        NotifyChanged(true);
        throw;
    }
    NotifyChanged(true);
}

void VDatabase::clear_history() {
    ForgetHistory();
    NotifyChanged(true);
}

void VDatabase::end_compound(const std::string& name) {
    // Without this check a stray end would still notify the listeners.
    if (compound_depth() == 0) return;
    tdb_base::end_compound(name);
    NotifyChanged(false);
}

void VDatabase::GetHistory(std::vector<std::string>& undoLines, std::vector<std::string>& redoLines,
                           bool verbose) const {
    describe_changes(undo_stack(), undoLines, verbose);
    describe_changes(redo_stack(), redoLines, verbose);
}

void VDatabase::DumpHistory() const {
    dump_changes(undo_stack());
}

bool VDatabase::TryCompound(const std::string& name, const std::function<bool()>& change) {
    bool isDone = false;
    std::exception_ptr firstFailure;
    // Lets the later steps run after a failure, so that the compound is closed in any case, and
    // keeps the first exception for the caller.
    const auto attempt = [&](const auto& step) {
        try {
            step();
        } catch (...) {
            if (!firstFailure) firstFailure = std::current_exception();
        }
    };

    StartCompound(name);
    attempt([&] { isDone = change(); });
    // Has to come before EndCompound, as it works on the compound that is still open. A throwing
    // change leaves isDone false and so is reverted too.
    if (!isDone) attempt([&] { revert_open_compound(); });
    attempt([&] { EndCompound(name); });
    // This may also be a listener's exception from EndCompound, in which case the change itself
    // stands.
    if (firstFailure) std::rethrow_exception(firstFailure);
    return isDone;
}

void VDatabase::SetTimecodeData(const VTimecodeData& timecode) {
    using TRecords = std::vector<VTimecodeData>;
    // The whole list is swapped, not the record in it, so undoing the first call brings back the
    // empty list.
    add_edit(
        std::make_shared<VExchange<TRecords>>("Set timecode", m_TimecodeData, TRecords{timecode}));
}

void VDatabase::SetHeadBarSVG(const std::string& text) {
    add_edit(std::make_shared<VExchange<std::string>>("Set brim drawing", m_HeadBarSVG, text));
}

void VDatabase::Clear() {
    for (tdb_table_common* table : m_Tables) table->clear();
    // Comes after the tables are emptied, so that no step that could refill them is left.
    ForgetHistory();
    m_TimecodeData.clear();
    m_HeadBarSVG.clear();
    NotifyChanged(false);
}

void VDatabase::SetImpl(std::shared_ptr<VImpl> impl, bool keepHistory) {
    if (!impl) return;
    if (m_Impl) {
        // Must run while m_Impl and m_Tables still name the old tables, since it is these that it
        // releases.
        DetachTables();
        m_RetiredImpls.push_back(m_Impl);
    }
    m_Impl = std::move(impl);
    m_Impl->m_Owner = this;
    const std::vector<tdb_table_common*> replaced = std::exchange(m_Tables, m_Impl->ListTables());

    // A cache must not mistake the new tables for the old ones because their counts agree.
    for (std::size_t i = 0; i < replaced.size(); ++i) {
        // Both lists come from ListTables, so equal indices mean the same table. An old count of 7
        // and a new one of 0 give 8; the added 1 makes the result differ from the old count even
        // then. On the first call there is nothing to pair.
        m_Tables[i]->change_count += replaced[i]->change_count + 1;
    }
    attach_tables(m_Tables);

    if (!keepHistory) {
        ForgetHistory();
        NotifyChanged(false);
    }
}

// The tables are shared and may outlive the database, or have moved on to another.
void VDatabase::DetachTables() {
    // Going on would clear the edit_sink that the new owner relies on.
    if (m_Impl->m_Owner != this) return;
    m_Impl->m_Owner = nullptr;
    for (tdb_table_common* table : m_Tables) table->edit_sink = nullptr;
}

void VDatabase::ForgetHistory() {
    // The records go before the retired tables, because they may refer to them.
    tdb_base::clear_history();
    m_RetiredImpls.clear();
}

VScopedCompoundEdit::VScopedCompoundEdit(std::shared_ptr<VDatabase> database, std::string name)
    : m_Database(std::move(database)), m_Name(std::move(name)) {
    // The database must not be null. Sharing it keeps it alive until the compound is closed.
    m_Database->StartCompound(m_Name);
}

VScopedCompoundEdit::~VScopedCompoundEdit() {
    // Destructors are noexcept by default, so a listener's exception that escaped here would
    // terminate the program.
    try {
        m_Database->EndCompound(m_Name);
    } catch (const std::exception& error) {
        VANTRACE_ERROR("Fenra", "Notifying the end of [%s] failed: %s", m_Name, error.what());
    }
}

}  // namespace Fenra
