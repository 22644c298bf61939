/*
 * Stores a track as runs of consecutive frames in ascending order with gaps between them, so a
 * frame is found by a binary search for its run and an offset within it. Adding a point grows a
 * neighbouring run, starts a new one, or joins two when it closes the gap between them. Lookups go
 * through find(), which also drives the iterator over chosen frames; the plain iterator steps from
 * run to run. Merging and comparing walk the track with fewer points and look each one up in the
 * other.
 */
#include "libs/tracks/tft_track.h"

#include <algorithm>
#include <ostream>
#include <utility>

// A negative frame is left out, and if both frames are the same, the second point replaces the
// first.
tft_track::tft_track(int a, tft_point p, int b, tft_point q) {
    add(a, p);
    add(b, q);
}

tft_track::tft_track(int a, tft_point p, int b, tft_point q, int c, tft_point r)
    : tft_track(a, p, b, q) {
    add(c, r);
}

tft_track::tft_track(const std::vector<int>& frames, const std::vector<tft_point>& points) {
    add(frames, points);
}

void tft_track::run::append(std::span<const tft_point> points) {
    _places.insert(_places.end(), points.begin(), points.end());
}

void tft_track::run::prepend(std::span<const tft_point> points) {
    const int count = static_cast<int>(points.size());
    if (_unused < count) {
        // The room in front grows with the run, so that repeated prepending does not move all
        // points each time. A run of 3 without room that gets 1 more point makes 4 places and
        // fills one, which leaves 3 unused.
        const int more = size() + count;
        _places.insert(_places.begin(), more, {});
        _unused += more;
    }
    _unused -= count;
    _first -= count;
    std::ranges::copy(points, _places.begin() + _unused);
}

// This is also the index of the first run after `v`; only the run just before that can contain the
// frame.
int tft_track::runs_up_to(int v) const {
    return static_cast<int>(std::ranges::upper_bound(_runs, v, {}, &run::first) - _runs.begin());
}

bool tft_track::add(int v, tft_point point) {
    if (v < 0) return false;
    const auto next = _runs.begin() + runs_up_to(v);
    const auto previous = next == _runs.begin() ? _runs.end() : next - 1;
    if (previous != _runs.end() && v <= previous->last()) {
        (*previous)[v - previous->first()] = point;
        return true;
    }
    ++_n_points;
    const bool extends_previous = previous != _runs.end() && previous->last() == v - 1;
    // Written without `v + 1`, which would overflow for the greatest int.
    const bool extends_next = next != _runs.end() && next->first() - 1 == v;
    if (extends_previous) {
        previous->append({&point, 1});
    } else if (extends_next) {
        next->prepend({&point, 1});
    } else {
        _runs.insert(next, {v, point});
    }
    // With runs [1,3] and [5,6], adding frame 4 first makes [1,4], then [1,6]. No run was inserted
    // on this path, so both iterators still hold.
    if (extends_previous && extends_next) {
        // The shorter one moves, or a track that grows by joins would be copied each time.
        if (previous->size() < next->size()) {
            next->prepend(previous->points());
            _runs.erase(previous);
        } else {
            previous->append(next->points());
            _runs.erase(next);
        }
    }
    return true;
}

bool tft_track::add(const std::vector<int>& frames, const std::vector<tft_point>& points) {
    // Checked before the first point is added, so that a bad frame late in the list leaves nothing
    // half done.
    const bool negative = std::ranges::any_of(frames, [](int v) { return v < 0; });
    if (negative || frames.size() != points.size()) return false;
    for (std::size_t i = 0; i < frames.size(); ++i) add(frames[i], points[i]);
    return true;
}

void tft_track::span(int i, int& first, int& last) const {
    const bool exists = i >= 0 && i < n_spans();
    first = exists ? _runs[i].first() : -1;
    last = exists ? _runs[i].last() : -1;
}

// With runs [2,4] and [7,9], frame 8 gives span 1 and offset 1. Frame 5 lies past the end of its
// candidate, and frame 1 has no candidate at all.
bool tft_track::find(int v, int& span_index, int& offset) const {
    const int index = runs_up_to(v) - 1;
    const bool found = index >= 0 && v <= _runs[index].last();
    span_index = found ? index : -1;
    offset = found ? v - _runs[index].first() : -1;
    return found;
}

bool tft_track::has(int v) const {
    tft_point ignored;
    return get(v, ignored);
}

bool tft_track::get(int v, tft_point& point) const {
    int index = 0;
    int offset = 0;
    if (!find(v, index, offset)) return false;
    point = _runs[index][offset];
    return true;
}

bool tft_track::spans_overlap(tft_span a, tft_span b) {
    return a.last >= b.first && b.last >= a.first;
}

bool tft_track::spans_adjacent(tft_span a, tft_span b) {
    return a.last + 1L == b.first || b.last + 1L == a.first;
}

bool tft_track::append_span(tft_span& open, std::vector<tft_point>& open_points, tft_span later,
                            const std::vector<tft_point>& later_points) {
    const auto count = [](tft_span frames) { return frames.last + 1L - frames.first; };
    // The sizes must be right before the comparison below, which reaches into both lists by frame
    // offsets.
    if (count(open) != std::ssize(open_points) || count(later) != std::ssize(later_points) ||
        later.first < open.first || later.first > open.last + 1L) {
        return false;
    }
    // The end of the common part: for open [1,5] and later [4,8], the first 2 later points must
    // match and the other 3 are appended. A span just after the open one has no common part, and
    // one wholly within it adds nothing.
    const auto beyond =
        later_points.begin() + count({later.first, std::min(open.last, later.last)});
    if (!std::equal(later_points.begin(), beyond,
                    open_points.begin() + (later.first - open.first))) {
        return false;
    }
    open_points.insert(open_points.end(), beyond, later_points.end());
    open.last = std::max(open.last, later.last);
    return true;
}

bool tft_track::agrees_with(const tft_track& other) const {
    // Equal counts do not swap, so this recurses once at most.
    if (n_points() > other.n_points()) return other.agrees_with(*this);
    return std::all_of(begin(), end(), [&](const tft_observation& seen) {
        tft_point point;
        return !other.get(seen.frame, point) || point == seen.point;
    });
}

bool tft_track::merge(const tft_track& other, tft_track& out) const {
    if (!agrees_with(other)) return false;
    const bool longer = n_points() >= other.n_points();
    // Built apart from `out`, which may be one of the tracks still being read. Copying the longer
    // one leaves fewer points to add singly.
    tft_track merged = longer ? *this : other;
    for (const auto& [frame, point] : longer ? other : *this) merged.add(frame, point);
    out = std::move(merged);
    return true;
}

tft_track::const_iterator tft_track::begin() const {
    return {*this, 0};
}

tft_track::const_iterator tft_track::end() const {
    return {*this, n_spans()};
}

tft_track::const_iterator& tft_track::const_iterator::operator++() {
    // After the last run this gives the span count with offset 0, which is what end() holds.
    if (++_offset == _track->_runs[_span].size()) *this = {*_track, _span + 1};
    return *this;
}

tft_track::const_iterator tft_track::const_iterator::operator++(int) {
    const const_iterator before = *this;
    ++*this;
    return before;
}

tft_track::frame_iterator::frame_iterator(const tft_track& track, const std::set<int>& frames)
    : _track(&track), _frames(frames.begin(), frames.end()) {
    ++*this;
}

tft_track::frame_iterator& tft_track::frame_iterator::operator++() {
    // When no frames are left, the loop does not run and both stay at -1. That is the state of an
    // iterator made without frames, so the two compare equal.
    _span = _offset = -1;
    while (_span < 0 && _next < _frames.size()) _track->find(_frames[_next++], _span, _offset);
    return *this;
}

std::ostream& operator<<(std::ostream& stream, const tft_track& track) {
    stream << "tft_track (min_v,max_v,n_points,n_spans)=(" << track.min_v() << ',' << track.max_v()
           << ',' << track.n_points() << ',' << track.n_spans() << ") \tspans ";
    for (int i = 0; i < track.n_spans(); ++i) {
        tft_span frames{};
        track.span(i, frames.first, frames.last);
        stream << '[' << frames.first << ',' << frames.last << ']';
    }
    stream << "\tpoints ";
    for (const auto& [frame, point] : track) {
        stream << '(' << frame << ' ' << point.x << ',' << point.y << ')';
    }
    return stream;
}
