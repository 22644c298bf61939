#pragma once

#include "capture/notification/MultiCallbackPostal.h"
#include "capture/tables/tdb_table_common.h"

/// A table with keys of type K and values of type V, however it stores them.
template <class K, class V>
class tdb_table_common_with_key : public tdb_table_common {
public:
    using key_type = K;
    using mapped_type = V;
    using signal = NotificationSystem::VMultiCallbackPostal<void(tdb_event_type, tdb_table_common*,
                                                                 const K&, const V&)>;

    using tdb_table_common::tdb_table_common;

    /// False, with `value` untouched, when the key is absent.
    virtual bool get(const K& key, V& value) const = 0;

    /// In ascending key order, unless the table's class says otherwise.
    virtual std::vector<K> keys() const = 0;
    virtual std::vector<V> values() const = 0;

    /// Replaces all rows by the i-th key with the i-th value. Only the hooks hear of it. With fewer
    /// values than keys it fails and changes nothing.
    virtual bool load(const std::vector<K>& /*keys*/, const std::vector<V>& /*values*/) {
        return refuse(refusal::dummy_load);
    }

    std::vector<std::string> field_names() const override { return columns_of(K{}, V{}).names; }

    std::vector<tdb_variant> row_values(const std::any& key) const override {
        const K* typed_key = std::any_cast<K>(&key);
        V value{};
        if (!typed_key || !get(*typed_key, value)) return {};
        return columns_of(*typed_key, value).values;
    }

    void cancel_posted_jobs() final {
        pre_change.CancelPostedJobs();
        post_change.CancelPostedJobs();
        undo_redo.CancelPostedJobs();
    }

    /// These carry the new value of an add or an edit, and a default value for a removal.
    signal pre_change;
    signal post_change;

    /// Says what undoing or redoing has just done to a row; the value is always a default one.
    signal undo_redo;

private:
    static tdb_columns columns_of(const K& key, const V& value) {
        tdb_columns columns;
        tdb_add_columns(key, columns);
        tdb_add_columns(value, columns);
        return columns;
    }
};
