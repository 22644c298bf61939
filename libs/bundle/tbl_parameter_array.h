#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <vector>

#include "libs/bundle/tbl_camera.h"
#include "libs/bundle/tbl_parameter_group.h"

/// Joins groups into one numbering of elements, blocks and parameters: group after group, each with
/// its own blocks before its shared ones.
///
/// Values and Jacobians are cached until `set_parameters` or `commit`, so even reading is for one
/// thread at a time. The first use closes the array to further groups. Bad indices and lengths
/// throw tnl_exception.
class tbl_parameter_array_base {
public:
    virtual ~tbl_parameter_array_base() = default;

    int size() const { return static_cast<int>(_elements.size()); }
    int n_parameters() const { return _n_parameters; }
    int n_blocks() const { return static_cast<int>(_block_sizes.size()); }
    const std::vector<int>& block_sizes() const { return _block_sizes; }
    int block_size(int block) const;

    // An element's indices and offsets mean something only where it has such a block.
    bool has_block(int i) const { return parameter_count(i) != 0; }
    int block_index(int i) const { return element(i).own.block; }
    int parameter_offset(int i) const { return element(i).own.offset; }
    int parameter_count(int i) const { return element(i).own.count; }
    const tnl_matrix& jacobian(int i) const { return cached(_jacobians, i); }

    bool has_shared_block(int i) const { return shared_parameter_count(i) != 0; }
    int shared_block_index(int i) const { return element(i).shared.block; }
    int shared_parameter_offset(int i) const { return element(i).shared.offset; }
    int shared_parameter_count(int i) const { return element(i).shared.count; }
    const tnl_matrix& shared_jacobian(int i) const { return cached(_shared_jacobians, i); }

    /// Calls `visit(block index, Jacobian)` for each block that element `i` has, its own first.
    template <class Visitor>
    void for_each_block(int i, Visitor visit) const {
        if (has_block(i)) visit(block_index(i), jacobian(i));
        if (has_shared_block(i)) visit(shared_block_index(i), shared_jacobian(i));
    }

    void get_parameters(tnl_vector_view x) const;
    void set_parameters(tnl_const_vector_view x);
    void commit();

protected:
    void append(tbl_parameter_group_base* group);
    tbl_parameter_group_base* group_base(int k) const;
    int n_groups() const { return static_cast<int>(_groups.size()); }

    mutable bool _closed = false;
    mutable bool _values_valid = false;

private:
    struct placement {
        int block;
        int offset;
        int count;
    };
    struct element_blocks {
        placement own;
        placement shared;
    };

    const element_blocks& element(int i) const {
        tnl_require_index(i, size());
        return _elements[i];
    }

    const tnl_matrix& cached(const std::vector<tnl_matrix>& cache, int i) const {
        tnl_require_index(i, size());
        if (!_jacobians_valid) refresh_jacobians();
        return cache[i];
    }

    void refresh_jacobians() const;

    std::vector<tbl_parameter_group_base*> _groups;
    std::vector<element_blocks> _elements;
    std::vector<int> _block_sizes;
    int _n_parameters = 0;
    mutable std::vector<tnl_matrix> _jacobians;
    mutable std::vector<tnl_matrix> _shared_jacobians;
    mutable bool _jacobians_valid = false;
};

/// An array of elements of type T. Its groups are borrowed and must outlive it.
template <class T>
class tbl_parameter_array : public tbl_parameter_array_base {
public:
    tbl_parameter_array() = default;
    explicit tbl_parameter_array(tbl_parameter_group<T>* first) { add_group(first); }

    void add_group(tbl_parameter_group<T>* group) { append(group); }
    tbl_parameter_group<T>* group(int k) const {
        return static_cast<tbl_parameter_group<T>*>(group_base(k));
    }

    /// The value as its group gave it, until the parameters change.
    const T& get(int i) const {
        tnl_require_index(i, size());
        if (!_values_valid) refresh_values();
        return _values[i];
    }

    /// A copy; that of a point is divided by the largest magnitude among its coordinates, and
    /// that of a camera matrix by its entry of largest magnitude, sign and all.
    void get(T& out, int i) const {
        if constexpr (std::same_as<T, tbl_X>) {
            out = tbl_normalised(get(i));
        } else if constexpr (std::same_as<T, tbl_P>) {
            const std::span entries(get(i).data(), 12);
            out = get(i) / std::ranges::max(entries, {}, [](double v) { return std::abs(v); });
        } else {
            out = get(i);
        }
    }

    void get(tnl_matrix_3x3& out, int i) const requires std::same_as<T, tbl_K> {
        out = tbl_intrinsics_matrix(get(i));
    }

private:
    void refresh_values() const {
        _closed = true;
        _values.resize(size());
        std::span<T> rest = _values;
        for (int k = 0; k < n_groups(); ++k) {
            group(k)->get_values(rest.first(group(k)->size()));
            rest = rest.subspan(group(k)->size());
        }
        _values_valid = true;
    }

    mutable std::vector<T> _values;
};
