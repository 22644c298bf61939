#include "libs/tracks/tft_track_set.h"

#include <algorithm>
#include <limits>
#include <ostream>
#include <unordered_map>
#include <utility>

#include "libs/tracks/tft_match_identical_points.h"

namespace {

constexpr unsigned kUntracked = std::numeric_limits<unsigned>::max();
constexpr unsigned kDiscarded = kUntracked - 1;

/// What has become of the tracks that existed when a batch of matches began. Their ids cannot be
/// asked of the set itself, which may have given them to new tracks since.
class successors {
public:
    void record(unsigned id, unsigned successor) { _next[id] = successor; }

    unsigned of(unsigned id) const {
        for (auto it = _next.find(id); it != _next.end(); it = _next.find(id)) id = it->second;
        return id;
    }

private:
    std::unordered_map<unsigned, unsigned> _next;
};

}  // namespace

unsigned tft_track_set::new_id() {
    return _free_ids.empty() ? _next_id++ : _free_ids.extract(_free_ids.begin()).value();
}

void tft_track_set::widen_frame_range(int v) {
    if (v >= std::ssize(_frame_index)) _frame_index.resize(static_cast<std::size_t>(v) + 1);
    _min_v = _min_v < 0 ? v : std::min(_min_v, v);
    _max_v = std::max(_max_v, v);
}

void tft_track_set::update_frame_range() {
    while (_max_v >= 0 && _frame_index[_max_v].empty()) --_max_v;
    if (_max_v < 0) _min_v = -1;
    while (_min_v < _max_v && _frame_index[_min_v].empty()) ++_min_v;
}

void tft_track_set::index_track(unsigned id, const tft_track& track) {
    for (const tft_observation& seen : track) {
        widen_frame_range(seen.frame);
        _frame_index[seen.frame].insert(id);
    }
}

unsigned tft_track_set::add_track(tft_track track) {
    const unsigned id = new_id();
    if (id == _slots.size()) _slots.emplace_back();
    index_track(id, track);
    ++_n_tracks;
    _n_points += track.n_points();
    _slots[id] = {std::move(track), false};
    return id;
}

void tft_track_set::remove_track(unsigned id) {
    if (!is_live(id)) return;
    const tft_track removed = std::exchange(_slots[id], {}).track;
    for (const tft_observation& seen : removed) _frame_index[seen.frame].erase(id);
    update_frame_range();
    _free_ids.insert(id);
    --_n_tracks;
    _n_points -= removed.n_points();
}

bool tft_track_set::merge_tracks(unsigned i, unsigned j) {
    if (i == j) return true;
    if (!is_live(i) || !is_live(j)) return false;
    const auto [low, high] = std::minmax(i, j);
    const int points_before = track(low).n_points();
    if (!track(i).merge(track(j), _slots[low].track)) {
        remove_track(i);
        remove_track(j);
        return false;
    }
    _n_points += track(low).n_points() - points_before;
    index_track(low, track(high));
    remove_track(high);
    return true;
}

void tft_track_set::extend_track(unsigned id, int v, tft_point point) {
    _slots[id].track.add(v, point);
    widen_frame_range(v);
    if (_frame_index[v].insert(id).second) ++_n_points;
}

tft_track_set::id_list tft_track_set::tracks_through(int v, const point_list& points) const {
    const id_list present = tracks_in_frame(v);
    id_list ids(points.size(), kUntracked);
    for (const auto& [i, j] : tft_match_identical_points(points, points_in_frame(v))) {
        ids[i] = present[j];
    }
    return ids;
}

bool tft_track_set::add_matches(int a, const point_list& pa, int b, const point_list& pb) {
    if (a < 0 || b < 0 || pa.size() != pb.size()) return false;
    const id_list through_a = tracks_through(a, pa);
    const id_list through_b = tracks_through(b, pb);

    successors fates;
    bool last_merge = true;
    for (std::size_t i = 0; i < pa.size(); ++i) {
        const unsigned ta = fates.of(through_a[i]);
        const unsigned tb = fates.of(through_b[i]);
        if (ta == kDiscarded || tb == kDiscarded) continue;
        if (ta == kUntracked && tb == kUntracked) {
            add_track({a, pa[i], b, pb[i]});
        } else if (ta == kUntracked) {
            extend_track(tb, a, pa[i]);
        } else if (tb == kUntracked) {
            extend_track(ta, b, pb[i]);
        } else {
            last_merge = merge_tracks(ta, tb);
            if (!last_merge) {
                fates.record(ta, kDiscarded);
                fates.record(tb, kDiscarded);
            } else if (ta != tb) {
                fates.record(std::max(ta, tb), std::min(ta, tb));
            }
        }
    }
    return last_merge;
}

void tft_track_set::clean_up(int min_points) {
    tft_track_set kept;
    kept._slots.resize(_slots.size());
    for (slot& s : _slots) {
        if (!s.removed && s.track.n_points() >= min_points) kept.add_track(std::move(s.track));
    }
    *this = std::move(kept);
}

template <class Predicate>
tft_track_set::id_list tft_track_set::tracks_in_frame_if(int v, Predicate predicate) const {
    id_list ids = tracks_in_frame(v);
    std::erase_if(ids, [&](unsigned id) { return !predicate(track(id)); });
    return ids;
}

tft_track_set::id_list tft_track_set::tracks_in_frame(int v) const {
    if (v < 0 || v > _max_v) return {};
    return {_frame_index[v].begin(), _frame_index[v].end()};
}

tft_track_set::point_list tft_track_set::points_in_frame(int v) const {
    point_list points;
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

tft_track_set::id_list tft_track_set::tracks_entering_at(int v) const {
    return tracks_in_frame_if(v, [&](const tft_track& t) { return !t.has(v - 1); });
}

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
    return {*this, static_cast<unsigned>(_slots.size())};
}

tft_track_set::const_iterator::const_iterator(const tft_track_set& set, unsigned id)
    : _set(&set), _id(id) {
    while (_id < set._slots.size() && set._slots[_id].removed) ++_id;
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
