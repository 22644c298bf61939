#pragma once

#include <cstddef>
#include <iosfwd>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "libs/tracks/tft_frame_index.h"

/// Chains matches between pairs of frames into tracks, and indexes those by frame.
///
/// Matches are linked where their coordinates are exactly equal. A track is known by an id; those
/// of removed tracks are used again, the smallest first. For one thread at a time.
class tft_track_set {
public:
    class const_iterator;
    using id_list = std::vector<unsigned>;
    using point_list = std::vector<tft_point>;

    /// Returns the id of the copy.
    unsigned add_track(tft_track track);
    /// Does nothing for an id that is not live.
    void remove_track(unsigned id);
    /// Joins two tracks under the lower id. If they disagree in a frame, both are removed and the
    /// result is false; it is false too, with no change, for an id that is not live.
    bool merge_tracks(unsigned i, unsigned j);

    /// Takes the matches of `pa[i]` in frame `a` with `pb[i]` in frame `b`. Each starts a track,
    /// extends one (replacing any point that it had in that frame), or merges two. The result is
    /// that of the last merge; false, with no change, for a negative frame, for one frame with
    /// itself, and for unequal lengths.
    bool add_matches(int a, const point_list& pa, int b, const point_list& pb);

    /// Removes the tracks with fewer points, and numbers the others from 0 in their former order.
    void clean_up(int min_points);

    /// Empty for a removed track. Throws std::out_of_range for an id that was never given out.
    const tft_track& track(unsigned id) const { return _bodies[_places.at(id)].track; }
    /// The first and the last frame of any track, or -1.
    int min_v() const { return _frames.empty() ? -1 : _frames.begin()->first; }
    int max_v() const { return _frames.empty() ? -1 : _frames.rbegin()->first; }
    int n_tracks() const { return static_cast<int>(_places.size() - _free_ids.size()); }
    int n_points() const { return _n_points; }

    // Ids come in ascending order. Any frame may be asked for.

    id_list tracks_in_frame(int v) const;
    /// The points of those tracks, in the same order.
    point_list points_in_frame(int v) const;
    /// Those present in all the frames.
    id_list tracks_in_frames(int a, int b) const;
    id_list tracks_in_frames(int a, int b, int c) const;
    /// Those in frame `v` but not in the next, or not in the one before.
    id_list tracks_leaving_after(int v) const;
    id_list tracks_entering_at(int v) const;
    /// Those whose very last, or very first, frame is `v`.
    id_list tracks_ending_at(int v) const;
    id_list tracks_starting_at(int v) const;

    /// The live tracks, in the order of their ids.
    const_iterator begin() const;
    const_iterator end() const;

private:
    /// Tracks stand in the index by their place in `_bodies`, and exchange ids when they merge: the
    /// longer one stays as it is, whichever id survives.
    struct body {
        tft_track track;
        unsigned id;
        bool is_live = false;
    };

    bool is_live(unsigned id) const { return id < _places.size() && _bodies[_places[id]].is_live; }
    unsigned new_id();
    void place(unsigned id, unsigned body);
    void index(int v, tft_point point, unsigned body);
    void unindex(int v, tft_point point, unsigned body);
    /// A track that has `point` in frame `v`.
    std::optional<unsigned> track_through(int v, tft_point point) const;
    /// Adds the point to a live track, or replaces the one in that frame.
    void extend_track(unsigned id, int v, tft_point point);
    template <class Predicate>
    id_list tracks_in_frame_if(int v, Predicate predicate) const;

    std::vector<body> _bodies;
    std::vector<unsigned> _places;  ///< By id, in `_bodies`.
    std::set<unsigned> _free_ids;
    std::map<int, tft_frame_index> _frames;  ///< Those that have tracks.
    int _n_points = 0;
};

class tft_track_set::const_iterator {
public:
    using value_type = tft_track;
    using difference_type = std::ptrdiff_t;

    const_iterator() = default;
    /// At the first live track from `id` on.
    const_iterator(const tft_track_set& set, unsigned id);

    unsigned id() const { return _id; }
    const tft_track& operator*() const { return _set->track(_id); }
    const tft_track* operator->() const { return &**this; }
    const_iterator& operator++() { return *this = {*_set, _id + 1}; }
    const_iterator operator++(int);
    bool operator==(const const_iterator&) const = default;

private:
    const tft_track_set* _set = nullptr;
    unsigned _id = 0;
};

std::ostream& operator<<(std::ostream& stream, const tft_track_set& set);
