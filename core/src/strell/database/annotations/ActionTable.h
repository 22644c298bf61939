#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "core/src/strell/database/StoreConnection.h"

namespace quarnel::strell {

/// The statements on the table of annotation actions. Every action has an annotation.
class ActionTable {
public:
    using Actions = std::vector<AnnotationAction::Owner>;
    /// What an action without a number stands for, where no row has its event: none, or the first.
    enum class Match { SameEvent, AnyEvent };

    /// `name` is a plain identifier.
    ActionTable(DataSource& dataSource, const std::string& name)
        : _connection(dataSource, "AnnotationActionArchive"), _name(name) {}

    StoreConnection& connection() { return _connection; }

    /// For a table that was made without them.
    void addNumbers();

    std::optional<unsigned int> nextAnnotationID(const ArchiveID& archiveID);
    /// 0 for an archive without actions.
    std::optional<unsigned long long> lastOffset(const ArchiveID& archiveID);
    std::optional<bool> hasActionAt(const ArchiveID& archiveID, unsigned long long offset);
    /// In the order of offset and number, without payloads. Nothing when `isCancelled`.
    std::optional<Actions> selectAll(const ArchiveID& archiveID,
                                     const std::atomic<bool>& isCancelled);
    /// The row that `action` stands for at `offset`; null when there is none, nothing on failure.
    std::optional<AnnotationAction::Owner> find(const ArchiveID& archiveID,
                                                const AnnotationAction& action,
                                                unsigned long long offset,
                                                Match match = Match::SameEvent);

    /// Gives the action its number.
    bool insert(const ArchiveID& archiveID, AnnotationAction& action);
    bool update(const ArchiveID& archiveID, const AnnotationAction& action,
                unsigned long long previousOffset);
    bool remove(const ArchiveID& archiveID, const AnnotationAction& action);
    /// Each concerns rows that have numbers.
    bool updateAll(const ArchiveID& archiveID, const std::vector<const AnnotationAction*>& actions);
    bool removeAll(const ArchiveID& archiveID, const std::vector<unsigned int>& numbers);
    bool shift(const ArchiveID& archiveID, unsigned long long amount);

private:
    /// The column's highest value in the archive, and at least 0.
    std::optional<long long> highest(const std::string& column, const ArchiveID& archiveID);
    std::optional<unsigned int> next(const std::string& column, const ArchiveID& archiveID);
    std::optional<Actions> select(const Condition& where, const std::atomic<bool>& isCancelled);
    std::vector<std::string> columns() const;
    std::string insertStatement() const;

    StoreConnection _connection;
    std::string _name;
};

}  // namespace quarnel::strell
