/*
 * Links matches into tracks by looking up both of their points in an index for each frame, then
 * starting, extending or merging tracks. Tracks live in bodies, and ids map to bodies through a
 * second vector, so a merge or a renumbering can swap ids without touching the index, which stores
 * body numbers. Points enter and leave the index through index() and unindex(), which also keep
 * the total count. Queries by frame turn body numbers back into ids and sort them.
 */
#include "libs/tracks/tft_track_set.h"

#include <algorithm>
#include <ostream>
#include <utility>

unsigned tft_track_set::new_id() {
    if (!_free_ids.empty()) return _free_ids.extract(_free_ids.begin()).value();
    // Both vectors grow together, so a new id and its body start with the same number. Later swaps
    // may part them, and an id that is used again keeps the body it had last.
    const unsigned id = static_cast<unsigned>(_places.size());
    _places.push_back(id);
    _bodies.push_back({{}, id});
    return id;
}

// Writes both directions of the mapping. A swap takes two calls, since after one alone two ids
// would share a body.
void tft_track_set::place(unsigned id, unsigned body) {
    _places[id] = body;
    _bodies[body].id = id;
}

void tft_track_set::index(int v, tft_point point, unsigned body) {
    _frames[v].insert(point, body);
    ++_n_points;
}

void tft_track_set::unindex(int v, tft_point point, unsigned body) {
    const auto frame = _frames.find(v);
    frame->second.erase(point, body);
    // min_v() and max_v() read the ends of the map, so a frame without points must not stay in it.
    if (frame->second.empty()) _frames.erase(frame);
    --_n_points;
}

unsigned tft_track_set::add_track(tft_track track) {
    const unsigned id = new_id();
    const unsigned place = _places[id];
    // Reads the points before the move below takes them away.
    for (const auto& [frame, point] : track) index(frame, point, place);
    _bodies[place] = {std::move(track), id, true};
    return id;
}

void tft_track_set::remove_track(unsigned id) {
    if (!is_live(id)) return;
    const unsigned place = _places[id];
    // Leaves an empty body that is not live but keeps its id, while the old points remain at hand
    // for unindexing.
    const tft_track removed = std::exchange(_bodies[place], {{}, id}).track;
    for (const auto& [frame, point] : removed) unindex(frame, point, place);
    _free_ids.insert(id);
}

bool tft_track_set::merge_tracks(unsigned i, unsigned j) {
    if (i == j) return true;
    if (!is_live(i) || !is_live(j)) return false;
    if (!track(i).agrees_with(track(j))) {
        remove_track(i);
        remove_track(j);
        return false;
    }
    const auto [low, high] = std::minmax(i, j);
    // If id 2 has 3 points and id 5 has 40, the ids are swapped: id 2 now names the long body, and
    // only 3 points have to be added to it.
    if (track(low).n_points() < track(high).n_points()) {
        const unsigned longer = _places[high];
        place(high, _places[low]);
        place(low, longer);
    }
    // In a frame that both tracks have, the equal point is unindexed and indexed again, so it is
    // not counted twice for the surviving body.
    for (const auto& [frame, point] : track(high)) extend_track(low, frame, point);
    remove_track(high);
    return true;
}

std::optional<unsigned> tft_track_set::track_through(int v, tft_point point) const {
    const auto frame = _frames.find(v);
    if (frame == _frames.end()) return {};
    const std::optional<unsigned> body = frame->second.find(point);
    if (!body) return {};
    return _bodies[*body].id;
}

void tft_track_set::extend_track(unsigned id, int v, tft_point point) {
    const unsigned place = _places[id];
    tft_track& track = _bodies[place].track;
    tft_point replaced;
    // The index finds an entry by its exact coordinates, so the old point must leave before add()
    // overwrites it.
    if (track.get(v, replaced)) unindex(v, replaced, place);
    track.add(v, point);
    index(v, point, place);
}

bool tft_track_set::add_matches(int a, const point_list& pa, int b, const point_list& pb) {
    if (a < 0 || b < 0 || a == b || pa.size() != pb.size()) return false;

    // The points of tracks that disagree start no new tracks in the same call.
    tft_frame_index discarded_a;
    tft_frame_index discarded_b;
    const auto discard = [&](unsigned id) {
        tft_point point;
        if (track(id).get(a, point)) discarded_a.insert(point, id);
        if (track(id).get(b, point)) discarded_b.insert(point, id);
    };
    bool last_merge = true;
    for (std::size_t i = 0; i < pa.size(); ++i) {
        // One discarded end is enough to drop the match, and the result stays that of the merge
        // before.
        if (discarded_a.find(pa[i]) || discarded_b.find(pb[i])) continue;
        // Looked up afresh for each match, since earlier ones may have changed or removed the
        // tracks.
        const std::optional<unsigned> ta = track_through(a, pa[i]);
        const std::optional<unsigned> tb = track_through(b, pb[i]);
        if (!ta && !tb) {
            add_track({a, pa[i], b, pb[i]});
        } else if (!ta) {
            extend_track(*tb, a, pa[i]);
        } else if (!tb) {
            extend_track(*ta, b, pb[i]);
        } else {
            // Tested ahead of merge_tracks(), which removes both tracks and with them the points
            // to be remembered.
            if (ta != tb && !track(*ta).agrees_with(track(*tb))) {
                discard(*ta);
                discard(*tb);
            }
            last_merge = merge_tracks(*ta, *tb);
        }
    }
    return last_merge;
}

void tft_track_set::clean_up(int min_points) {
    unsigned kept = 0;
    for (unsigned id = 0; id < _places.size(); ++id) {
        if (is_live(id) && track(id).n_points() < min_points) remove_track(id);
        if (!is_live(id)) continue;
        // Swaps the bodies of `id` and `kept`. Ids below `kept` are live, and those from there up
        // to `id` are not, so order is preserved. If 1 of the ids 0 to 3 is removed, 2 becomes 1,
        // 3 becomes 2, and 3 is free.
        const unsigned body = _places[id];
        place(id, _places[kept]);
        place(kept++, body);
    }
    // The removals above put ids here that may since have been given to kept tracks.
    _free_ids.clear();
    for (unsigned id = kept; id < _places.size(); ++id) _free_ids.insert(_free_ids.end(), id);
}

template <class Predicate>
tft_track_set::id_list tft_track_set::tracks_in_frame_if(int v, Predicate predicate) const {
    id_list ids = tracks_in_frame(v);
    std::erase_if(ids, [&](unsigned id) { return !predicate(track(id)); });
    return ids;
}

tft_track_set::id_list tft_track_set::tracks_in_frame(int v) const {
    const auto frame = _frames.find(v);
    if (frame == _frames.end()) return {};
    id_list ids = frame->second.tracks();
    // After swaps, the order of bodies is no longer that of ids, so sorting has to follow the
    // translation.
    for (unsigned& id : ids) id = _bodies[id].id;
    std::ranges::sort(ids);
    return ids;
}

tft_track_set::point_list tft_track_set::points_in_frame(int v) const {
    point_list points;
    // The ids come from the index of this frame, so get() fills each new point.
    for (const unsigned id : tracks_in_frame(v)) track(id).get(v, points.emplace_back());
    return points;
}

tft_track_set::id_list tft_track_set::tracks_in_frames(int a, int b) const {
    return tracks_in_frame_if(a, [&](const tft_track& t) { return t.has(b); });
}

tft_track_set::id_list tft_track_set::tracks_in_frames(int a, int b, int c) const {
    return tracks_in_frame_if(a, [&](const tft_track& t) { return t.has(b) && t.has(c); });
}

tft_track_set::id_list tft_track_set::tracks_leaving_after(int v) const {
    return tracks_in_frame_if(v, [&](const tft_track& t) { return !t.has(v + 1); });
}

// Frame 0 has none before it, and has(-1) is false, so all of its tracks enter there.
tft_track_set::id_list tft_track_set::tracks_entering_at(int v) const {
    return tracks_in_frame_if(v, [&](const tft_track& t) { return !t.has(v - 1); });
}

// A track with frames 1, 2 and 5 leaves after 2 and after 5, but ends only at 5.
tft_track_set::id_list tft_track_set::tracks_ending_at(int v) const {
    return tracks_in_frame_if(v, [&](const tft_track& t) { return t.max_v() == v; });
}

tft_track_set::id_list tft_track_set::tracks_starting_at(int v) const {
    return tracks_in_frame_if(v, [&](const tft_track& t) { return t.min_v() == v; });
}

tft_track_set::const_iterator tft_track_set::begin() const {
    return {*this, 0};
}

tft_track_set::const_iterator tft_track_set::end() const {
    return {*this, static_cast<unsigned>(_places.size())};
}

// Stops at the number of ids when no live track follows, which is where end() stands.
tft_track_set::const_iterator::const_iterator(const tft_track_set& set, unsigned id)
    : _set(&set), _id(id) {
    while (_id < set._places.size() && !set.is_live(_id)) ++_id;
}

tft_track_set::const_iterator tft_track_set::const_iterator::operator++(int) {
    return std::exchange(*this, {*_set, _id + 1});
}

std::ostream& operator<<(std::ostream& stream, const tft_track_set& set) {
    stream << "tft_track_set (min_v,max_v,n_tracks,n_points)=(" << set.min_v() << ',' << set.max_v()
           << ',' << set.n_tracks() << ',' << set.n_points() << ")\n";
    for (const tft_track& track : set) stream << track << '\n';
    return stream;
}
