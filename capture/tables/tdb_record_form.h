#pragma once

/// Row records as whole 64-bit words: the form in which the history packs them.

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

class tdb_edit;
class tdb_table_common;

/// What one class of row records consists of: a key, and then its row values.
struct tdb_record_form {
    static constexpr std::size_t max_key_words = 4;
    static constexpr std::size_t max_value_words = 12;
    static constexpr std::size_t max_words = max_key_words + 2 * max_value_words;

    std::size_t key_words;
    std::size_t value_words;
    std::size_t value_count;

    /// Writes into zeroed words.
    void (*store)(const tdb_edit& record, std::uint64_t* words);
    std::shared_ptr<tdb_edit> (*load)(tdb_table_common* table, const std::uint64_t* words);
};

namespace tdb::detail {

/// How many words hold a T; 0 for a type that is more than its own bytes, such as a text.
template <class T>
inline constexpr std::size_t word_count = std::is_trivially_copyable_v<T>
                                              ? (sizeof(T) + sizeof(std::uint64_t) - 1) /
                                                    sizeof(std::uint64_t)
                                              : 0;

template <class... Parts>
inline constexpr std::size_t word_count<std::tuple<Parts...>> =
    (... && (word_count<Parts> > 0)) ? (... + word_count<Parts>) : 0;

template <class First, class Second>
inline constexpr std::size_t word_count<std::pair<First, Second>> =
    word_count<std::tuple<First, Second>>;

template <class T>
void store_words(const T& value, std::uint64_t*& words) {
    if constexpr (std::is_trivially_copyable_v<T>) {
        T copy = value;
#if __has_builtin(__builtin_clear_padding)  // Unequal padding would only take more memory.
        __builtin_clear_padding(&copy);
#endif
        std::memcpy(words, &copy, sizeof copy);
        words += word_count<T>;
    } else {
        std::apply([&](const auto&... parts) { (store_words(parts, words), ...); }, value);
    }
}

template <class T>
void load_words(T& value, const std::uint64_t*& words) {
    if constexpr (std::is_trivially_copyable_v<T>) {
        std::memcpy(static_cast<void*>(&value), words, sizeof value);
        words += word_count<T>;
    } else {
        std::apply([&](auto&... parts) { (load_words(parts, words), ...); }, value);
    }
}

}  // namespace tdb::detail

/// Null for records that cannot be packed. `Record::fields` ties a record's key and row values.
template <class Record, class K, class V>
const tdb_record_form* tdb_form_of() {
    using namespace tdb::detail;
    constexpr std::size_t key_words = word_count<K>;
    constexpr std::size_t value_words = word_count<V>;
    if constexpr (key_words == 0 || key_words > tdb_record_form::max_key_words ||
                  value_words == 0 || value_words > tdb_record_form::max_value_words) {
        return nullptr;
    } else {
        static constexpr tdb_record_form form{
            key_words, value_words,
            std::tuple_size_v<decltype(Record::fields(std::declval<Record&>()))> - 1,
            [](const tdb_edit& record, std::uint64_t* words) {
                store_words(Record::fields(static_cast<const Record&>(record)), words);
            },
            [](tdb_table_common* table, const std::uint64_t* words) -> std::shared_ptr<tdb_edit> {
                auto record = std::make_shared<Record>(table);
                auto fields = Record::fields(*record);
                load_words(fields, words);
                return record;
            }};
        return &form;
    }
}
