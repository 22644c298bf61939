#include "libs/tracks/tft_track.h"

#include <algorithm>
#include <ostream>
#include <utility>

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

int tft_track::runs_up_to(int v) const {
    return static_cast<int>(std::ranges::upper_bound(_runs, v, {}, &run::first) - _runs.begin());
}

bool tft_track::add(int v, tft_point point) {
    if (v < 0) return false;
    int index = runs_up_to(v) - 1;
    if (index >= 0 && v <= _runs[index].last()) {
        _runs[index].points[v - _runs[index].first] = point;
        return true;
    }
    if (index < 0 || _runs[index].last() != v - 1) _runs.insert(_runs.begin() + ++index, {v, {}});
    std::vector<tft_point>& points = _runs[index].points;
    points.push_back(point);
    ++_n_points;

    const auto next = _runs.begin() + index + 1;
    if (next != _runs.end() && next->first - 1 == v) {
        points.insert(points.end(), next->points.begin(), next->points.end());
        _runs.erase(next);
    }
    return true;
}

bool tft_track::add(const std::vector<int>& frames, const std::vector<tft_point>& points) {
    const bool negative = std::ranges::any_of(frames, [](int v) { return v < 0; });
    if (negative || frames.size() != points.size()) return false;
    for (std::size_t i = 0; i < frames.size(); ++i) add(frames[i], points[i]);
    return true;
}

void tft_track::span(int i, int& first, int& last) const {
    const bool exists = i >= 0 && i < n_spans();
    first = exists ? _runs[i].first : -1;
    last = exists ? _runs[i].last() : -1;
}

bool tft_track::find(int v, int& span_index, int& offset) const {
    const int index = runs_up_to(v) - 1;
    const bool found = index >= 0 && v <= _runs[index].last();
    span_index = found ? index : -1;
    offset = found ? v - _runs[index].first : -1;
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
    point = _runs[index].points[offset];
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
    if (count(open) != std::ssize(open_points) || count(later) != std::ssize(later_points) ||
        later.first < open.first || later.first > open.last + 1L) {
        return false;
    }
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

bool tft_track::merge(const tft_track& other, tft_track& out) const {
    std::vector<run> pending;
    std::ranges::merge(_runs, other._runs, std::back_inserter(pending), {}, &run::first,
                       &run::first);

    tft_track merged;
    for (run& next : pending) {
        if (merged._runs.empty() || next.first - 1 > merged.max_v()) {
            merged._runs.push_back(std::move(next));
            continue;
        }
        tft_span open = merged._runs.back().frames();
        if (!append_span(open, merged._runs.back().points, next.frames(), next.points)) {
            return false;
        }
    }
    for (const run& r : merged._runs) merged._n_points += static_cast<int>(r.points.size());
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
    if (++_offset == std::ssize(_track->_runs[_span].points)) *this = {*_track, _span + 1};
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
