/*
 * Stores a long stack of history entries in little memory. New entries join a queue of live
 * objects; when that grows too long, its oldest entry is coded into the last block of bytes, and
 * when it runs empty, the last block is turned back into objects as a whole. Writing and reading
 * run the same coder, whose memory of earlier keys and rows builds up entry by entry, so a block
 * can only be read from its start and in order.
 */
#include "capture/tables/tdb_edit_list.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::size_t recent_size = 256;
constexpr std::size_t block_size = 1 << 14;

/// What each entry of a block begins with. Higher codes are those of the block's record kinds.
enum entry_code : std::uint64_t { kept_entry, start_marker, end_marker, first_kind };

using words = std::array<std::uint64_t, tdb_record_form::max_words>;

/// Writes each number, in as many bytes as it needs.
class packer {
public:
    explicit packer(std::vector<std::uint8_t>& bytes) : bytes_(bytes) {}

    void code(const std::uint64_t& number) {
        std::uint64_t rest = number;
        // Seven bits go into each byte, lowest first, and the top bit says that more follow: 300
        // becomes 0xAC 0x02. Small numbers therefore take a single byte.
        for (; rest >= 0x80; rest >>= 7) bytes_.push_back(static_cast<std::uint8_t>(rest | 0x80));
        bytes_.push_back(static_cast<std::uint8_t>(rest));
    }

private:
    std::vector<std::uint8_t>& bytes_;
};

/// Sets each number to the one that was written.
class unpacker {
public:
    // Nothing here marks the end of the bytes; the block's entry count tells `unpack` when to
    // stop.
    explicit unpacker(const std::vector<std::uint8_t>& bytes) : next_(bytes.data()) {}

    void code(std::uint64_t& number) {
        number = 0;
        for (int shift = 0;; shift += 7) {
            const std::uint8_t byte = *next_++;
            number |= std::uint64_t{byte & 0x7Fu} << shift;
            if (byte < 0x80) break;
        }
    }

private:
    const std::uint8_t* next_;
};

/// Codes records by what changed, in both directions: a key against the last one of its kind, and a
/// row against what was last known of it, or else of its like in the frame before.
template <class Stream>
class record_coder {
public:
    explicit record_coder(Stream stream) : stream_(stream), rows_(row_count) {}

    // Writing returns the number passed in; reading ignores it and returns the one from the
    // stream, which is why `unpack` passes 0.
    std::uint64_t code(std::uint64_t number) {
        stream_.code(number);
        return number;
    }

    void code(std::size_t kind, const tdb_record_form& form, words& record) {
        if (kind >= last_keys_.size()) last_keys_.resize(kind + 1);
        std::uint64_t* const key = record.data();
        code_changes(key, last_keys_[kind].data(), form.key_words);

        // The row can be looked up only after the key is coded, since a reader does not know the
        // key before. Two rows that share a place cost bytes but not correctness, as both
        // directions make the same lookup.
        row& known = rows_[place(form, key)];
        std::uint64_t* value = key + form.key_words;
        // Each value updates the known row, so the second value of a record is coded against the
        // first.
        for (std::size_t i = 0; i < form.value_count; ++i, value += form.value_words) {
            code_changes(value, known.data(), form.value_words);
        }
    }

private:
    using row = std::array<std::uint64_t, tdb_record_form::max_value_words>;
    static constexpr std::size_t row_count = 1 << 12;

    /// The first part of a long key is a frame, and does not count.
    static std::size_t place(const tdb_record_form& form, const std::uint64_t* key) {
        std::uint64_t hash = form.value_words;
        // The comparison serves as the start index: 1 for keys of several words, 0 for a single
        // word. So (5, 7) and (6, 7) get the same place.
        for (std::size_t i = form.key_words > 1; i < form.key_words; ++i) {
            hash = 389 * hash + key[i];
        }
        return hash % row_count;
    }

    void code_changes(std::uint64_t* current, std::uint64_t* last, std::size_t count) {
        std::uint64_t changed = 0;
        for (std::size_t i = 0; i < count; ++i) {
            // One bit for each word, so `count` must not exceed 64. With {4, 9, 9} known and {4,
            // 8, 9} to write, the mask is 2 and a single difference, 8 ^ 9 = 1, follows.
            changed |= std::uint64_t{current[i] != last[i]} << i;
        }
        stream_.code(changed);
        for (std::size_t i = 0; i < count; ++i) {
            // When reading, this value is meaningless until the stream overwrites it; `last` then
            // becomes the written word and is copied to `current`. When writing, that copy changes
            // nothing.
            std::uint64_t difference = current[i] ^ last[i];
            if (changed >> i & 1) {
                stream_.code(difference);
                last[i] ^= difference;
            }
            current[i] = last[i];
        }
    }

    Stream stream_;
    std::vector<std::array<std::uint64_t, tdb_record_form::max_key_words>> last_keys_;
    std::vector<row> rows_;
};

/// The place of an element, which is appended where it is missing.
template <class T>
std::size_t place_of(std::vector<T>& list, const T& element) {
    const auto found = std::ranges::find(list, element);
    if (found != list.end()) return found - list.begin();
    list.push_back(element);
    return list.size() - 1;
}

}  // namespace

class tdb_edit_list::block_writer {
public:
    explicit block_writer(block& target) : target_(target), coder_(packer(target.bytes)) {}

    void add(const value_type& entry) {
        ++target_.count;
        // The queue's own reference counts as one, so more means another holder. Such an entry
        // must come back as the same object: the history, for one, compares its open start markers
        // by pointer.
        const bool is_shared = entry.use_count() > 1;
        const tdb_record_form* const form = is_shared ? nullptr : entry->form();
        const int step = is_shared || form ? 0 : tdb_nesting_step(*entry);
        if (form) {
            // Only row records have a form.
            const auto& change = static_cast<const tdb_change_base&>(*entry);
            const std::size_t kind = place_of(target_.kinds, {form, change.table});
            words record{};
            form->store(*entry, record.data());
            // Kinds are numbered from 0 in order of appearance and follow the three fixed codes,
            // so the third kind is written as 5.
            coder_.code(first_kind + kind);
            coder_.code(kind, *form, record);
        } else if (step != 0) {
            coder_.code(step > 0 ? start_marker : end_marker);
            coder_.code(place_of(target_.names, entry->name()));
        } else {
            coder_.code(kept_entry);
            target_.kept.push_back(entry);
        }
    }

private:
    block& target_;
    record_coder<packer> coder_;
};

tdb_edit_list::tdb_edit_list() = default;
tdb_edit_list::~tdb_edit_list() = default;

void tdb_edit_list::push_back(value_type entry) {
    recent_.push_back(std::move(entry));
    // A push packs one entry at most, so a queue just refilled from a full block keeps its length
    // while it is pushed to.
    if (recent_.size() > recent_size) pack_oldest();
}

void tdb_edit_list::pop_back() {
    recent_.pop_back();
    if (!recent_.empty() || packed_.empty()) return;
    // The writer refers to the last block, so it has to go before that block does. The next entry
    // to be packed starts a new block.
    writer_.reset();
    recent_ = unpack(packed_.back());
    packed_count_ -= recent_.size();
    packed_.pop_back();
}

void tdb_edit_list::clear() {
    writer_.reset();
    packed_ = {};
    packed_count_ = 0;
    recent_ = {};
}

void tdb_edit_list::for_each(const std::function<void(const tdb_edit&)>& visit) const {
    for (const block& older : packed_) {
        // One block at a time is unpacked, and its objects are made for this walk, so a visitor
        // must not keep the reference.
        for (const value_type& entry : unpack(older)) visit(*entry);
    }
    for (const value_type& entry : recent_) visit(*entry);
}

void tdb_edit_list::pack_oldest() {
    // A block is appended only while there is no writer, as growing the vector may move the blocks
    // that a writer refers to.
    if (!writer_) writer_ = std::make_unique<block_writer>(packed_.emplace_back());
    writer_->add(recent_.front());
    recent_.pop_front();
    ++packed_count_;

    block& current = packed_.back();
    if (current.count < block_size) return;
    current.bytes.shrink_to_fit();
    writer_.reset();
}

std::deque<tdb_edit_list::value_type> tdb_edit_list::unpack(const block& packed) {
    std::deque<value_type> entries;
    // A fresh coder knows only zeros, just as the writer did at the start of this block, so no
    // block depends on another.
    record_coder coder{unpacker(packed.bytes)};
    auto kept = packed.kept.begin();
    while (entries.size() < packed.count) {
        const std::uint64_t code = coder.code(0);
        if (code >= first_kind) {
            const std::size_t kind = code - first_kind;
            const auto& [form, table] = packed.kinds[kind];
            words record{};
            coder.code(kind, *form, record);
            entries.push_back(form->load(table, record.data()));
        } else if (code == kept_entry) {
            // Kept entries hold no index; they are taken in the order in which their codes appear.
            entries.push_back(*kept++);
        } else {
            entries.push_back(std::make_shared<tdb_change_base_with_name>(
                code == start_marker ? TDB_COMPOUND_START : TDB_COMPOUND_END,
                packed.names[coder.code(0)]));
        }
    }
    return entries;
}
