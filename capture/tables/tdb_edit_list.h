#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "capture/tables/tdb_change.h"

/// A stack of history entries, none of them null.
///
/// Tracking a long take makes tens of millions of records, of which only the newest are likely to
/// be asked for. So all others are packed in blocks, at about a tenth of their size, and made again
/// on their way back. An entry that somebody else still holds is kept as it is.
class tdb_edit_list {
public:
    using value_type = std::shared_ptr<tdb_edit>;

    tdb_edit_list();
    ~tdb_edit_list();

    std::size_t size() const { return packed_count_ + recent_.size(); }
    bool empty() const { return recent_.empty(); }

    /// The newest entry.
    const value_type& back() const { return recent_.back(); }

    void push_back(value_type entry);
    void pop_back();
    void clear();

    /// Visits the entries from the oldest to the newest.
    void for_each(const std::function<void(const tdb_edit&)>& visit) const;

private:
    struct kind {
        const tdb_record_form* form;
        tdb_table_common* table;

        bool operator==(const kind&) const = default;
    };
    struct block {
        std::size_t count = 0;
        std::vector<std::uint8_t> bytes;
        std::vector<kind> kinds;
        std::vector<std::string> names;  ///< Of the markers.
        std::vector<value_type> kept;
    };
    class block_writer;

    void pack_oldest();
    static std::deque<value_type> unpack(const block& packed);

    std::vector<block> packed_;
    std::size_t packed_count_ = 0;
    std::unique_ptr<block_writer> writer_;  ///< Of the last block, until that is full.
    std::deque<value_type> recent_;         ///< Never empty while a block is left.
};
