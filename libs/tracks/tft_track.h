#pragma once

#include <cstddef>
#include <iosfwd>
#include <iterator>
#include <set>
#include <span>
#include <vector>

/// A position in an image.
struct tft_point {
    float x = 0;
    float y = 0;

    bool operator==(const tft_point&) const = default;
};

struct tft_observation {
    int frame;
    tft_point point;
};

/// The frames from `first` to `last`, both included.
struct tft_span {
    int first;
    int last;
};

/// One feature followed through frames, which count from 0. It has at most one point in each, and
/// is stored as spans of consecutive frames.
class tft_track {
public:
    class const_iterator;
    class frame_iterator;

    tft_track() = default;
    tft_track(int a, tft_point p, int b, tft_point q);
    tft_track(int a, tft_point p, int b, tft_point q, int c, tft_point r);
    tft_track(const std::vector<int>& frames, const std::vector<tft_point>& points);

    /// Adds the point of frame `v`, or replaces it. False, with no change, for a negative frame.
    bool add(int v, tft_point point);
    /// Also false, with no change, for lists of unequal length.
    bool add(const std::vector<int>& frames, const std::vector<tft_point>& points);

    /// The first and the last frame; -1 for an empty track.
    int min_v() const { return _runs.empty() ? -1 : _runs.front().first(); }
    int max_v() const { return _runs.empty() ? -1 : _runs.back().last(); }
    /// Gaps count.
    int length() const { return max_v() - min_v() + 1; }
    int n_points() const { return _n_points; }
    int n_spans() const { return static_cast<int>(_runs.size()); }
    /// Both are -1 where there is no such span.
    void span(int i, int& first, int& last) const;

    /// Where frame `v` is stored; both are -1 when it is absent.
    bool find(int v, int& span_index, int& offset) const;
    bool has(int v) const;
    /// Leaves `point` alone when the frame is absent.
    bool get(int v, tft_point& point) const;

    /// Whether no frame has different points in the two tracks.
    bool agrees_with(const tft_track& other) const;
    /// Writes the union of two tracks to `out`, which may be either of them. False, with `out` left
    /// alone, when they have different points in one frame.
    bool merge(const tft_track& other, tft_track& out) const;

    /// In the order of frames. Any change to the track ends the use of its iterators.
    const_iterator begin() const;
    const_iterator end() const;

    static bool spans_overlap(tft_span a, tft_span b);
    static bool spans_adjacent(tft_span a, tft_span b);
    /// Extends `open` by a span that starts within it or just after it. False, with no change, when
    /// it starts elsewhere, a list does not fit its span, or they differ in a common frame.
    static bool append_span(tft_span& open, std::vector<tft_point>& open_points, tft_span later,
                            const std::vector<tft_point>& later_points);

private:
    class run {
    public:
        run(int first, tft_point point) : _first(first), _places{point} {}

        int first() const { return _first; }
        int last() const { return _first + (size() - 1); }
        int size() const { return static_cast<int>(_places.size()) - _unused; }
        tft_point& operator[](int offset) { return _places[_unused + offset]; }
        const tft_point& operator[](int offset) const { return _places[_unused + offset]; }
        std::span<const tft_point> points() const {
            return {_places.begin() + _unused, _places.end()};
        }

        void append(std::span<const tft_point> points);
        void prepend(std::span<const tft_point> points);

    private:
        int _first;
        int _unused = 0;  ///< Places before the points, so that a run may also grow downwards.
        std::vector<tft_point> _places;
    };

    /// The number of runs that start at or before `v`.
    int runs_up_to(int v) const;
    tft_observation at(int span_index, int offset) const {
        return {_runs[span_index].first() + offset, _runs[span_index][offset]};
    }

    std::vector<run> _runs;  ///< Ascending; they neither overlap nor touch.
    int _n_points = 0;
};

class tft_track::const_iterator {
public:
    using value_type = tft_observation;
    using difference_type = std::ptrdiff_t;

    const_iterator() = default;
    const_iterator(const tft_track& track, int span_index) : _track(&track), _span(span_index) {}

    tft_observation operator*() const { return _track->at(_span, _offset); }
    const_iterator& operator++();
    const_iterator operator++(int);
    bool operator==(const const_iterator&) const = default;

private:
    const tft_track* _track = nullptr;
    int _span = 0;
    int _offset = 0;
};

/// Visits a track's observations in some chosen frames. One made without frames is the end.
class tft_track::frame_iterator {
public:
    explicit frame_iterator(const tft_track& track, const std::set<int>& frames = {});

    tft_observation operator*() const { return _track->at(_span, _offset); }
    frame_iterator& operator++();
    bool operator==(const frame_iterator& other) const {
        return _track == other._track && _span == other._span && _offset == other._offset;
    }

private:
    const tft_track* _track;
    std::vector<int> _frames;
    std::size_t _next = 0;
    int _span = -1;
    int _offset = -1;
};

std::ostream& operator<<(std::ostream& stream, const tft_track& track);
