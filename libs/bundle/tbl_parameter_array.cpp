/*
 * Lays groups end to end in one numbering, and carries parameter vectors and Jacobians between
 * that numbering and the groups. Appending fixes each element's place; the other passes walk the
 * groups in the same order, so a running position finds each group's segment. Setting or
 * committing parameters marks the caches stale.
 */
#include "libs/bundle/tbl_parameter_array.h"

int tbl_parameter_array_base::block_size(int block) const {
    tnl_require_index(block, n_blocks());
    return _block_sizes[block];
}

tbl_parameter_group_base* tbl_parameter_array_base::group_base(int k) const {
    tnl_require_index(k, n_groups());
    return _groups[k];
}

void tbl_parameter_array_base::append(tbl_parameter_group_base* group) {
    tnl_require(group && !_closed);
    // With 2 blocks already present, a group of 3 own blocks and 1 shared block gets 2 to 4 for
    // its own and 5 for the shared one.
    const int first_shared_block = n_blocks() + group->n_blocks();
    const int first_shared_parameter = _n_parameters + group->n_parameters();
    for (int i = 0; i < group->size(); ++i) {
        const placement own{n_blocks() + group->block_index(i),
                            _n_parameters + group->parameter_offset(i), group->parameter_count(i)};
        const placement shared{first_shared_block + group->shared_block_index(i),
                               first_shared_parameter + group->shared_parameter_offset(i),
                               group->shared_parameter_count(i)};
        _elements.push_back({own, shared});
    }

    const auto add_blocks = [this](const std::vector<int>& sizes) {
        _block_sizes.insert(_block_sizes.end(), sizes.begin(), sizes.end());
    };
    if (group->n_blocks() != 0) add_blocks(group->block_sizes());
    // The count is tested first because a shared group with no parameters still lists one size, 0,
    // which would add a block that it does not count.
    if (group->n_shared_blocks() != 0) add_blocks(group->shared_block_sizes());
    _n_parameters = first_shared_parameter + group->n_shared_parameters();
    _groups.push_back(group);
}

void tbl_parameter_array_base::get_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == _n_parameters);
    // From here on the caller may hold a vector of this length, so `append` refuses further
    // groups.
    _closed = true;
    int position = 0;
    for (const tbl_parameter_group_base* group : _groups) {
        group->get_parameters(x.segment(position, group->n_parameters()));
        position += group->n_parameters();
        group->get_shared_parameters(x.segment(position, group->n_shared_parameters()));
        position += group->n_shared_parameters();
    }
}

void tbl_parameter_array_base::set_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == _n_parameters);
    _closed = true;
    _values_valid = _jacobians_valid = false;
    int position = 0;
    for (tbl_parameter_group_base* group : _groups) {
        group->set_parameters(x.segment(position, group->n_parameters()));
        position += group->n_parameters();
        group->set_shared_parameters(x.segment(position, group->n_shared_parameters()));
        position += group->n_shared_parameters();
    }
}

void tbl_parameter_array_base::commit() {
    // Folding increments into their base values can change the derivatives by them even though no
    // element moves.
    _values_valid = _jacobians_valid = false;
    for (tbl_parameter_group_base* group : _groups) group->commit();
}

void tbl_parameter_array_base::refresh_jacobians() const {
    _closed = true;
    _jacobians.resize(size());
    _shared_jacobians.resize(size());
    int first = 0;
    for (const tbl_parameter_group_base* group : _groups) {
        group->get_jacobians(std::span(_jacobians).subspan(first, group->size()));
        group->get_shared_jacobians(std::span(_shared_jacobians).subspan(first, group->size()));
        first += group->size();
    }
    _jacobians_valid = true;
}
