#pragma once

#include <vector>

#include "libs/bundle/tbl_lens_model.h"
#include "libs/bundle/tbl_parameter_array.h"

/// Everything that a bundle adjustment moves, as one vector of parameters.
class tbl_scene {
public:
    virtual ~tbl_scene() = default;

    virtual int n_cameras() const = 0;
    virtual int n_points() const = 0;
    virtual int n_parameters() const = 0;
    /// Both throw tnl_exception for a vector of the wrong length.
    virtual void get_parameters(tnl_vector_view x) const = 0;
    virtual void set_parameters(tnl_const_vector_view x) = 0;
    /// Lets the parameters take the last step as their new origin.
    virtual void commit() = 0;
};

/// A scene that strings parameter arrays together. They are borrowed, and must have all their
/// groups by now.
class tbl_array_scene : public tbl_scene {
public:
    int n_parameters() const override { return _n_parameters; }
    void get_parameters(tnl_vector_view x) const override;
    void set_parameters(tnl_const_vector_view x) override;
    void commit() override;

    int n_blocks() const { return static_cast<int>(_block_sizes.size()); }
    const std::vector<int>& block_sizes() const { return _block_sizes; }

    bool has(int place) const { return place >= 0 && place < std::ssize(_parts); }
    /// The array at a place in the constructor's list. Throws tnl_exception where there is none.
    const tbl_parameter_array_base& array(int place) const;
    /// The same, for a caller who knows the type of its elements.
    template <class T>
    const tbl_parameter_array<T>& array_of(int place) const {
        return static_cast<const tbl_parameter_array<T>&>(array(place));
    }
    /// Where that array starts in the scene; -1 where there is none.
    int parameter_offset(int place) const {
        return has(place) ? _parts[place].first_parameter : -1;
    }
    int block_offset(int place) const { return has(place) ? _parts[place].first_block : -1; }

protected:
    using array_list = std::vector<tbl_parameter_array_base*>;

    explicit tbl_array_scene(const array_list& arrays);

private:
    struct part {
        tbl_parameter_array_base* array;
        int first_parameter;
        int first_block;
    };

    std::vector<part> _parts;
    std::vector<int> _block_sizes;
    int _n_parameters = 0;
};

/// Cameras with separate intrinsics, rotations and centres, and perhaps lenses.
class tbl_scene_euclidean : public tbl_array_scene {
public:
    enum place : int { intrinsics, rotations, translations, points, lenses };

    /// Throws tnl_exception unless the first three arrays have one size.
    tbl_scene_euclidean(tbl_parameter_array<tbl_K>* K, tbl_parameter_array<tbl_R>* R,
                        tbl_parameter_array<tbl_t>* t, tbl_parameter_array<tbl_X>* X,
                        tbl_parameter_array<tbl_lens_model*>* lens = nullptr);

    int n_cameras() const override { return array(intrinsics).size(); }
    int n_points() const override { return array(points).size(); }
    bool has_lenses() const { return has(lenses); }

    const auto& intrinsics_array() const { return array_of<tbl_K>(intrinsics); }
    const auto& rotation_array() const { return array_of<tbl_R>(rotations); }
    const auto& translation_array() const { return array_of<tbl_t>(translations); }
    const auto& point_array() const { return array_of<tbl_X>(points); }
    /// Throws tnl_exception when the scene has no lenses.
    const auto& lens_array() const { return array_of<tbl_lens_model*>(lenses); }
};
