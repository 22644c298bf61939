#pragma once

#include <span>
#include <vector>

#include "libs/numerics/tnl_matrix.h"

/// The parameters that move a set of elements (poses, points, lenses).
///
/// Parameters come in blocks. An element depends on at most one of the group's own blocks and at
/// most one shared block; indices and offsets count within each of the two tiers, and are -1 where
/// the element has no such block. The defaults describe a group with nothing to adjust.
class tbl_parameter_group_base {
public:
    virtual ~tbl_parameter_group_base() = default;

    /// The number of elements.
    virtual int size() const = 0;

    virtual int n_blocks() const { return 0; }
    virtual int n_parameters() const { return 0; }
    virtual std::vector<int> block_sizes() const { return {}; }
    virtual int block_index(int /*element*/) const { return -1; }
    virtual int parameter_offset(int /*element*/) const { return -1; }
    virtual int parameter_count(int /*element*/) const { return 0; }
    virtual void get_parameters(tnl_vector_view /*x*/) const {}
    virtual void set_parameters(tnl_const_vector_view /*x*/) {}
    /// For each element, the derivative of its value by the parameters of its block.
    virtual void get_jacobians(std::span<tnl_matrix> /*out*/) const {}

    virtual int n_shared_blocks() const { return 0; }
    virtual int n_shared_parameters() const { return 0; }
    virtual std::vector<int> shared_block_sizes() const { return {}; }
    virtual int shared_block_index(int /*element*/) const { return -1; }
    virtual int shared_parameter_offset(int /*element*/) const { return -1; }
    virtual int shared_parameter_count(int /*element*/) const { return 0; }
    virtual void get_shared_parameters(tnl_vector_view /*x*/) const {}
    virtual void set_shared_parameters(tnl_const_vector_view /*x*/) {}
    virtual void get_shared_jacobians(std::span<tnl_matrix> /*out*/) const {}

    /// Folds increments into the values that they are relative to. No element moves.
    virtual void commit() {}
};

/// A group whose elements are of type T.
template <class T>
class tbl_parameter_group : public tbl_parameter_group_base {
public:
    virtual void get_values(std::span<T> /*out*/) const {}
};

/// A base for groups whose own blocks all have `BlockSize` parameters, and each serve the same
/// number of consecutive elements. Bad indices and lengths throw tnl_exception.
template <class T, int BlockSize>
class tbl_uniform_group : public tbl_parameter_group<T> {
public:
    int size() const override { return _n_blocks * _elements_per_block; }
    int n_blocks() const override { return _n_blocks; }
    int n_parameters() const override { return BlockSize * _n_blocks; }
    std::vector<int> block_sizes() const override { return std::vector<int>(_n_blocks, BlockSize); }
    int parameter_offset(int element) const override { return BlockSize * block_index(element); }
    int parameter_count(int /*element*/) const override { return BlockSize; }

    int block_index(int element) const override {
        tnl_require_index(element, size());
        return element / _elements_per_block;
    }

    void get_parameters(tnl_vector_view x) const override {
        tnl_require(x.size() == _parameters.size());
        x = _parameters;
    }

    void set_parameters(tnl_const_vector_view x) override {
        tnl_require(x.size() == _parameters.size());
        _parameters = x;
    }

protected:
    /// All parameters start at zero.
    explicit tbl_uniform_group(std::size_t n_blocks, std::size_t elements_per_block = 1)
        : _n_blocks(static_cast<int>(n_blocks)),
          _elements_per_block(static_cast<int>(elements_per_block)),
          _parameters(tnl_vector::Zero(BlockSize * _n_blocks)) {}

    using block_vector = tnl_vector_fixed<BlockSize>;

    Eigen::Map<block_vector> block(int index) {
        return Eigen::Map<block_vector>(&_parameters[BlockSize * index]);
    }
    Eigen::Map<const block_vector> block(int index) const {
        return Eigen::Map<const block_vector>(&_parameters[BlockSize * index]);
    }

private:
    int _n_blocks;
    int _elements_per_block;
    tnl_vector _parameters;
};

/// A base for groups whose elements all depend on one shared block, and on nothing else. Bad
/// indices throw tnl_exception.
template <class T>
class tbl_shared_group : public tbl_parameter_group<T> {
public:
    int size() const override { return _size; }
    int n_shared_blocks() const override { return _block_size > 0 ? 1 : 0; }
    int n_shared_parameters() const override { return _block_size; }
    std::vector<int> shared_block_sizes() const override { return {_block_size}; }
    int shared_parameter_offset(int element) const override { return shared_block_index(element); }
    int shared_parameter_count(int /*element*/) const override { return _block_size; }

    int shared_block_index(int element) const override {
        tnl_require_index(element, _size);
        return 0;
    }

protected:
    tbl_shared_group(int size, int block_size) : _size(size), _block_size(block_size) {
        tnl_require(size >= 0 && block_size >= 0);
    }

private:
    int _size;
    int _block_size;
};
