/*
 * Lays several parameter arrays end to end in one vector. The constructor records where each
 * array's parameters and blocks start, and the getters and setters then hand each array its own
 * segment of x. Those starts are fixed at construction, so the arrays must not change size
 * afterwards.
 */
#include "libs/bundle/tbl_scene.h"

tbl_array_scene::tbl_array_scene(const array_list& arrays) {
    for (tbl_parameter_array_base* array : arrays) {
        tnl_require(array != nullptr);
        // Both totals still leave out this array, so they are its starts: arrays of 5 and 12
        // parameters begin at 0 and 5.
        _parts.push_back({array, _n_parameters, n_blocks()});
        _n_parameters += array->n_parameters();
        _block_sizes.insert(_block_sizes.end(), array->block_sizes().begin(),
                            array->block_sizes().end());
    }
}

const tbl_parameter_array_base& tbl_array_scene::array(int place) const {
    tnl_require(has(place));
    return *_parts[place].array;
}

void tbl_array_scene::get_parameters(tnl_vector_view x) const {
    tnl_require(x.size() == _n_parameters);
    for (const part& p : _parts) {
        tnl_require(p.first_parameter + p.array->n_parameters() <= x.size());
        p.array->get_parameters(x.segment(p.first_parameter, p.array->n_parameters()));
    }
}

void tbl_array_scene::set_parameters(tnl_const_vector_view x) {
    tnl_require(x.size() == _n_parameters);
    for (const part& p : _parts) {
        tnl_require(p.first_parameter + p.array->n_parameters() <= x.size());
        p.array->set_parameters(x.segment(p.first_parameter, p.array->n_parameters()));
    }
}

void tbl_array_scene::commit() {
    for (const part& p : _parts) p.array->commit();
}

tbl_scene_euclidean::tbl_scene_euclidean(tbl_parameter_array<tbl_K>* K,
                                         tbl_parameter_array<tbl_R>* R,
                                         tbl_parameter_array<tbl_t>* t,
                                         tbl_parameter_array<tbl_X>* X,
                                         tbl_parameter_array<tbl_lens_model*>* lens)
    : tbl_array_scene(lens ? array_list{K, R, t, X, lens} : array_list{K, R, t, X}) {
    // The base constructor has already rejected null arrays, so these can be dereferenced. A null
    // lens never enters the list, which leaves `has(lenses)` false.
    tnl_require(K->size() == R->size() && K->size() == t->size());
}
